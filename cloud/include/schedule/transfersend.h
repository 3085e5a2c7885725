#pragma once
// The time limit for all threads that transfer files of the disk and the mounted drive. It begins when the process or
// the façade ends, and only once.
#include <algorithm>

#include "base/async/processend.h"
#include "net/patience.h"

inline WorkersEnd& transfersEnd() {
    static WorkersEnd only;
    return only;
}
// Each of these threads keeps such an object while it works. Requests get one try, unless the work itself sets a higher
// number.
inline Patience untilTransfersEnd() { return transfersEnd().patience(1); }
inline std::chrono::milliseconds timeForTransfersEnd() {
    const std::chrono::milliseconds left = transfersEnd().timeLeft();
    return ProcessEnd::hasBegun() ? std::min(left, ProcessEnd::timeLeft()) : left;
}
