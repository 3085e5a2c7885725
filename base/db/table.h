#pragma once
// A table, described once: each column with its SQL type, the number that callers know it by, and the field
// of the record that it keeps. Creating, updating, inserting, reading and changing all follow from that.
//
//     enum Field { Name = 1, Size = 2 };
//     const Table<Photo> photos("Photos", {
//         {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Photo::id>()},
//         {"name", "TEXT", Name, field<&Photo::getname, &Photo::setname>()},
//         {"size", "BIGINT DEFAULT 0", Size, field<&Photo::size>()},
//     }, {{"idxName", "name"}});
//
//     photos.bringUpToDate(db);                                    // in the store's makeTables()
//     const int id = photos.insert(db, photo);                     // the new row's id, or -1
//     QVector<Photo> found;
//     photos.fetch(db, found, "WHERE size > ?", limit);
//     photos.change(db, {{Size, 7}}, "id", id);                    // to the given values
//     photos.store(db, photo, {Name, Size}, "id");                 // what the record holds at this moment
//     photos.assign(photo, Size, 7);                               // into the record only
//
// An operation that writes or reads only some of the columns has a set of its own:
//
//     const auto stored = photos.columns({"name", "size"});
//     stored.insert(db, photo);
//     SqlQuery rows(db.db());
//     rows.run(photos.select() + "WHERE size > ?", limit);         // always lists every column, in order
//     while (rows.next()) stored.read(rows, photo);                // fills the fields of the set only
//
// A field's type decides how it is kept: texts, 32-bit and 64-bit numbers (atomic or not), and times as
// seconds. A third argument of field<> is a conversion of one's own (see Plain). A field of a derived class
// takes part in sets for that class: tasks.columns<CloudFile>({..., "HASH"}). A field may be left out.
//
// A table is a constant, made on first use: any thread may use it.
#include <functional>

#include "base/db/tableschema.h"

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
    static Value of(const QVariant& value) {
        if constexpr (std::is_same_v<Value, QString>)
            return value.toString();
        else if constexpr (std::is_same_v<Value, QDateTime>)
            return value.toDateTime();
        else
            return static_cast<Value>(value.toLongLong());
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
    bool (*assign)(Record&, const QVariant&) = nullptr;                // a given one; false: it was the same
    bool (*isIn)(const Record&) = [](const Record&) { return true; };  // whether this kind of record has it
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
                [](Record& record, const QVariant& value) {
                    Owner& owner = static_cast<Owner&>(record);
                    const auto next = Plain<typename MemberTraits<decltype(Get)>::Type>::of(value);
                    if (std::invoke(Get, owner) == next) return false;
                    if constexpr (std::is_member_object_pointer_v<decltype(Set)>)
                        owner.*Set = next;
                    else
                        (owner.*Set)(next);
                    return true;
                },
                [](const Record& record) {
                    if constexpr (std::is_base_of_v<Owner, Record>)
                        return true;
                    else
                        return dynamic_cast<const Owner*>(&record) != nullptr;
                }};
    }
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
    Logging logging = Logging::Allowed;
};

enum class Assigned { Unknown, Same, Changed };
enum class Repeated { Fails, IsIgnored };  // an insert that breaks a unique index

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
class Table : public TableSchema {
public:
    Table(const QString& name, const QVector<Column<Record>>& columns, const QVector<Index>& indexes = {})
        : TableSchema(name, schemaOf(columns), indexes) {
        QStringList kept;
        for (const Column<Record>& column : columns) {
            fields.push_back(column.field);
            if (isIn(int(fields.size()) - 1, Record{})) kept << column.name;
        }
        everything = this->columns(kept);
        if (kept.value(0) == columns.value(0).name) kept.removeFirst();  // the row's id
        allButId = this->columns(kept);
    }

    // Of every column that has a field. The database gives the row its id: the first column isn't written.
    int insert(DbBase& db, const Record& record) const { return allButId.insert(db, record); }
    void read(const SqlQuery& row, Record& record) const { everything.read(row, record); }

    // Appends the condition's rows. False, and nothing is appended, when they can't all be read.
    template <class... Values>
    bool fetch(DbBase& db, QVector<Record>& records, const QString& condition, const Values&... values) const {
        QVector<Record> found;
        SqlQuery rows(db.db());
        rows.run(select() + condition, values...);
        while (rows.next()) read(rows, *found.insert(found.end(), Record()));
        if (rows.hasFailed()) return false;
        records += found;
        return true;
    }

    // For one kind of record and one operation. Only names of columns with a field that this kind has.
    template <class Kind = Record>
    ColumnSet<Record, Kind> columns(const QStringList& names, Repeated repeated = Repeated::Fails) const {
        ColumnSet<Record, Kind> set;
        for (const QString& column : names) {
            const int place = placeOf(column);
            if (place < 0 || !isIn(place, Kind{}))
                qFatal("%s has no %s for this record", qPrintable(name()), qPrintable(column));
            set.entries.push_back({fields[place], place});
        }
        const QLatin1String verb(repeated == Repeated::IsIgnored ? "INSERT OR IGNORE" : "INSERT");
        set.insertText = QStringLiteral("%1 INTO %2 (%3) VALUES (%4)")
                             .arg(verb, name(), names.join(QLatin1Char(',')), placeholders(names.size()));
        return set;
    }

    // Writes what the record holds now into its row, which is found by the record's own value of the key
    // column. False as for change(), and when this kind of record lacks a field.
    bool store(DbBase& db, const Record& record, const QVector<int>& selectors, const QString& keyColumn) const {
        QVector<int> places;
        for (const int selector : selectors) {
            places << placeOfSelector(selector);
            if (places.last() < 0 || !isIn(places.last(), record)) return false;
        }
        SqlQuery values(db.db());
        for (const int place : places) fields[place].bind(record, values);
        fields[placeOf(keyColumn)].bind(record, values);
        return update(db, places, values, keyColumn);
    }

    // Sets the selector's field. Unknown: no such column, or this kind of record lacks the field.
    Assigned assign(Record& record, int selector, const QVariant& value) const {
        const int place = placeOfSelector(selector);
        if (place < 0 || !isIn(place, record)) return Assigned::Unknown;
        return fields[place].assign(record, value) ? Assigned::Changed : Assigned::Same;
    }

private:
    static QVector<ColumnSchema> schemaOf(const QVector<Column<Record>>& columns) {
        QVector<ColumnSchema> schema;
        for (const Column<Record>& column : columns)
            schema.push_back({column.name, column.definition, column.selector, column.logging});
        return schema;
    }
    bool isIn(int place, const Record& record) const { return fields[place].bind && fields[place].isIn(record); }

    std::vector<Field<Record>> fields;  // of the columns, in their order
    ColumnSet<Record, Record> everything, allButId;
};
