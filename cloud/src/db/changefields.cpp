#include "db/changefields.h"

#include <algorithm>

#include "base/log.h"

bool changeFields(const char* caller, DbBase& db, const TableSchema& table, const char* keyColumn, const QVariant& key,
                  const QVector<QPair<int, QVariant>>& values, const TableSchema* tableForLog) {
    if (!tableForLog) tableForLog = &table;
    const auto unknown = std::find_if(values.begin(), values.end(), [&](const QPair<int, QVariant>& value) {
        return tableForLog->columnOf(value.first).isEmpty();
    });
    const bool areKnown = unknown == values.end();
    if (areKnown && table.change(db, values, keyColumn, key)) return true;

    SpdlogStream line = CLOUD_LOG_LINE(level::critical).bar(caller, "CLOUD", "modify");
    line << (areKnown ? " blockExec is error, " : " field is error,  ") << keyColumn << " = " << key;
    if (areKnown && values.size() > 1) {
        line << "| field count = " << values.size();
    } else {
        const auto& [field, value] = areKnown ? values.first() : *unknown;
        line << "| field = " << field << "| newValue = " << tableForLog->shown(field, value);
    }
    return false;
}
