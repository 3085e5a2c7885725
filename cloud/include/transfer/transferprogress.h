#pragma once
// Calculates the finished bytes and the speed of a transfer, for its speed callback.
#include "base/api.h"
#include "transfer/slicequeue.h"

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

// The average speed of a transfer. Call addSample() once a second with the bytes transferred since the last call. After
// three calls in a row without a byte, a new average begins.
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
