#pragma once
// What a transfer's speed callback computes: finished bytes and speed. Values without a lock of their own.
#include "base/api.h"
#include "transfer/slicequeue.h"

// The bytes that are done over all slices, no more than the bound when that is above 0. Of an unfinished
// slice what it has counts, up to its size. Hold the queue's mutex while its slices are summed.
template <class Slice>
qint64 sumSliceBytes(const QVector<Slice>& slices, qint64 bound = 0) {
    qint64 sum = 0;
    for (const Slice& slice : slices) {
        sum += slice.state == SliceFinished ? slice.partSize : qMin(doneBytes(slice), slice.partSize);
        if (bound > 0 && sum >= bound) return bound;
    }
    return sum;
}

// The mean number of bytes a tick since the transfer last began to move.
struct CLOUD_API TransferProgressState {
    qint64 total = 0;
    int samples = 0;
    int zeroRun = 0;
    qint64 average = -1;  // none yet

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
