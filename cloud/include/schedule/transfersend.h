#pragma once
// When the process or the façade ends, the threads that transfer files of the disk and the mounted drive must end, too.
// They share one time limit for that. It begins only once.
#include <algorithm>

#include "base/async/processend.h"
#include "net/patience.h"

inline WorkersEnd& transfersEnd() {
    static WorkersEnd only;
    return only;
}
// Each thread that works on transfers keeps the returned object meanwhile. Its requests get one try, unless the work
// itself sets a higher number.
inline Patience untilTransfersEnd() { return transfersEnd().patience(1); }
inline std::chrono::milliseconds timeForTransfersEnd() {
    const std::chrono::milliseconds left = transfersEnd().timeLeft();
    return ProcessEnd::hasBegun() ? std::min(left, ProcessEnd::timeLeft()) : left;
}
