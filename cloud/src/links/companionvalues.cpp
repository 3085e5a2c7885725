#include "companionvalues.h"

#include <QJsonArray>
#include <QJsonDocument>
#include "base/records/namedmembers.h"

namespace companionvalues {

void readList(const QJsonObject& var, H5TransferInfoNSDRes& result) {
    result.head.account = var["account"].toString();
    READ_MEMBERS(var, result, transCount, waitCount, dataRange, dataType, totalRecord, startIndex, endIndex);
    for (const QJsonValue& entry : var["records"].toArray()) {
        H5TaskInfoNSD task;
        READ_MEMBERS(entry.toObject(), task, ID, name, type, totalSize, finishTime, localPath, oldName, optionType,
                     actionSource, speed, status, currentSize, expectLeftTime, errorCode, errorStr);
        result.records.append(task);
    }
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
