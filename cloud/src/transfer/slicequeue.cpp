#include "transfer/slicequeue.h"

#include <QFileDevice>

#include "base/log.h"
#include "platform/filebytes.h"
#include "platform/systemerror.h"
#include "transfer/slicecheckpoints.h"
#include "transfer/transferresult.h"

template <class Slice>
int SliceQueue<Slice>::refusal() const {
    constexpr int toleratedFailures = 6;
    if (stopRequested) return Stopped;
    if (failureCodes.size() > toleratedFailures) return TooManyFailures;
    return aborted ? Aborted : 0;
}

template <class Slice>
bool SliceQueue<Slice>::isOver() {
    QMutexLocker lock(&mutex);
    return refusal() != 0;
}

template <class Slice>
int SliceQueue<Slice>::claim() {
    QMutexLocker lock(&mutex);
    if (slices.isEmpty()) return NoneWaiting;
    if (const int refused = refusal()) return refused;
    for (int index = 0; index < slices.size(); ++index)
        if (slices[index].state == SliceWaiting) {
            slices[index].state = SliceRunning;
            return index;
        }
    return NoneWaiting;
}

template <class Slice>
void SliceQueue<Slice>::save(int index) {
    QMutexLocker order(&m_saving);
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

// Several threads can write to a file at the same time. Any other device has only one position, so it needs a lock.
qint64 SliceDownloadQueue::put(const char* data, qint64 length, qint64 offset, QString& problem) {
    const auto* file = qobject_cast<QFileDevice*>(&m_device);
    const int handle = file ? file->handle() : -1;
    if (handle >= 0) {
        const FileBytes bytes{data, length};
        if (writeFileAt(handle, &bytes, 1, offset)) return length;
        problem = systemErrorText(lastSystemError());
        return -1;
    }
    QMutexLocker lock(&m_placing);
    const qint64 written = m_device.seek(offset) ? m_device.write(data, length) : -1;
    if (written != length) problem = m_device.errorString();
    return written;
}

void SliceDownloadQueue::writeData(int index, const char* data, qint64 length, qint64 offset, qint64) {
    {
        QMutexLocker lock(&mutex);
        if (stopRequested || aborted || index < 0 || index >= slices.size()) return;
    }
    QString problem;
    const qint64 written = put(data, length, offset, problem);
    QMutexLocker lock(&mutex);
    // Only bytes that directly follow the earlier ones are counted. The next attempt continues after the counted bytes,
    // so it fills any gap.
    SliceDownloadInfo& slice = slices[index];
    if (written > 0 && offset == slice.rangeBegin + slice.writeBytes) slice.writeBytes += written;
    if (written == length) return;
    failureCodes.append(TransferResult::DiskWriteFailed);
    lock.unlock();
    CLOUD_LOG(level::critical) << " partIndex = " << index + 1 << ", offset = " << offset << ", length = " << length
                               << ", written = " << written << ", Write file failed: " << problem;
}
