#include "uploadrequests.h"

#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/pdsrequests.h"

namespace pds {
Request creationRequest(const char* name, const char* path) {
    return Request(name, path)
        .attempts(Tries, PauseMs)
        .needsData()
        .translate(translateRefusedUpload)
        .giveUpOn(result::isLasting);
}

Request partUrlsRequest(const char* name, const char* path) {
    return Request(name, path).attempts(Tries, PauseMs).needsData().giveUpOn(result::isLasting);
}

QDateTime addLocalTimes(const QString& path, const FileStamp& file, QJsonObject& body) {
    const auto timeOf = [](qint64 ns) { return localTime(ns / 1000000); };
    const QDateTime modified = file.exists() ? timeOf(file.modifiedNs) : QDateTime::currentDateTime();
    const qint64 created = createdNs(path);
    body["localCreatedAt"] = DateTimeToUtcString(created ? timeOf(created) : modified);
    body["localUpdatedAt"] = DateTimeToUtcString(modified);
    return modified;
}

QJsonArray onePart(qint64 size) { return {QJsonObject{{"partNumber", 1}, {"partSize", size}}}; }

}  // namespace pds
