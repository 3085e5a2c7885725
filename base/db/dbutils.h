#pragma once
// Looks up columns and indexes of a table, and adds columns that a table of an older version lacks. A definition is
// written as in CREATE TABLE: "size BIGINT DEFAULT 0".
#include "base/db/sqlquery.h"

class DBUtils {
public:
    static bool isFieldExists(SqlQuery& query, const QString& table, const QString& definition);
    // Does nothing if the column exists. Returns false if it couldn't be added.
    static bool addField(SqlQuery& query, const QString& table, const QString& definition);
    static bool isIndexExists(SqlQuery& query, const QString& index);
    static QStringList columns(SqlQuery& query, const QString& table);  // empty if there is no such table
};
