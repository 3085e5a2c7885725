#pragma once
// Describes a table once: for each column its SQL type, the number by which callers name it (its selector), and the
// member of the record that it stores. This is enough to create and update the table, and to insert, read and change
// its rows.
//
//     enum Field { Name = 1, Size = 2 };
//     const Table<Photo> photos("Photos", {
//         {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Photo::id>()},
//         {"name", "TEXT", Name, field<&Photo::getname, &Photo::setname>()},
//         {"size", "BIGINT DEFAULT 0", Size, field<&Photo::size>()},
//     }, {{"idxName", "name"}});
//
//     photos.bringUpToDate(db);                                    // in the store's makeTables()
//     const int id = photos.insert(db, photo);                     // returns the new row's id, or -1
//     QVector<Photo> found;
//     photos.fetch(db, found, "WHERE size > ?", limit);
//     photos.change(db, {{Size, 7}}, "id", id);                    // writes the given values
//     photos.store(db, photo, {Name, Size}, "id");                 // writes the record's own values
//     photos.assign(photo, Size, 7);                               // changes the record, not the table
//
// To write or read only some of the columns, use a ColumnSet:
//
//     const auto stored = photos.columns({"name", "size"});
//     stored.insert(db, photo);
//     SqlQuery rows(db.db());
//     rows.run(photos.select() + "WHERE size > ?", limit);         // select() always lists every column
//     while (rows.next()) stored.read(rows, photo);                // reads only name and size
//
// The type of a field decides how it is stored: texts, 32-bit and 64-bit numbers (atomic or not), and times as seconds.
// To store it differently, give field<> a conversion of your own as the third argument (see Plain).
//
// A column may also store a member of a class that is derived from Record. Only a ColumnSet for that class can have
// this column. For example, if Record is CloudFileBase: tasks.columns<CloudFile>({..., "HASH"}). A column may have no
// field at all.
//
// A table is a constant, so any thread may use it.
#include <functional>

#include "base/db/tableschema.h"

// The default conversion: how a field of the type Value is stored and read. A conversion of your own needs the same
// bind() and read().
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
    void (*bind)(const Record&, SqlQuery&) = nullptr;                  // binds the record's value to the next "?"
    void (*read)(Record&, const SqlQuery&, int) = nullptr;             // copies the value from the row to the record
    bool (*assign)(Record&, const QVariant&) = nullptr;                // sets a given value; false: it was the same
    bool (*isIn)(const Record&) = [](const Record&) { return true; };  // whether the record's class has the field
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

// A field that is a public member. By default, Owner is the class that declares it. If a Record can't be cast to that
// class, name the record class that inherits the member: field<&CloudFolder::totalRecord, CloudFolder>().
template <auto Member, class Owner = typename MemberTraits<decltype(Member)>::Owner,
          class Conversion = Plain<typename MemberTraits<decltype(Member)>::Type>>
FieldOf<Owner, Member, Member, Conversion> field() {
    return {};
}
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
enum class Repeated { Fails, IsIgnored };  // what happens to an insert that repeats a unique value

// A choice of a table's columns, to insert or read only these. Kind is the class of the records: Record or a derived
// one.
template <class Record, class Kind>
class ColumnSet {
public:
    // Returns the new row's id, or -1 if the insert failed or was ignored.
    int insert(DbBase& db, const Kind& record) const {
        SqlQuery query(db.db());
        query.prepare(m_insertText);
        for (const Entry& entry : m_entries) entry.field.bind(record, query);
        return query.blockExec() && query.numRowsAffected() == 1 ? query.lastInsertId().toInt() : -1;
    }
    // Reads from a row. Its statement must begin with the table's select().
    void read(const SqlQuery& row, Kind& record) const {
        for (const Entry& entry : m_entries) entry.field.read(record, row, entry.place);
    }

private:
    template <class>
    friend class Table;
    struct Entry {
        Field<Record> field;
        int place;
    };
    std::vector<Entry> m_entries;
    QString m_insertText;
};

template <class Record>
class Table : public TableSchema {
public:
    Table(const QString& name, const QVector<Column<Record>>& columns, const QVector<Index>& indexes = {})
        : TableSchema(name, schemaOf(columns), indexes) {
        QStringList kept;
        for (const Column<Record>& column : columns) {
            m_fields.push_back(column.field);
            if (isIn(int(m_fields.size()) - 1, Record{})) kept << column.name;
        }
        m_everything = this->columns(kept);
        if (kept.value(0) == columns.value(0).name) kept.removeFirst();  // the id
        m_allButId = this->columns(kept);
    }

    // Inserts a row with all columns that have a field in Record, but without the first: that is the id, which the
    // database chooses. Returns the id, or -1.
    int insert(DbBase& db, const Record& record) const { return m_allButId.insert(db, record); }
    void read(const SqlQuery& row, Record& record) const { m_everything.read(row, record); }

    // Appends the rows that meet the condition. If they can't all be read, returns false and appends nothing.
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

    // Returns the ColumnSet of these columns, for records of the class Kind. Each column must exist and have a field in
    // that class, else the process ends.
    template <class Kind = Record>
    ColumnSet<Record, Kind> columns(const QStringList& names, Repeated repeated = Repeated::Fails) const {
        ColumnSet<Record, Kind> set;
        for (const QString& column : names) {
            const int place = placeOf(column);
            if (place < 0 || !isIn(place, Kind{}))
                qFatal("%s has no %s for this record", qPrintable(name()), qPrintable(column));
            set.m_entries.push_back({m_fields[place], place});
        }
        const QLatin1String verb(repeated == Repeated::IsIgnored ? "INSERT OR IGNORE" : "INSERT");
        set.m_insertText = QStringLiteral("%1 INTO %2 (%3) VALUES (%4)")
                               .arg(verb, name(), names.join(QLatin1Char(',')), placeholders(names.size()));
        return set;
    }

    // Writes the selected fields of the record into its row, which is found by the record's value of keyColumn. Returns
    // false in the same cases as change(), and if the record's class lacks a field.
    bool store(DbBase& db, const Record& record, const QVector<int>& selectors, const QString& keyColumn) const {
        QVector<int> places;
        for (const int selector : selectors) {
            places << placeOfSelector(selector);
            if (places.last() < 0 || !isIn(places.last(), record)) return false;
        }
        SqlQuery values(db.db());
        for (const int place : places) m_fields[place].bind(record, values);
        m_fields[placeOf(keyColumn)].bind(record, values);
        return update(db, places, values, keyColumn);
    }

    // Sets the selected field of the record. Returns Unknown if no column has this selector, or if the record's class
    // lacks the field.
    Assigned assign(Record& record, int selector, const QVariant& value) const {
        const int place = placeOfSelector(selector);
        if (place < 0 || !isIn(place, record)) return Assigned::Unknown;
        return m_fields[place].assign(record, value) ? Assigned::Changed : Assigned::Same;
    }

private:
    static QVector<ColumnSchema> schemaOf(const QVector<Column<Record>>& columns) {
        QVector<ColumnSchema> schema;
        for (const Column<Record>& column : columns)
            schema.push_back({column.name, column.definition, column.selector, column.logging});
        return schema;
    }
    bool isIn(int place, const Record& record) const { return m_fields[place].bind && m_fields[place].isIn(record); }

    std::vector<Field<Record>> m_fields;  // one for each column, in their order
    ColumnSet<Record, Record> m_everything, m_allButId;
};
