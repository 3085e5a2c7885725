#pragma once
// Changes the rows whose `keyColumn` holds `key`. `values` has a pair for each change: the column's selector (see
// base/db/table.h) and the new value. Returns false on failure, and logs it in the name of `caller`.
//
// `tableForLog` matters only for the log. It is a table that has all selectors of `table` and more. If a selector is
// missing only in `table`, the log says that the statement has failed, not that the field is unknown.
#include "base/db/tableschema.h"

bool changeFields(const char* caller, DbBase& db, const TableSchema& table, const char* keyColumn, const QVariant& key,
                  const QVector<QPair<int, QVariant>>& values, const TableSchema* tableForLog = nullptr);
