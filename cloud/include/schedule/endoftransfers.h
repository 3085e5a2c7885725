#pragma once
// When the process or the façade ends, the threads that transfer files of the disk and the mounted drive must end, too.
// They share one time limit, which begins with the first of these two events.
#include <algorithm>

#include "base/async/processend.h"
#include "net/patience.h"

inline WorkersEnd& endOfTransfers() {
    static WorkersEnd only;
    return only;
}
// A thread keeps the returned object while it works on transfers. Then its requests can be broken off when the process
// or the façade ends. A Patience can also give requests more tries, but this one doesn't: for that, the thread creates
// another one.
inline Patience untilTransfersEnd() { return endOfTransfers().patience(1); }
inline std::chrono::milliseconds timeForTransfersEnd() {
    const std::chrono::milliseconds left = endOfTransfers().timeLeft();
    return ProcessEnd::hasBegun() ? std::min(left, ProcessEnd::timeLeft()) : left;
}
