#pragma once
// Reading what companions send. A member that is missing or of another type reads as 0 or as an empty text.
#include <QJsonObject>

#include "base/records/linkrecords.h"

namespace companionvalues {

qint64 toInt64(const QJsonValue& value);  // what stands behind the point is cut off

// Lists of transfers, and of what was done to files, have the same head; their entries differ.
enum class Entries { Transfers, Operations };
// Entries are added to those that the result has.
void readList(const QJsonObject& var, Entries kind, H5TransferInfoNSDRes& result);

}  // namespace companionvalues
