#include "transfer/slicequeue.h"

#include <QFileDevice>

#include "base/log.h"
#include "transfer/slicecheckpoints.h"
#include "transfer/transferresult.h"

template <class Slice>
int SliceQueue<Slice>::claim() {
    constexpr int toleratedFailures = 6;
    QMutexLocker lock(&mutex);
    if (slices.isEmpty()) return NoneWaiting;
    if (stopRequested) return Stopped;
    if (failureCodes.size() > toleratedFailures) return TooManyFailures;
    if (aborted) return Aborted;
    for (int index = 0; index < slices.size(); ++index)
        if (slices[index].state == SliceWaiting) {
            slices[index].state = SliceRunning;
            return index;
        }
    return NoneWaiting;
}

template <class Slice>
void SliceQueue<Slice>::save(int index) {
    QMutexLocker order(&saving);
    QVector<Slice> changed;
    {
        QMutexLocker lock(&mutex);
        if (index < 0 || index >= slices.size()) return;
        changed.append(slices.at(index));
    }
    SliceCheckpoints::store().flush(changed);
}

template class SliceQueue<SliceDownloadInfo>;
template class SliceQueue<SliceUploadInfo>;

void SliceDownloadQueue::writeData(int index, const char* data, qint64 length, qint64 offset, qint64) {
    QMutexLocker lock(&mutex);
    if (stopRequested || aborted || index < 0 || index >= slices.size()) return;
    qint64 written = device.seek(offset) ? device.write(data, length) : -1;
    auto* file = qobject_cast<QFileDevice*>(&device);
    if (file && !file->flush()) written = -1;  // its buffer takes what the disk then refuses
    // Bytes that lie behind a gap can't count: a slice goes on from its start plus what is done.
    SliceDownloadInfo& slice = slices[index];
    if (written > 0 && offset == slice.rangeBegin + slice.writeBytes) slice.writeBytes += written;
    if (written == length) return;
    failureCodes.append(TransferResult::DiskWriteFailed);
    lock.unlock();
    CLOUD_LOG(level::critical) << " partIndex = " << index + 1 << ", offset = " << offset
                               << ", length = " << length << ", written = " << written
                               << ", Write file failed: " << device.errorString();
}
