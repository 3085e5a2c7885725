#pragma once
// Changes one column of a row, chosen by the number that callers know it by. What fails is logged as the
// caller's.
#include "base/db/tableschema.h"

// The numbers are those of the table itself, or of another one that has the same and more.
bool changeField(const char* caller, DbBase& db, const TableSchema& table, int id, int field,
                 const QVariant& value, const TableSchema* numbers = nullptr);
