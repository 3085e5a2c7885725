#pragma once
// The slices of a file that is transferred in parts. Each slice has one record.
//
// Records are plain values without a lock. During a transfer they belong to a slice queue. The task database keeps what
// a later transfer needs to go on: the state, the finished bytes, and for uploads the ranges and the state of the hash.
//
// Ranges are positions in the file, and the end is the last byte's position. Slices are numbered from 1.
#include <QString>
#include <QVector>

#include <array>

#include "base/api.h"

enum SliceState {
    SliceWaiting = 0,
    SliceRunning = 1,
    SliceFinished = 2,  // download: its bytes are in the file; upload: the service has the part
    SliceFailed = 3,
};

// A range of a slice that has been received and passed on to be written.
struct CLOUD_API DownloadBufferInfo {
    qint64 size = 0;
    qint64 begin = 0;
    qint64 end = 0;
};

struct CLOUD_API SliceDownloadInfo {
    int Id = 0;  // id of the database row with its checkpoint
    QString sid;
    QString lsid;  // the transfer task's lsid; with partIndex it identifies the checkpoint
    int partIndex = 0;
    qint64 partUint = 0;  // the size of each slice; only the last one may be smaller
    qint64 partSize = 0;
    int state = SliceWaiting;
    qint64 rangeBegin = 0;
    qint64 rangeEnd = 0;
    QString downloadUrl;
    QString cdnDownloadUrl;
    qint64 writeBytes = 0;      // bytes written without a gap, from the slice's start on
    qint64 lastWriteBytes = 0;  // writeBytes when the last request failed, or when the transfer began
    QVector<DownloadBufferInfo> buffers;
    qint64 progressBytes = 0;  // received by the current request
    qint64 progressExtra = 0;  // speed of the current request in bytes a second
};

struct CLOUD_API SliceUploadInfo {
    int Id = 0;
    QString sid;
    QString lsid;
    QString taskId;  // the service's id of the upload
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
    // The state of the whole file's hash before this part's first byte: five numbers for SHA-1, eight for SHA-256.
    // For the first part all are 0.
    std::array<quint64, 8> hashCtx{};

    // The members below aren't stored with the checkpoint.
    QString etag;              // sent by the service for the part; usually its digest
    qint64 intervalBytes = 0;  // speed of the current request in bytes a second
    int errorCount = 0;
    int cdnFailCount = 0;
    bool useCdn = true;  // false after cdnUploadUrl has failed too often
};
