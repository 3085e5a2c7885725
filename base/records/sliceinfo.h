#pragma once
// The slices of a file that is transferred in parts, one record a slice.
//
// Plain copyable values without a lock: a slice queue owns them while a transfer runs, the task database
// keeps what a later run needs (the state, the bytes done, an upload's ranges and hash words). Ranges are
// file offsets, their ends inclusive; slices are numbered from 1.
#include <QString>
#include <QVector>

#include <array>

#include "base/api.h"

enum SliceState {
    SliceWaiting = 0,
    SliceRunning = 1,
    SliceFinished = 2,  // a download's bytes are in the file; an upload's part is held by the service
    SliceFailed = 3,
};

// One piece of a slice as the request layer handed it out.
struct CLOUD_API DownloadBufferInfo {
    qint64 size = 0;
    qint64 begin = 0;
    qint64 end = 0;
};

struct CLOUD_API SliceDownloadInfo {
    int Id = 0;  // row of its checkpoint
    QString sid;
    QString lsid;  // of the transfer task; with partIndex the key of its checkpoint
    int partIndex = 0;
    qint64 partUint = 0;  // the planned size of every slice but the last
    qint64 partSize = 0;
    int state = SliceWaiting;
    qint64 rangeBegin = 0;
    qint64 rangeEnd = 0;
    QString downloadUrl;
    QString cdnDownloadUrl;
    qint64 writeBytes = 0;      // from the slice's start, in the file
    qint64 lastWriteBytes = 0;  // writeBytes at the last checkpoint or restart
    QVector<DownloadBufferInfo> buffers;
    qint64 progressBytes = 0;  // received by the current request
    qint64 progressExtra = 0;  // bytes a second of the current request
};

struct CLOUD_API SliceUploadInfo {
    int Id = 0;
    QString sid;
    QString lsid;
    QString taskId;  // the service's upload id
    int partIndex = 0;
    qint64 partUint = 0;
    qint64 partSize = 0;
    QString partDigest;
    int state = SliceWaiting;
    qint64 rangeBegin = 0;
    qint64 rangeEnd = 0;
    QString uploadUrl;
    QString cdnUploadUrl;
    qint64 sendBytes = 0;
    // The chaining words of the whole file's hash before this part's first byte: five for SHA-1, eight for
    // SHA-256, none for the first part.
    std::array<quint64, 8> hashCtx{};

    // Not part of the checkpoint.
    QString etag;              // the service's digest of the part
    qint64 intervalBytes = 0;  // of the current request: bytes a second
    int errorCount = 0;
    int cdnFailCount = 0;
    bool useCdn = true;  // cleared when the second address has failed too often
};
