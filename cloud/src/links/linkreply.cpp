#include "links/linkreply.h"

#include <QJsonDocument>

bool LinkReply::read(const QByteArray& answer) {
    const QJsonDocument document = QJsonDocument::fromJson(answer);
    const QJsonObject object = document.object();
    code = object["code"].toString();
    errorCode = object["errorCode"].toString();
    summary = object["summary"].toString();
    var = object["var"];
    return document.isObject();
}
