#include "base/db/dbutils.h"

QStringList DBUtils::columns(SqlQuery& query, const QString& table) {
    QStringList names;
    query.blockExec("PRAGMA table_info(" + table + ")");
    while (query.next()) names << query.stringValue(1);
    return names;
}

bool DBUtils::isFieldExists(SqlQuery& query, const QString& table, const QString& definition) {
    const QString name = definition.section(' ', 0, 0, QString::SectionSkipEmpty);
    return columns(query, table).contains(name, Qt::CaseInsensitive);
}

bool DBUtils::addField(SqlQuery& query, const QString& table, const QString& definition) {
    return isFieldExists(query, table, definition) ||
           query.blockExec("ALTER TABLE " + table + " ADD COLUMN " + definition);
}

bool DBUtils::isIndexExists(SqlQuery& query, const QString& index) {
    query.run("SELECT 1 FROM sqlite_master WHERE type='index' AND name=?", index);
    const bool exists = query.next();
    query.finish();
    return exists;
}
