#include "uploadrequests.h"

#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/pdsrequests.h"

namespace pds {
static QString utcText(qint64 ns) {
    return QDateTime::fromMSecsSinceEpoch(ns / 1000000, Qt::UTC).toString(Qt::ISODateWithMs);
}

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

LocalTimes localTimes(const QString& path, const FileStamp& file) {
    const qint64 modified = file.exists() ? file.modifiedNs : QDateTime::currentMSecsSinceEpoch() * 1000000;
    const qint64 created = createdNs(path);
    return {localTime(modified / 1000000), utcText(created ? created : modified), utcText(modified)};
}

QJsonArray onePart(qint64 size) { return {QJsonObject{{"partNumber", 1}, {"partSize", size}}}; }

}  // namespace pds
