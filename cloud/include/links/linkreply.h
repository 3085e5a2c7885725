#pragma once
// What a companion answered to a command.
#include <QJsonObject>
#include <QString>

#include "base/api.h"

struct CLOUD_API LinkReply {
    qint64 sent = 0;                   // 0: it was answered; else what kept it from that
    QString code, errorCode, summary;  // empty when the answer can't be read
    QJsonValue var;

    // Members that are missing or of another type stay empty. False: the text is no JSON object.
    bool read(const QByteArray& answer);

    bool isSuccess() const { return sent == 0 && code == QLatin1String("S_OK"); }
    int errorNumber() const { return errorCode.toInt(); }  // 0: it is no number
    QJsonObject object() const { return var.toObject(); }

    // What commands return: 0; -1 when the companion refused; else why it didn't answer.
    int result() const { return isSuccess() ? 0 : sent ? int(sent) : -1; }
    // The same where callers want to know the companion's own number. Never 0 for a refusal.
    int refusal() const { return isSuccess() || sent ? result() : errorNumber() ? errorNumber() : 1; }
};
