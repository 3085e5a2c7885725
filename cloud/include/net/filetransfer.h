#pragma once
// Whole files and ranges over one HTTP exchange, for both request layers.
//
// Blocks the calling thread, keeps nothing and never retries. A file is only touched with bytes that belong
// to it: a refusal's page or a whole file in place of a range is cut off again, and the result says so.
#include <QIODevice>
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "base/http/filehttp.h"
#include "base/records/sliceinfo.h"
#include "base/results.h"

namespace net {

enum TransferCode : qint64 {
    LocalFileMissing = result::FileMissing,
    LocalFileChanged = result::FileChanged,
    LocalFileUnreadable = result::FileUnreadable,
    FileNotFound = 9438,
};

// Anything but 0 ends the transfer and is its result; speed in bytes a second.
using TransferProgress = std::function<int(qint64 done, qint64 total, qint64 speed)>;
using SliceWriter = std::function<void(char* data, qint64 length, qint64 first, qint64 last)>;

struct CLOUD_API TransferTarget {
    QString url;
    QMap<QString, QString> headers;
    QString account;    // for the log, where it is masked
    QString watchPath;  // a local file whose change ends the transfer with LocalFileChanged; empty for none
};

CLOUD_API qint64 download(const TransferTarget&, quint64 begin, QIODevice& device, const TransferProgress&);
// The bytes from begin to end (inclusive), handed over in order, in pieces of at most 4 MiB.
CLOUD_API qint64 downloadSlice(const TransferTarget&, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                               const SliceWriter&, const TransferProgress&);
// The file's bytes from start to end (exclusive). answer receives what the service said.
CLOUD_API qint64 upload(const TransferTarget&, const QString& path, qint64 start, qint64 end, bool pds,
                        const TransferProgress&, HttpResult& answer);
// The file from start to its end. One that no longer has the size that the service was told isn't sent at all:
// part of it would be kept for the whole.
CLOUD_API qint64 uploadAnnounced(const TransferTarget&, const QString& path, qint64 start, qint64 announcedSize,
                                 bool pds, const TransferProgress&, HttpResult& answer);
// The host hears of a file that has gone up by the classic API, if it is over 500 MiB.
void tellOfLargeUpload(const QString& path);
// The classic service says in its answer's body whether it keeps what it was sent, whatever the status is.
CLOUD_API qint64 readUploadAnswer(const QString& answer);
// Other services confirm with an empty body or one of their own. One with markup is the classic service's
// result all the same, or some proxy's page.
CLOUD_API qint64 refusalIn(const QString& answer);

}  // namespace net
