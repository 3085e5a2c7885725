#include "base/text/requestparam.h"

#include <QJsonDocument>
#include <QJsonObject>

int isRequestParamGood(const QString& body) {
    constexpr int RefusedParameter = 4000002;
    const QJsonObject request = QJsonDocument::fromJson(body.toUtf8()).object();
    const QJsonValue name = request["name"];
    const bool isNameBlank = name.isString() && name.toString().trimmed().isEmpty();
    return request.isEmpty() || isNameBlank ? RefusedParameter : 0;
}
