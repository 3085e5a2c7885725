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

// Gives the time of the last change.
QDateTime addLocalTimes(const QString& path, const FileStamp& file, QJsonObject& body);
QJsonArray onePart(qint64 size);

}  // namespace pds
