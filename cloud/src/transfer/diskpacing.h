#pragma once
// How the disk writer reads a hard disk's slowness, and how much room it leaves to others because of it.
//
// Only time that the disk took counts. A queue that is full because the network is faster than the writer
// says nothing about the disk; pauses for it would keep the queue full and call for further pauses.
#include <QtGlobal>

namespace diskpacing {

struct Slowness {
    int pressure = 0;       // percent
    qint64 cooldownMs = 0;  // how long that pressure is remembered
    qint64 sleepMs = 0;     // before the next batch
};

Slowness afterBatch(qint64 costMs);
int whileWriting(qint64 batchAgeMs);  // pressure

qint64 batchBytes(int pressure);          // the most that one batch may hold
qint64 leastSleepMs(int pressure);        // under pressure, whatever the batch cost
qint64 gapBetweenWritesMs(int pressure);  // of one download

}  // namespace diskpacing
