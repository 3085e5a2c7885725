#pragma once
// Calculates the finished bytes and the speed of a transfer, for its speed callback.
#include "base/api.h"
#include "transfer/slicequeue.h"
#include "transfer/slicetiming.h"

// Returns the finished bytes of all slices together, but not more than `bound` if that is above 0. Threads other than
// the coordinator's must hold the queue's mutex.
template <class Slice>
qint64 sumSliceBytes(const QVector<Slice>& slices, qint64 bound = 0) {
    qint64 sum = 0;
    for (const Slice& slice : slices) {
        sum += slice.state == SliceFinished ? slice.partSize : qMin(doneBytes(slice), slice.partSize);
        if (bound > 0 && sum >= bound) return bound;
    }
    return sum;
}

// Returns the speed at which a transfer has moved these bytes since the last call of its speed callback. A host can have
// that called more often than once a second.
inline qint64 bytesPerSecond(qint64 sinceLastCall) {
    return sinceLastCall * 1000 / qMax(1, SliceTiming::current().speedMs);
}

// The average speed of a transfer. Call addSample() each time with the bytes per second since the last call. After three
// calls in a row without a byte, a new average begins.
struct CLOUD_API TransferProgressState {
    qint64 total = 0;
    int samples = 0;
    int zeroRun = 0;
    qint64 average = -1;  // -1: no sample yet

    qint64 addSample(qint64 bytes) {
        if (bytes < 0) return qMax<qint64>(average, 0);
        total += bytes;
        ++samples;
        average = total / samples;
        const qint64 result = average;
        zeroRun = bytes == 0 ? zeroRun + 1 : 0;
        if (zeroRun == 3) *this = TransferProgressState();
        return result;
    }
};
