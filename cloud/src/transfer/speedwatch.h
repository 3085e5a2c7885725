#pragma once
// Finds requests that have all but stopped, by what the same worker's requests have reached before. A request that is
// slow from the start is let be: another one wouldn't be faster.
#include <QElapsedTimer>
#include <QRandomGenerator>

class SpeedWatch {
public:
    // Workers side by side have different patience, so that they don't all begin anew at once.
    static qint64 somePatience() { return 8000 + QRandomGenerator::global()->bounded(4096); }
    explicit SpeedWatch(qint64 patienceMs = somePatience()) : patienceMs(patienceMs) {}

    void begin() { sinceBegin.start(); }  // a request

    // Bytes, and bytes a second.
    bool isStalled(qint64 done, qint64 total, qint64 speed) {
        const bool isSettling = ++reports < settlingReports;
        const bool isLikely = speed > highest && speed < highest + highest / 5;  // more is a measuring error
        if (isSettling || isLikely) highest = speed;
        return sinceBegin.elapsed() >= patienceMs && speed < highest / 6 && done != total;
    }

private:
    static constexpr int settlingReports = 30;

    const qint64 patienceMs;
    QElapsedTimer sinceBegin;
    int reports = 0;
    qint64 highest = 0;
};
