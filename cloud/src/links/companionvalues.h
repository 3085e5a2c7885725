#pragma once
// Reading what companions send, and writing what Qt would sort. A member that is missing or of another type
// reads as 0 or as an empty text.
#include <QJsonObject>

#include "base/records/linkrecords.h"
#include "links/linkreply.h"

namespace companionvalues {

// A list of transfers, or of what was done to files: their entries have other members. They are added to those that the
// result has.
void readList(const QJsonObject& var, H5TransferInfoNSDRes& result);

// What the pages show of an answer, also of a refusal. Without one the result stays as it was.
void readVerdict(const LinkReply& reply, H5NSDBase& result);

// Compact, with the members in this order, where whoever reads it relies on that.
QByteArray orderedObject(const QVector<QPair<QString, QJsonValue>>& members);

}  // namespace companionvalues
