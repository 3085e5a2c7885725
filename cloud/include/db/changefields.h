#pragma once
// Changes the rows whose `keyColumn` holds `key`. `values` has a pair for each change: the column's selector (see
// base/db/table.h) and the new value. Returns false on failure, and logs it in the name of `caller`.
//
// `numbers` is only for the log, if `table` lacks some selectors that callers may use: it is a table with all of them.
// Then the log doesn't call such a selector unknown, but says that the statement failed.
#include "base/db/tableschema.h"

bool changeFields(const char* caller, DbBase& db, const TableSchema& table, const char* keyColumn, const QVariant& key,
                  const QVector<QPair<int, QVariant>>& values, const TableSchema* numbers = nullptr);
