#pragma once
// Reads what companions send, and writes JSON objects whose members keep their order. A member that is missing or has
// another type reads as 0 or as an empty text.
#include <QJsonObject>

#include "base/records/linkrecords.h"
#include "links/linkreply.h"

namespace companionvalues {

// Reads a list of transfers, or of changes to files, and adds its entries to result.records.
void readList(const QJsonObject& var, H5TransferInfoNSDRes& result);

// Copies the answer's error code and summary to `result`. If there is no answer, `result` stays as it was.
void readVerdict(const LinkReply& reply, H5NSDBase& result);

// Returns a compact JSON object with its members in this order, because some receivers rely on it. Qt itself would sort
// the members by name.
QByteArray orderedObject(const QVector<QPair<QString, QJsonValue>>& members);

}  // namespace companionvalues
