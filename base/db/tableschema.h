#pragma once
// What a table is without its records: names, types, indexes, and the statements that need no more. Stores
// describe their tables with base/db/table.h, which builds on this.
#include <QHash>
#include <QSet>
#include <QStringList>
#include <QVector>

#include "base/async/guarded.h"
#include "base/db/dbbase.h"

constexpr int NoSelector = -1;

enum class Logging { Allowed, Masked };  // of a column's new values

struct ColumnSchema {
    QString name;
    QString definition;  // type, constraints and default, as in CREATE TABLE
    int selector = NoSelector;
    Logging logging = Logging::Allowed;
};

struct Index {
    enum When { EveryStart, WithTable, NoMore };  // WithTable: only when that is made; NoMore: older versions made it
    QString name;
    QString columns;
    When when = EveryStart;
    bool unique = false;
    QString rows{};  // a condition: only these are in it. Empty: all
};

class TableSchema {
public:
    TableSchema(const QString& name, const QVector<ColumnSchema>& columns, const QVector<Index>& indexes);

    const QString& name() const { return tableName; }
    const QString& select() const { return selectText; }                        // "SELECT every column FROM table "
    int placeOf(const QString& column) const { return names.indexOf(column); }  // in that SELECT, or -1
    QString columnOf(int selector) const;                                       // empty for a number that no column has
    int selectorOf(const QString& column) const;  // NoSelector for a name that no column has

    // At every start: makes the table, or gives an older version's table the columns and indexes that it
    // lacks. What fails is logged and tried again at the next start. False when the table can't be used for want of
    // room.
    bool bringUpToDate(DbBase& db) const;
    // Its two steps, for a store that has something to do in between. Without its columns a table can't be
    // read; they need hardly any room on the disk. Every index is made by itself, and missed only for speed.
    bool addColumns(DbBase& db) const;
    void makeIndexes(DbBase& db) const;

    // A new value for the column as it may stand in the log.
    QVariant shown(int selector, const QVariant& value) const;

    // Changes the rows whose key column holds the key. False when a selector has no column (nothing is
    // written then) and when the statement fails; no matching row is no failure.
    bool change(DbBase& db, const QVector<QPair<int, QVariant>>& values, const QString& keyColumn,
                const QVariant& key) const;

protected:
    int placeOfSelector(int selector) const;  // or -1
    // The values are bound to a query that isn't run: one for each place, and the key's.
    bool update(DbBase& db, const QVector<int>& places, const SqlQuery& values, const QString& keyColumn) const;

private:
    QVector<int> worthWriting(DbBase& db, const QVector<int>& places, const SqlQuery& values,
                              const QString& keyColumn) const;
    QString updateText(const QVector<int>& places, const QString& keyColumn) const;
    bool writeColumns(DbBase& db) const;
    void create(DbBase& db) const;
    void makeIndex(DbBase& db, const Index& index) const;
    QString freeName(DbBase& db, const QString& index) const;
    void dropOlder(DbBase& db, const QString& index, const QString& rows) const;

    const QString tableName;
    const QVector<ColumnSchema> columns;
    const QVector<Index> indexes;
    QStringList names;
    QSet<int> indexedPlaces;                                    // of indexes that have all rows
    mutable Guarded<QHash<QVector<int>, QString>> updateTexts;  // by the places that each writes, and that of its key
    QString selectText;
};
