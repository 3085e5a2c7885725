#pragma once
// Changes the rows whose `keyColumn` holds `key`. `values` has a pair for each change: the column's selector (see
// base/db/table.h) and the new value. Returns false on failure, and logs it in the name of `caller`.
//
// `numbers` is only for the log: a table that has all selectors of `table` and more. A selector that only `table` lacks
// is logged as a failed statement, and one that both lack as an unknown field.
#include "base/db/tableschema.h"

bool changeFields(const char* caller, DbBase& db, const TableSchema& table, const char* keyColumn, const QVariant& key,
                  const QVector<QPair<int, QVariant>>& values, const TableSchema* numbers = nullptr);
