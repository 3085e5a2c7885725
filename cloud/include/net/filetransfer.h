#pragma once
// Transfers a whole file or a range of it by one HTTP request, for the classic and the PDS clients.
//
// Each function blocks the calling thread. After a failure, the caller decides whether to try again. A download writes
// only the requested bytes. If the service answers with others or with an error page, nothing is written, and the
// result is an error.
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

// If the function returns anything but 0, the transfer ends with this result. speed is in bytes per second.
using TransferProgress = std::function<int(qint64 done, qint64 total, qint64 speed)>;
using SliceWriter = std::function<void(char* data, qint64 length, qint64 first, qint64 last)>;

struct CLOUD_API TransferTarget {
    QString url;
    QMap<QString, QString> headers;
    QString account;    // for the log, where it is masked
    QString watchPath;  // a local file whose change ends the transfer with LocalFileChanged; empty for none
};

CLOUD_API qint64 download(const TransferTarget&, quint64 begin, QIODevice& device, const TransferProgress&);
// Downloads the bytes from begin to end (inclusive). Hands them to the writer in order, in pieces of at most 4 MiB. The
// caller sets the Range header in the target.
CLOUD_API qint64 downloadSlice(const TransferTarget&, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                               const SliceWriter&, const TransferProgress&);
// Sends the file's bytes from start to end (exclusive).
CLOUD_API qint64 upload(const TransferTarget&, const QString& path, qint64 start, qint64 end, bool pds,
                        const TransferProgress&, HttpResult& answer);
// Sends the file from start to its end. If its size is no longer the one that the service was told, nothing is sent:
// the service would keep a part and take it for the whole file.
CLOUD_API qint64 uploadAnnounced(const TransferTarget&, const QString& path, qint64 start, qint64 announcedSize,
                                 bool pds, const TransferProgress&, HttpResult& answer);
// Tells the host that an upload by the classic API has finished, if the file is larger than 500 MiB.
void tellOfLargeUpload(const QString& path);
// Reads the classic API's answer to an upload. Returns 0 if the service has kept the bytes, else its error code or
// Failed. The HTTP status doesn't tell this: it can be a success even if the service has refused the bytes.
CLOUD_API qint64 readUploadAnswer(const QString& answer);
// The same for an answer that may come from either API. If it begins with "<", it comes from the classic API or a
// proxy, and readUploadAnswer() reads it. Any other answer, also an empty one, confirms the upload.
CLOUD_API qint64 refusalIn(const QString& answer);

}  // namespace net
