#pragma once
// The end of all who transfer for the disk and the mounted drive. It comes once a process.
#include <algorithm>

#include "base/async/processend.h"
#include "net/patience.h"

inline WorkersEnd& transfersEnd() {
    static WorkersEnd only;
    return only;
}
inline Patience untilTransfersEnd() { return transfersEnd().patience(1); }  // each kind of work has tries of its own
inline std::chrono::milliseconds timeForTransfersEnd() {
    const std::chrono::milliseconds left = transfersEnd().timeLeft();
    return ProcessEnd::hasBegun() ? std::min(left, ProcessEnd::timeLeft()) : left;
}
