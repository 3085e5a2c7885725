/*
 * Turns the time that a batch took into a pressure level, and the level into batch sizes and
 * pauses, by fixed steps.
 */
#include "diskpacing.h"

namespace diskpacing {

Slowness afterBatch(qint64 costMs) {
    // A batch of 2000 ms gives a cooldown of 5000 ms, the lower bound, and a sleep of 500 ms.
    if (costMs >= 1500) return {100, qBound<qint64>(5000, costMs, 30000), qBound<qint64>(500, costMs / 4, 3000)};
    if (costMs >= 700) return {80, qBound<qint64>(3000, 2 * costMs, 12000), qBound<qint64>(150, costMs / 3, 1200)};
    if (costMs >= 250) return {50, 5000, 120};
    return {};
}

int whileWriting(qint64 batchAgeMs) {
    return batchAgeMs >= 1500 ? 100 : batchAgeMs >= 700 ? 80 : batchAgeMs >= 250 ? 50 : 0;
}

qint64 batchBytes(int pressure) { return (pressure >= 80 ? 2 : pressure >= 50 ? 4 : 8) * qint64(1024 * 1024); }

qint64 leastSleepMs(int pressure) { return pressure >= 100 ? 260 : pressure >= 80 ? 180 : pressure >= 50 ? 120 : 0; }

qint64 gapBetweenWritesMs(int pressure) { return pressure >= 80 ? 80 : pressure >= 50 ? 50 : pressure >= 25 ? 20 : 5; }

}  // namespace diskpacing
