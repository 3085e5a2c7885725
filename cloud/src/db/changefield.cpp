#include "db/changefield.h"

#include "base/log.h"

bool changeField(const char* caller, DbBase& db, const TableSchema& table, int id, int field,
                 const QVariant& value, const TableSchema* numbers) {
    if (!numbers) numbers = &table;
    const bool isKnown = !numbers->columnOf(field).isEmpty();
    if (isKnown && table.change(db, {{field, value}}, "id", id)) return true;
    SpdlogBridge::getInstance().stream(level::critical).at(__FILE__, __LINE__).bar(caller, "CLOUD", "modify")
        << (isKnown ? " blockExec is error," : " field is error, ") << " id = " << id << "| field = " << field
        << "| newValue = " << numbers->shown(field, value);
    return false;
}
