/*
 * Parses a request body and maps what is wrong with it to one result code.
 */
#include "base/text/requestparam.h"

#include <QJsonDocument>
#include <QJsonObject>

#include "base/results.h"

int isRequestParamGood(const QString& body) {
    // Broken JSON and arrays give an empty object here, so isEmpty() refuses them too. A missing
    // "name" passes.
    const QJsonObject request = QJsonDocument::fromJson(body.toUtf8()).object();
    const QJsonValue name = request["name"];
    const bool isNameBlank = name.isString() && name.toString().trimmed().isEmpty();
    return request.isEmpty() || isNameBlank ? int(result::ParameterRefused) : 0;
}
