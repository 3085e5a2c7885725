#pragma once
// A statement and its rows.
//
//     SqlQuery rows(db.db());
//     rows.run("SELECT name, size FROM Files WHERE parent=?", parent);
//     while (rows.next()) use(rows.stringValue(0), rows.longLongValue(1));
//     if (rows.hasFailed()) forgetThem();  // some may be missing
//
// Values are bound to the "?" in their order, never pasted into the text. A query that has rows left holds
// the database's lock: read them to the end, or let the query go out of scope, before waiting for anything
// else. A query belongs to the thread that made it.
#include <QDateTime>
#include <QVariant>
#include <memory>
#include <variant>
#include <vector>

#include "base/db/dbconnection.h"
#include "base/text/wellformed.h"

// Times are kept as unsigned 32-bit seconds since 1970, an unset one and one that doesn't fit as the highest
// number. They come back as local times.
quint32 toDbSeconds(const QDateTime& time);
QDateTime fromDbSeconds(qint64 seconds);

// "?,?,?" for a list of so many values.
QString placeholders(int count);

// A database handed from hand to hand; it keeps the file open.
class SqlDatabase {
public:
    explicit SqlDatabase(std::shared_ptr<DbConnection> connection) : connection(std::move(connection)) {}

private:
    friend class SqlQuery;
    std::shared_ptr<DbConnection> connection;
};

class SqlQuery {
public:
    explicit SqlQuery(const SqlDatabase& database) : connection(database.connection) {}
    ~SqlQuery() { dropStatement(); }
    SqlQuery(const SqlQuery&) = delete;
    SqlQuery& operator=(const SqlQuery&) = delete;

    // Forgets the values and rows of before. A text that can't be prepared also makes the run fail.
    bool prepare(const QString& text);

    void addBindValue(int value) { nextValue() = qint64(value); }
    void addBindValue(uint value) { nextValue() = qint64(value); }
    void addBindValue(qint64 value) { nextValue() = value; }
    void addBindValue(quint64 value) { nextValue() = qint64(value); }
    void addBindValue(double value) { nextValue() = value; }
    void addBindValue(const QString& value) { nextValue() = wellFormed(value); }  // a null text becomes an empty one
    void addBindValue(const char* value) { nextValue() = QString::fromUtf8(value); }
    void addBindValue(const QDateTime& value) { addBindValue(toDbSeconds(value)); }
    void addBindValue(const QVariant& value);  // an invalid one is NULL
    // What another query has bound, counted from 0.
    void addValueOf(const SqlQuery& other, int place) { nextValue() = other.values.at(std::size_t(place)); }

    // Runs the text, or the prepared statement when it is empty. True when it ran, also when no row matched.
    // The values stay for a second run until the next addBindValue.
    bool blockExec(const QString& text = QString());
    // prepare, addBindValue of each value, blockExec.
    template <class... Values>
    bool run(const QString& text, const Values&... values) {
        prepare(text);
        (addBindValue(values), ...);
        return blockExec();
    }

    // False at the end of the rows, and when the run or the reading of a row failed.
    bool next();
    // Tells the two apart: true when there may be more rows than came.
    bool hasFailed() const { return failed; }
    void finish();  // leaves the remaining rows

    // Of the current row. A NULL reads as 0 or an empty text. Columns are counted from 0 or named as in the
    // SELECT, whatever the letter case.
    int columnCount() const;
    int intValue(int column) const { return static_cast<int>(longLongValue(column)); }
    qint64 longLongValue(int column) const;
    QString stringValue(int column) const;
    QDateTime timeValue(int column) const { return fromDbSeconds(longLongValue(column)); }
    QVariant value(int column) const;
    QVariant value(const QString& column) const;
    bool hasValueOf(int column, const SqlQuery& other, int place) const;  // as it is bound there

    // Of the last run: the id of the inserted row, and how many rows it inserted, changed or deleted. An
    // insert that was ignored changed none, and its id is that of some earlier insert.
    QVariant lastInsertId() const { return lastId; }
    int numRowsAffected() const { return changedRows; }

private:
    using Value = std::variant<std::monostate, qint64, double, QString, QByteArray>;
    enum class Rows { None, FirstWaits, Current };
    // Rows that follow each other share many texts: one QString then serves them all.
    struct Text {
        std::string utf8;
        QString text;
    };

    Value& nextValue();
    bool bindValues();
    bool fails(int code);
    void dropStatement();
    bool hasColumn(int column) const { return rows == Rows::Current && column >= 0; }

    std::shared_ptr<DbConnection> connection;
    QString text;
    std::unique_ptr<DbConnection::Statement> statement;
    std::vector<Value> values;
    bool valuesWereUsed = false;
    Rows rows = Rows::None;  // anything but None: this query holds the lock
    bool failed = false;
    qint64 lastId = 0;
    int changedRows = 0;
    mutable std::vector<Text> latestTexts;  // a column each
};
