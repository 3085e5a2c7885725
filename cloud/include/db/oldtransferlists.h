#pragma once
// The transfer lists of older versions, kept in the classic tree's table "CloudFile": under the account's row
// hangs one for transfers, and under it "upload list", "download list" and "finish list" with their tasks.
//
// Any store may be asked; where the table or a row is missing, the answer is -1 or an empty list.
#include "base/db/dbbase.h"
#include "base/records/cloudfilebase.h"

namespace oldlists {
int accountRow(DbBase& db, const QString& accountName);
int transferListRow(DbBase& db, int accountRow);
int listRow(DbBase& db, const QString& listName, int transferListRow);
QVector<CloudFileBasePtr> tasks(DbBase& db, int listRow, int accountId);
bool remove(DbBase& db, int row);

// The codes of that time: a NodeType and an OperType.
int nodeTypeOf(int oldType);
int operTypeOf(int oldStatus);
}  // namespace oldlists
