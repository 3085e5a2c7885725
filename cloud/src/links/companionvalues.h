#pragma once
// Reads what companions send, and writes JSON objects whose members keep their order. A member that is missing or has
// another type reads as 0 or as an empty text.
#include <QJsonObject>

#include "base/records/linkrecords.h"
#include "links/linkreply.h"

namespace companionvalues {

// Reads a list of transfers, or of changes to files, whose entries have different members. The entries are added to
// result.records.
void readList(const QJsonObject& var, H5TransferInfoNSDRes& result);

// Reads the error code and the summary of an answer, which pages show. If there is no answer, `result` stays as it was.
void readVerdict(const LinkReply& reply, H5NSDBase& result);

// Returns a compact JSON object with its members in this order, because some receivers rely on it. Qt itself would sort
// the members by name.
QByteArray orderedObject(const QVector<QPair<QString, QJsonValue>>& members);

}  // namespace companionvalues
