#include "uploadrequests.h"

#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/pdsrequests.h"

namespace pds {
static QString utcText(const QDateTime& time) {
    QString text;
    CloudNetPDSBase::DateTimeConvertsToUTC(time, text);
    return text;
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

QDateTime addLocalTimes(const QString& path, const FileStamp& file, QJsonObject& body) {
    const QDateTime modified = file.exists() ? localTime(file.modifiedNs / 1000000) : QDateTime::currentDateTime();
    QDateTime created;
    CloudNetPDSBase::getFileCreateTime(path, created);
    body["localCreatedAt"] = utcText(created);
    body["localUpdatedAt"] = utcText(modified);
    return modified;
}

QJsonArray onePart(qint64 size) { return {QJsonObject{{"partNumber", 1}, {"partSize", size}}}; }

}  // namespace pds
