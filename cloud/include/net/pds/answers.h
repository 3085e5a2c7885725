#pragma once
// Functions that read answers of the PDS API. The caller has checked before that the answer reports success; only
// translateRefusedUpload() is for refusals.
#include <QJsonArray>
#include <QJsonObject>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "net/pds/records.h"
#include "net/request.h"

namespace pds {

constexpr qint64 ContentRefused = 6001;  // the service has checked the file and doesn't hand it out

QSharedPointer<CloudFolder> readFolder(const QJsonObject& item);
QSharedPointer<CloudFile> readFile(const QJsonObject& item);
// Adds the files and folders of one page of a listing to nodes. next receives the cursor of the following page. If it
// is empty, this was the last page. A page can be empty although others follow.
qint64 readPage(const QJsonObject& data, QVector<CloudFileBasePtr>& nodes, QString& next);
QString pickThumbnailUrl(const QJsonArray& styles);  // the smallest picture's address
// readInt64() and toInt64() read a JSON number, or a text that holds a number.
bool readInt64(const QJsonValue& value, qint64& number);  // false: value holds no number, and number is unchanged
qint64 toInt64(const QJsonValue& value);                  // 0 if value holds no number

// Returns ContentRefused if the data says that the service doesn't hand out the file, else Success.
qint64 readAudit(const QJsonObject& data);

// What the service has created. If a file's content must still be sent, readCreated() fails for an answer without an
// upload id or without an address. A folder needs neither.
enum class NewNode { File, Folder };
qint64 readCreated(NewNode kind, const QJsonObject& data, CloudNetUploadPDSResponse& response);
qint64 readPartUrls(const QJsonObject& data, CloudNetUploadPDSResponse& response);
qint64 readUploadedParts(const QJsonObject& data, QVector<SliceUploadInfo>& parts);  // adds to parts
qint64 readDownload(const QJsonObject& data, bool ofRevision, CloudNetDownloadPDSResponse& response);

// Reads from a whole answer whether a name exists. If "data" has no "exist", the name doesn't exist. If "data" is
// missing or can't be read, the function returns Failed and changes no argument. fileType and fileId may be null.
qint64 readExistence(const QJsonObject& answer, bool& exists, QString* fileType, QString* fileId);

// The service refuses the name or size of a new file or folder with the general code ParameterRefused. This function
// tells the host the service's message (EventUploadRefused), and returns a more exact code if the message is a known
// one. Other codes are returned unchanged, without telling the host.
qint64 translateRefusedUpload(const cloudcore::Reply& reply, qint64 code);

// Converts an ISO 8601 time to seconds since 1970. A time without a time zone is local time. Returns false if the text
// can't be read.
bool parseIsoDateTime(const QString& text, qint64& seconds);

}  // namespace pds
