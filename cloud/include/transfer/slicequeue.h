#pragma once
// The slices of one file that is uploaded or downloaded, in order.
//
// The code that runs the transfer creates the queue, fills it and keeps it until the transfer has ended. While a
// coordinator runs (DownloaderManager, UploaderManager), only its thread changes `slices`; other threads hold the
// mutex to read them. Without a coordinator, several workers share the queue and take their slices from it with
// claim().
#include <QIODevice>
#include <QMutex>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/records/sliceinfo.h"

// Returns the finished bytes of a slice: written to the file for a download, sent for an upload.
inline qint64& doneBytes(SliceDownloadInfo& slice) { return slice.writeBytes; }
inline qint64& doneBytes(SliceUploadInfo& slice) { return slice.sendBytes; }
inline qint64 doneBytes(const SliceDownloadInfo& slice) { return slice.writeBytes; }
inline qint64 doneBytes(const SliceUploadInfo& slice) { return slice.sendBytes; }

template <class Slice>
class CLOUD_API SliceQueue {
public:
    enum Claim { NoneWaiting = -1, Stopped = -2, TooManyFailures = -3, Aborted = -4 };

    QVector<Slice> slices;
    // Failures that count against the whole transfer. After too many of them, no slice is given out any more.
    QVector<qint64> failureCodes;
    std::atomic<bool> stopRequested{false};  // set by the owner to end the transfer; claim() then returns Stopped
    std::atomic<bool> aborted{false};        // the same, but claim() returns Aborted
    QMutex mutex;                            // guards slices and failureCodes

    bool isOver();  // True after a stop, an abort or too many failures

protected:
    SliceQueue() = default;
    ~SliceQueue() = default;

    int claim();           // returns the index of a slice, now marked as running, or a Claim
    void save(int index);  // stores the slice's progress in the task database

private:
    // Returns 0 if slices may be given out, or else the Claim that tells why not. The caller holds `mutex`.
    int refusal() const;

    // Held by save(). Otherwise a thread that has read an older state of a slice could store it after the newer one.
    QMutex m_saving;
};

class CLOUD_API SliceDownloadQueue : public SliceQueue<SliceDownloadInfo> {
public:
    // The device belongs to the caller. For writeData(), it must be the open target file. Nothing else uses it.
    explicit SliceDownloadQueue(QIODevice& device) : m_device(device) {}

    int getSliceDownloadInfo() { return claim(); }
    void saveSliceDownloadInfo(int index) { save(index); }
    // Writes received bytes of a claimed slice to their place in the file. Other threads may write other slices at the
    // same time. Does nothing after the transfer was stopped. Bytes that the disk refuses don't count as done, and the
    // failure is added to failureCodes.
    void writeData(int index, const char* data, qint64 length, qint64 offset, qint64 lastOffset = 0);

private:
    // Returns the number of written bytes, or -1. Sets `problem` if not all were written.
    qint64 put(const char* data, qint64 length, qint64 offset, QString& problem);

    QIODevice& m_device;
    QMutex m_placing;  // held while writing to a device that isn't a file
};

class CLOUD_API SliceUploadQueue : public SliceQueue<SliceUploadInfo> {
public:
    // Not `= default`: the class would then be an aggregate, and `SliceUploadQueue{}` wouldn't compile, because the
    // constructor of its base is protected.
    SliceUploadQueue() {}

    int getSliceUploadInfo() { return claim(); }
    void saveSliceUploadInfo(int index) { save(index); }
};
