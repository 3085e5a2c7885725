#pragma once
// The slices of one file that goes up or comes down, in part order.
//
// The manager of a transfer makes the queue, fills it and keeps it until the transfer is over. While a
// coordinator (DownloaderManager, UploaderManager) runs, it alone changes the records; whoever reads them
// meanwhile holds the mutex. Workers that share a queue without a coordinator claim slices through it
// instead.
#include <QIODevice>
#include <QMutex>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/records/sliceinfo.h"

// What is done of a slice: written to the file, or sent.
inline qint64& doneBytes(SliceDownloadInfo& slice) { return slice.writeBytes; }
inline qint64& doneBytes(SliceUploadInfo& slice) { return slice.sendBytes; }
inline qint64 doneBytes(const SliceDownloadInfo& slice) { return slice.writeBytes; }
inline qint64 doneBytes(const SliceUploadInfo& slice) { return slice.sendBytes; }

template <class Slice>
class CLOUD_API SliceQueue {
public:
    enum Claim { NoneWaiting = -1, Stopped = -2, TooManyFailures = -3, Aborted = -4 };

    QVector<Slice> slices;
    QVector<qint64> failureCodes;            // of slices that used up their attempts
    std::atomic<bool> stopRequested{false};  // the run is to stop
    std::atomic<bool> aborted{false};        // its owner has given it up; workers may still be running
    QMutex mutex;                            // guards slices and failureCodes

    bool isOver();  // no slice is given out any more, whatever still waits

protected:
    SliceQueue() = default;
    ~SliceQueue() = default;

    int claim();           // the index of a slice that is now running, or a Claim
    void save(int index);  // to the task database

private:
    int refusal() const;  // a Claim, or 0; with the mutex held

    QMutex saving;  // so that an older state never lands after a newer one
};

class CLOUD_API SliceDownloadQueue : public SliceQueue<SliceDownloadInfo> {
public:
    // The open target file stays its owner's.
    explicit SliceDownloadQueue(QIODevice& device) : device(device) {}

    int getSliceDownloadInfo() { return claim(); }
    void saveSliceDownloadInfo(int index) { save(index); }
    // Puts received bytes of a claimed slice to their place in the file, beside other slices' bytes; nothing
    // once the run is over. What the disk doesn't take isn't counted, and is noted as a failure.
    void writeData(int index, const char* data, qint64 length, qint64 offset, qint64 lastOffset = 0);

private:
    // The bytes that were taken, or -1.
    qint64 put(const char* data, qint64 length, qint64 offset, QString& problem);

    QIODevice& device;
    QMutex placing;  // held while a device that has only one position is written to
};

class CLOUD_API SliceUploadQueue : public SliceQueue<SliceUploadInfo> {
public:
    SliceUploadQueue() {}  // not defaulted: then "{}" would mean a list of what it consists of

    int getSliceUploadInfo() { return claim(); }
    void saveSliceUploadInfo(int index) { save(index); }
};
