#pragma once
// Returns the milliseconds since some moment in the past. Unlike the time of day, this clock never jumps.
#include <QtGlobal>
#include <chrono>

inline qint64 steadyMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}
