#pragma once
// How uploads are described to the service, one by one or in batches.
#include <QDateTime>
#include <QJsonArray>

#include "net/request.h"
#include "platform/filetruth.h"

namespace pds {

constexpr int PartsPerRequest = 100;
constexpr int WantsMd5 = 2;  // the account's asset flag

Request creationRequest(const char* name, const char* path);
Request partUrlsRequest(const char* name, const char* path);

struct LocalTimes {
    QDateTime modified;
    QString createdAt, updatedAt;  // as the service reads them
};
LocalTimes localTimes(const QString& path, const FileStamp& file);
QJsonArray onePart(qint64 size);

}  // namespace pds
