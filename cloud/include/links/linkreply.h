#pragma once
// The answer of a companion to a command.
#include <QJsonObject>
#include <QString>

#include "base/api.h"

struct CLOUD_API LinkReply {
    qint64 sent = 0;                   // 0 if there is an answer; else the reason why there is none
    QString code, errorCode, summary;  // empty if the answer can't be read
    QJsonValue var;

    // Reads the text of an answer. Members that are missing or have another type stay empty. Returns false if the text
    // is no JSON object.
    bool read(const QByteArray& answer);

    bool isSuccess() const { return sent == 0 && code == QLatin1String("S_OK"); }
    int errorNumber() const { return errorCode.toInt(); }  // 0 if the error code is no number
    QJsonObject object() const { return var.toObject(); }

    // Returns what most commands return: 0 after a success, -1 if the companion has refused, else the reason why it
    // didn't answer.
    int result() const { return isSuccess() ? 0 : sent ? int(sent) : -1; }
    // Like result(), but if the companion has refused, returns its own error number, or 1 if it gave none.
    int refusal() const { return isSuccess() || sent ? result() : errorNumber() ? errorNumber() : 1; }
};
