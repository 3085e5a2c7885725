#pragma once
// The part of a table's description that needs no record class: names, types, indexes and some statements. Stores use
// the class Table in base/db/table.h, which is derived from this one.
#include <QHash>
#include <QSet>
#include <QStringList>
#include <QVector>

#include "base/async/guarded.h"
#include "base/db/dbbase.h"

constexpr int NoSelector = -1;

enum class Logging { Allowed, Masked };  // whether the log may show a column's values

struct ColumnSchema {
    QString name;
    QString definition;         // type, constraints and default, as in CREATE TABLE
    int selector = NoSelector;  // the number by which callers name the column
    Logging logging = Logging::Allowed;
};

struct Index {
    // EveryStart: is created at every start if it is missing. WithTable: is created only together with the table.
    // NoMore: older versions created it, and it is dropped.
    enum When { EveryStart, WithTable, NoMore };
    QString name;
    QString columns;
    When when = EveryStart;
    bool unique = false;
    QString rows{};  // SQL condition for the rows in the index; empty: all rows
};

class TableSchema {
public:
    TableSchema(const QString& name, const QVector<ColumnSchema>& columns, const QVector<Index>& indexes);

    const QString& name() const { return m_tableName; }
    const QString& select() const { return m_selectText; }                        // "SELECT all columns FROM table "
    int placeOf(const QString& column) const { return m_names.indexOf(column); }  // position in select(), or -1
    QString columnOf(int selector) const;         // empty if no column has this selector
    int selectorOf(const QString& column) const;  // NoSelector if there is none

    // Call this at every start. It creates the table, or adds the columns and indexes that a table of an older version
    // lacks. Returns false if a column is still missing, for example on a full disk: then the table can't be used yet.
    bool bringUpToDate(DbBase& db) const;
    // The two steps of bringUpToDate(), for a store that has to do something between them. addColumns() returns false
    // if a column is still missing. A table works without its indexes, so makeIndexes() reports no failure.
    bool addColumns(DbBase& db) const;
    void makeIndexes(DbBase& db) const;

    // Returns the value as the log may show it: "***" for a masked column.
    QVariant shown(int selector, const QVariant& value) const;

    // Changes all rows whose keyColumn has the value `key`. Returns false if a selector has no column (then nothing is
    // written) or if the statement fails. It is no failure if no row matches.
    bool change(DbBase& db, const QVector<QPair<int, QVariant>>& values, const QString& keyColumn,
                const QVariant& key) const;

protected:
    // Returns the place of the column with this selector, or -1. A column's place is its position in the SELECT text.
    int placeOfSelector(int selector) const;
    // Writes the columns at these places, in all rows with a certain value in keyColumn. `values` is never run: it only
    // carries the new values, in the order of `places`, and behind them the value to look for in keyColumn.
    bool update(DbBase& db, const QVector<int>& places, const SqlQuery& values, const QString& keyColumn) const;

private:
    QVector<int> worthWriting(DbBase& db, const QVector<int>& places, const SqlQuery& values,
                              const QString& keyColumn) const;
    QString updateText(const QVector<int>& places, const QString& keyColumn) const;
    bool writeColumns(DbBase& db) const;
    void create(DbBase& db) const;
    void makeIndex(DbBase& db, const Index& index) const;
    QString freeName(DbBase& db, const QString& index) const;
    void dropOutdated(DbBase& db, const QString& index, const QString& rows) const;

    const QString m_tableName;
    const QVector<ColumnSchema> m_columns;
    const QVector<Index> m_indexes;
    QStringList m_names;
    // Positions of the columns that are in an index without a condition, for worthWriting().
    QSet<int> m_indexedPlaces;
    // UPDATE statements. Each key lists the places of the columns that are written, then the place of keyColumn.
    mutable cloudcore::Guarded<QHash<QVector<int>, QString>> m_updateTexts;
    QString m_selectText;
};
