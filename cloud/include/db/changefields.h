#pragma once
// Changes columns of the rows that the key column tells, each chosen by the number that callers know it by.
// What fails is logged as the caller's. The numbers are those of the table itself, or of another one that has
// the same and more.
#include "base/db/tableschema.h"

bool changeFields(const char* caller, DbBase& db, const TableSchema& table, const char* keyColumn, const QVariant& key,
                  const QVector<QPair<int, QVariant>>& values, const TableSchema* numbers = nullptr);
