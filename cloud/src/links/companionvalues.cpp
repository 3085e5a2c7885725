#include "companionvalues.h"

#include <QJsonArray>
#include <QJsonDocument>

namespace companionvalues {

qint64 toInt64(const QJsonValue& value) {
    constexpr double TooLarge = 9.2e18;
    const double number = value.toDouble();
    return qAbs(number) < TooLarge ? qint64(number) : 0;
}

static H5TaskInfoNSD readEntry(const QJsonObject& entry, Entries kind) {
    H5TaskInfoNSD task;
    task.ID = entry["ID"].toInt();
    task.name = entry["name"].toString();
    task.type = entry["type"].toInt();
    task.totalSize = toInt64(entry["totalSize"]);
    task.finishTime = toInt64(entry["finishTime"]);
    task.localPath = entry["localPath"].toString();
    if (kind == Entries::Operations) {
        task.oldName = entry["oldName"].toString();
        task.optionType = entry["optionType"].toInt();
        task.actionSource = entry["actionSource"].toInt();
    } else {
        task.speed = entry["speed"].toString();
        task.status = entry["status"].toInt();
        task.currentSize = toInt64(entry["currentSize"]);
        task.expectLeftTime = toInt64(entry["expectLeftTime"]);
        task.errorCode = entry["errorCode"].toInt();
        task.errorStr = entry["errorStr"].toString();
    }
    return task;
}

void readList(const QJsonObject& var, Entries kind, H5TransferInfoNSDRes& result) {
    result.head.account = var["account"].toString();
    result.transCount = var["transCount"].toInt();
    result.waitCount = var["waitCount"].toInt();
    result.dataRange = var["dataRange"].toInt();
    result.dataType = var["dataType"].toInt();
    result.totalRecord = var["totalRecord"].toInt();
    result.startIndex = var["startIndex"].toInt();
    result.endIndex = var["endIndex"].toInt();
    const QJsonArray records = var["records"].toArray();
    for (const QJsonValue& entry : records) result.records.append(readEntry(entry.toObject(), kind));
}

void readVerdict(const LinkReply& reply, H5NSDBase& result) {
    if (reply.sent) return;
    result.errorCode = reply.errorNumber();
    result.summary = reply.summary;
}

QByteArray orderedObject(const QVector<QPair<QString, QJsonValue>>& members) {
    QByteArray text;
    for (const auto& member : members) {
        const QByteArray alone = QJsonDocument(QJsonObject{member}).toJson(QJsonDocument::Compact);
        text += (text.isEmpty() ? '{' : ',') + alone.mid(1, alone.size() - 2);
    }
    return text + '}';
}

}  // namespace companionvalues
