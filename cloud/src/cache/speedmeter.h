#pragma once
// Measures the average speed of the last seconds. Recent seconds count more.
#include <QtGlobal>
#include <cmath>

class SpeedMeter {
public:
    // Call this whenever bytes have been transferred.
    void add(qint64 transferred, qint64 nowMs) {
        const qint64 sinceLast = nowMs - lastMs;
        lastMs = nowMs;
        if (sinceLast > LongestSilenceMs) {  // nobody knows how long these bytes took, so only later ones count
            bytes = ms = 0;
            return;
        }
        const double kept = std::exp(-double(sinceLast) / MemoryMs);
        bytes = bytes * kept + double(transferred);
        ms = ms * kept + double(sinceLast);
    }
    // Returns whether nothing was transferred for some seconds.
    bool isSilent(qint64 nowMs) const { return nowMs - lastMs > LongestSilenceMs; }
    // Returns the bytes per second before the latest add(), or 0 in the first second after a silence.
    qint64 value() const { return ms < LeastMs ? 0 : qint64(bytes * 1000 / ms); }

private:
    static constexpr int MemoryMs = 5000, LeastMs = 1000, LongestSilenceMs = 5000;
    double bytes = 0, ms = 0;  // what was transferred, and in which time; older values fade
    qint64 lastMs = -LongestSilenceMs - 1;
};
