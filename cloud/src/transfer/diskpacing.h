#pragma once
// Tells how slow a hard disk is, judged by the time of its writes, and how long the disk writer has to pause for other
// programs.
//
// The length of the write queue doesn't count: it is also full when the network is faster than the disk writer. If the
// writer paused for that, the queue would stay full and cause more pauses.
#include <QtGlobal>

namespace diskpacing {

struct Slowness {
    int pressure = 0;       // 0 (no trouble) to 100 (overloaded)
    qint64 cooldownMs = 0;  // how long this pressure is remembered
    qint64 sleepMs = 0;     // pause before the next batch
};

Slowness afterBatch(qint64 costMs);
int whileWriting(qint64 batchAgeMs);  // pressure, judged by a batch that is still being written

qint64 batchBytes(int pressure);          // maximum size of one batch
qint64 leastSleepMs(int pressure);        // shortest pause after a batch, even after a fast one
qint64 gapBetweenWritesMs(int pressure);  // pause between two writes of the same download

}  // namespace diskpacing
