#pragma once
// SpeedWatch finds requests that have almost stopped, compared with the earlier speed of the same worker. If the worker
// has been slow from the start, its requests may continue, because new ones wouldn't be faster.
#include <QElapsedTimer>
#include <QRandomGenerator>

class SpeedWatch {
public:
    // Returns how long a request may run before it can count as stalled. The time is random, so that the workers don't
    // all begin new requests at once.
    static qint64 somePatience() { return 8000 + QRandomGenerator::global()->bounded(4096); }
    explicit SpeedWatch(qint64 patienceMs = somePatience()) : m_patienceMs(patienceMs) {}

    void begin() { m_sinceBegin.start(); }  // call it when a request begins

    // done and total are in bytes, speed in bytes per second.
    bool isStalled(qint64 done, qint64 total, qint64 speed) {
        const bool isSettling = ++m_reports < settlingReports;
        // After the first reports, a speed more than a fifth above the highest one is ignored as a measuring error.
        const bool isLikely = speed > m_highest && speed < m_highest + m_highest / 5;
        if (isSettling || isLikely) m_highest = speed;
        return m_sinceBegin.elapsed() >= m_patienceMs && speed < m_highest / 6 && done != total;
    }

private:
    static constexpr int settlingReports = 30;

    const qint64 m_patienceMs;
    QElapsedTimer m_sinceBegin;
    int m_reports = 0;
    qint64 m_highest = 0;
};
