#pragma once
// A table, described once: each column with its SQL type, the number that callers know it by, and the field
// of the record that it keeps. Creating and updating the table, inserting, reading and changing all follow
// from that.
//
//     enum Field { Name = 1, Size = 2 };
//     const Table<Photo> photos("Photos", {
//         {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Photo::id>()},
//         {"name", "TEXT", Name, field<&Photo::getname, &Photo::setname>()},
//         {"size", "BIGINT DEFAULT 0", Size, field<&Photo::size>()},
//     }, {{"idxName", "name"}});
//     const auto stored = photos.columns({"name", "size"});
//
//     photos.bringUpToDate(db, db.tables());                       // once, in the store's constructor
//     const int id = stored.insert(db, photo);                     // the new row's id, or -1
//     SqlQuery rows(db.db());
//     rows.run(photos.select() + "WHERE size > ?", limit);         // always lists every column, in order
//     while (rows.next()) stored.read(rows, photo);                // fills the fields of the set only
//     photos.change(db, {{Size, 7}}, "id", id);                    // the given values
//     photos.store(db, photo, {Name, Size}, "id");                 // what the record holds at this moment
//
// A field's type decides how it is kept: texts, 32-bit and 64-bit numbers (atomic or not), and times as
// seconds. A third argument of field<> is a conversion of one's own (see Plain). A field of a derived class
// takes part in sets for that class: tasks.columns<CloudFile>({..., "HASH"}). A column without a field is
// only created.
//
// A table is a constant, made on first use: any thread may use it.
#include <QVector>

#include "base/db/dbbase.h"
#include "base/db/dbutils.h"
#include "base/log.h"

constexpr int NoSelector = -1;

// How a field of this type is kept. A conversion has the same two functions.
template <class Value>
struct Plain {
    static void bind(SqlQuery& query, const Value& value) { query.addBindValue(value); }
    static Value read(const SqlQuery& row, int column) {
        if constexpr (std::is_same_v<Value, QString>)
            return row.stringValue(column);
        else if constexpr (std::is_same_v<Value, QDateTime>)
            return row.timeValue(column);
        else
            return static_cast<Value>(row.longLongValue(column));
    }
};
template <class Number>
struct Plain<QAtomicInteger<Number>> : Plain<Number> {};
template <>
struct Plain<QAtomicInt> : Plain<int> {};

template <class Record>
struct Field {
    void (*bind)(const Record&, SqlQuery&) = nullptr;                  // the record's value for the next "?"
    void (*read)(Record&, const SqlQuery&, int) = nullptr;             // the row's value into the record
    bool (*isIn)(const Record&) = [](const Record&) { return true; };  // whether this kind of record has it
};

template <class Owner, auto Get, auto Set, class Conversion>
struct FieldOf {
    template <class Record>
    operator Field<Record>() const {
        return {[](const Record& record, SqlQuery& query) {
                    Conversion::bind(query, std::invoke(Get, static_cast<const Owner&>(record)));
                },
                [](Record& record, const SqlQuery& row, int column) {
                    Owner& owner = static_cast<Owner&>(record);
                    if constexpr (std::is_member_object_pointer_v<decltype(Set)>)
                        owner.*Set = Conversion::read(row, column);
                    else
                        (owner.*Set)(Conversion::read(row, column));
                },
                [](const Record& record) {
                    if constexpr (std::is_base_of_v<Owner, Record>)
                        return true;
                    else
                        return dynamic_cast<const Owner*>(&record) != nullptr;
                }};
    }
};

template <class Member>
struct MemberTraits;
template <class Value, class Class>
struct MemberTraits<Value Class::*> {
    using Owner = Class;
    using Type = Value;
};
template <class Value, class Class>
struct MemberTraits<Value (Class::*)() const> {
    using Owner = Class;
    using Type = std::decay_t<Value>;
};

// A public member. Owner is only needed for members that a derived record has from a second base.
template <auto Member, class Owner = typename MemberTraits<decltype(Member)>::Owner,
          class Conversion = Plain<typename MemberTraits<decltype(Member)>::Type>>
FieldOf<Owner, Member, Member, Conversion> field() {
    return {};
}
// A getter with its setter.
template <auto Get, auto Set, class Conversion = Plain<typename MemberTraits<decltype(Get)>::Type>>
FieldOf<typename MemberTraits<decltype(Get)>::Owner, Get, Set, Conversion> field() {
    return {};
}

template <class Record>
struct Column {
    QString name;
    QString definition;  // type, constraints and default, as in CREATE TABLE
    int selector = NoSelector;
    Field<Record> field{};
};

struct Index {
    enum When { EveryStart, WithTable };  // or only when the table is made
    QString name;
    QString columns;
    When when = EveryStart;
    bool unique = false;
};

// The columns that one operation writes or reads, for one kind of record.
template <class Record, class Kind>
class ColumnSet {
public:
    // The new row's id, or -1 when the insert failed or was ignored.
    int insert(DbBase& db, const Kind& record) const {
        SqlQuery query(db.db());
        query.prepare(insertText);
        for (const Entry& entry : entries) entry.field.bind(record, query);
        return query.blockExec() && query.numRowsAffected() == 1 ? query.lastInsertId().toInt() : -1;
    }
    // The row comes from a statement that begins with the table's select().
    void read(const SqlQuery& row, Kind& record) const {
        for (const Entry& entry : entries) entry.field.read(record, row, entry.place);
    }

private:
    template <class>
    friend class Table;
    struct Entry {
        Field<Record> field;
        int place;
    };
    std::vector<Entry> entries;
    QString insertText;
};

template <class Record>
class Table {
public:
    Table(const QString& name, const QVector<Column<Record>>& columns, const QVector<Index>& indexes = {})
        : tableName(name),
          all(columns),
          indexes(indexes),
          selectText("SELECT " + names().join(',') + " FROM " + name + ' ') {}

    const QString& name() const { return tableName; }
    const QString& select() const { return selectText; }  // "SELECT every column FROM table "

    // Makes the table, or adds the columns that an older version's table lacks and gives their names. Call it
    // in a transaction when something has to follow the adding. Statements that fail are logged and tried
    // again at the next start.
    QStringList bringUpToDate(DbBase& db, const QStringList& knownTables) const {
        DbTransaction transaction(db);
        QStringList added;
        const bool isNew = !DbBase::isTableExist(tableName, knownTables);
        if (isNew)
            db.run("CREATE TABLE " + tableName + " (" + definitions().join(", ") + ")");
        else
            added = addMissing(db);
        for (const Index& index : indexes) {
            if (index.when == Index::WithTable && !isNew) continue;
            db.run(QString(index.unique ? "CREATE UNIQUE INDEX" : "CREATE INDEX") + " IF NOT EXISTS " +
                   index.name + " ON " + tableName + " (" + index.columns + ")");
        }
        transaction.commit();
        return added;
    }

    // For one kind of record and one operation. The names are those of columns above, or the program is
    // wrong.
    enum class Repeated { Fails, IsIgnored };  // an insert that breaks a unique index
    template <class Kind = Record>
    ColumnSet<Record, Kind> columns(const QStringList& wanted, Repeated repeated = Repeated::Fails) const {
        ColumnSet<Record, Kind> set;
        const Kind example{};
        for (const QString& column : wanted) {
            const int place = placeOf(column);
            if (place < 0 || !all[place].field.bind || !all[place].field.isIn(example))
                qFatal("%s has no %s for this record", qPrintable(tableName), qPrintable(column));
            set.entries.push_back({all[place].field, place});
        }
        set.insertText = QString(repeated == Repeated::IsIgnored ? "INSERT OR IGNORE" : "INSERT") + " INTO " +
                         tableName + " (" + wanted.join(',') + ") VALUES (" + placeholders(wanted.size()) +
                         ")";
        return set;
    }

    // Where select() lists the column; -1 when there is none of that name.
    int placeOf(const QString& column) const { return names().indexOf(column); }

    // Empty for a number that no column has.
    QString columnOf(int selector) const {
        const Column<Record>* column = find(selector);
        return column ? column->name : QString();
    }

    // Changes the rows whose key column holds the key. False when a selector has no column (nothing is
    // written then) and when the statement fails; no matching row is no failure.
    using Values = QVector<QPair<int, QVariant>>;
    template <class Key>
    bool change(DbBase& db, const Values& values, const QString& keyColumn, const Key& key) const {
        QStringList assignments;
        for (const auto& value : values) {
            const Column<Record>* column = find(value.first);
            if (!column) return false;
            assignments << column->name + "=?";
        }
        SqlQuery query(db.db());
        query.prepare(updateText(assignments, keyColumn));
        for (const auto& value : values) query.addBindValue(value.second);
        query.addBindValue(key);
        return query.blockExec();
    }

    // Writes what the record holds now into its row, which is found by the record's own value of the key
    // column.
    bool store(DbBase& db, const Record& record, const QVector<int>& selectors,
               const QString& keyColumn) const {
        QStringList assignments;
        std::vector<const Column<Record>*> due;
        for (const int selector : selectors) {
            const Column<Record>* column = find(selector);
            if (!column || !column->field.bind || !column->field.isIn(record)) return false;
            assignments << column->name + "=?";
            due.push_back(column);
        }
        due.push_back(&all[placeOf(keyColumn)]);
        SqlQuery query(db.db());
        query.prepare(updateText(assignments, keyColumn));
        for (const Column<Record>* column : due) column->field.bind(record, query);
        return query.blockExec();
    }

private:
    QStringList names() const {
        QStringList list;
        for (const Column<Record>& column : all) list << column.name;
        return list;
    }
    QStringList definitions() const {
        QStringList list;
        for (const Column<Record>& column : all) list << column.name + ' ' + column.definition;
        return list;
    }
    const Column<Record>* find(int selector) const {
        if (selector == NoSelector) return nullptr;
        for (const Column<Record>& column : all)
            if (column.selector == selector) return &column;
        return nullptr;
    }
    QString updateText(const QStringList& assignments, const QString& keyColumn) const {
        return "UPDATE " + tableName + " SET " + assignments.join(',') + " WHERE " + keyColumn + "=?";
    }
    QStringList addMissing(DbBase& db) const {
        SqlQuery query(db.db());
        const QStringList present = DBUtils::columns(query, tableName);
        QStringList added;
        for (const Column<Record>& column : all) {
            if (present.contains(column.name, Qt::CaseInsensitive)) continue;
            if (db.run("ALTER TABLE " + tableName + " ADD COLUMN " + column.name + ' ' + column.definition))
                added << column.name;
        }
        return added;
    }

    const QString tableName;
    const QVector<Column<Record>> all;
    const QVector<Index> indexes;
    const QString selectText;
};
