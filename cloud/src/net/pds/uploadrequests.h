#pragma once
// What requests for single uploads and requests for batches have in common.
#include <QDateTime>
#include <QJsonArray>

#include "net/request.h"
#include "platform/filetruth.h"

namespace pds {

constexpr int PartsPerRequest = 100;
constexpr int WantsMd5 = 2;  // a value of the account's userAssetFlag: uploads send an MD5, too

Request creationRequest(const char* name, const char* path);
Request partUrlsRequest(const char* name, const char* path);

struct LocalTimes {
    QDateTime modified;
    QString createdAt, updatedAt;  // in UTC, as text for the service
};
LocalTimes localTimes(const QString& path, const FileStamp& file);
QJsonArray onePart(qint64 size);

}  // namespace pds
