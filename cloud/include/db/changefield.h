#pragma once
// Changes one column of a row, chosen by the number that callers know it by. What fails is logged as the
// caller's.
#include "base/db/table.h"

// The numbers are those of the table itself, or of another one that has the same and more.
template <class Record>
bool changeField(const char* caller, DbBase& db, const Table<Record>& table, int id, int field,
                 const QVariant& value, const Table<Record>* numbers = nullptr) {
    if (!numbers) numbers = &table;
    const bool isKnown = !numbers->columnOf(field).isEmpty();
    if (isKnown && table.change(db, {{field, value}}, "id", id)) return true;
    SpdlogBridge::getInstance().stream(level::critical).at(__FILE__, __LINE__).bar(caller, "CLOUD", "modify")
        << (isKnown ? " blockExec is error," : " field is error, ") << " id = " << id << "| field = " << field
        << "| newValue = " << numbers->shown(field, value);
    return false;
}
