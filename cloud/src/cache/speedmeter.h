#pragma once
// Measures the average speed of the last seconds. Recent seconds count more.
#include <QtGlobal>
#include <cmath>

class SpeedMeter {
public:
    // Call this whenever bytes have been transferred.
    void add(qint64 transferred, qint64 nowMs) {
        const qint64 sinceLast = nowMs - m_lastMs;
        m_lastMs = nowMs;
        if (sinceLast > LongestSilenceMs) {  // nobody knows how long these bytes took, so only later ones count
            m_bytes = m_ms = 0;
            return;
        }
        const double kept = std::exp(-double(sinceLast) / MemoryMs);
        m_bytes = m_bytes * kept + double(transferred);
        m_ms = m_ms * kept + double(sinceLast);
    }
    // Returns whether nothing was transferred for some seconds.
    bool isSilent(qint64 nowMs) const { return nowMs - m_lastMs > LongestSilenceMs; }
    // Returns the bytes per second before the latest add(), or 0 in the first second after a silence.
    qint64 value() const { return m_ms < LeastMs ? 0 : qint64(m_bytes * 1000 / m_ms); }

private:
    static constexpr int MemoryMs = 5000, LeastMs = 1000, LongestSilenceMs = 5000;
    double m_bytes = 0, m_ms = 0;  // what was transferred, and in which time; older values fade
    qint64 m_lastMs = -LongestSilenceMs - 1;
};
