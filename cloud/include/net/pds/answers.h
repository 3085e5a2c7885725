#pragma once
// Readers of PDS answers whose envelope has been found good. Pure functions of the answer.
#include <QJsonArray>
#include <QJsonObject>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "net/pds/records.h"
#include "net/request.h"

namespace pds {

constexpr qint64 ContentRefused = 6001;  // the service's audit withholds the file

QSharedPointer<CloudFolder> readFolder(const QJsonObject& item);
QSharedPointer<CloudFile> readFile(const QJsonObject& item);
// One page of a folder, added to nodes. Without a cursor for the next one it is the last; an empty page may have one.
qint64 readPage(const QJsonObject& data, QVector<CloudFileBasePtr>& nodes, QString& next);
QString pickThumbnailUrl(const QJsonArray& styles);  // small before middle before big
// A number, or one written as text.
bool readInt64(const QJsonValue& value, qint64& number);  // false: neither, and the number is as it was
qint64 toInt64(const QJsonValue& value);                  // 0 for neither

// ContentRefused when an audit in the data withholds the file, else Success.
qint64 readAudit(const QJsonObject& data);

// A folder has neither parts nor an upload's id.
enum class NewNode { File, Folder };
qint64 readCreated(NewNode kind, const QJsonObject& data, CloudNetUploadPDSResponse& response);
qint64 readPartUrls(const QJsonObject& data, CloudNetUploadPDSResponse& response);
qint64 readUploadedParts(const QJsonObject& data, QVector<SliceUploadInfo>& parts);  // added to parts
qint64 readDownload(const QJsonObject& data, bool ofRevision, CloudNetDownloadPDSResponse& response);

// Whether a name exists, by a whole answer. Data that doesn't say so means no; without any nothing is known, and nothing
// written. The pointers may be null.
qint64 readExistence(const QJsonObject& answer, bool& exists, QString* fileType, QString* fileId);

// Refused names and sizes get codes of their own, and the host hears the service's words.
qint64 translateRefusedUpload(const Reply& reply, qint64 code);

// The seconds since 1970 of a time with or without zone; nothing when it can't be read.
bool parseIsoDateTime(const QString& text, qint64& seconds);

}  // namespace pds
