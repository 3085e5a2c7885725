#pragma once
// Columns of tables that older versions made. A definition is as in CREATE TABLE: "size BIGINT DEFAULT 0".
#include "base/db/sqlquery.h"

class DBUtils {
public:
    static bool isFieldExists(SqlQuery& query, const QString& table, const QString& definition);
    // Leaves a column alone that is there already. False when it couldn't be added.
    static bool addField(SqlQuery& query, const QString& table, const QString& definition);
    static bool isIndexExists(SqlQuery& query, const QString& index);
    static QStringList columns(SqlQuery& query, const QString& table);  // none: there is no such table
};
