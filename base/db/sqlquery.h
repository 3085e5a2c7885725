#pragma once
// Runs an SQL statement and reads its rows.
//
//     SqlQuery rows(db.db());
//     rows.run("SELECT name, size FROM Files WHERE parent=?", parent);
//     while (rows.next()) use(rows.stringValue(0), rows.longLongValue(1));
//     if (rows.hasFailed()) forgetThem();  // some may be missing
//
// Each "?" stands for the next value. Values are never pasted into the text. While a query has rows left, it holds the
// database's lock. So before you wait for anything else, read the rows to the end or let the query go out of scope.
// Only the thread that made a query may use it.
#include <QDateTime>
#include <QVariant>
#include <memory>
#include <variant>
#include <vector>

#include "base/db/dbconnection.h"
#include "base/text/wellformed.h"

// Times are stored as seconds since 1970, in 32 bits without a sign. The highest number stands for a time that isn't
// set or doesn't fit. fromDbSeconds() returns local times, and for the highest number a valid time in 2106.
quint32 toDbSeconds(const QDateTime& time);
QDateTime fromDbSeconds(qint64 seconds);

// Returns as many "?" as there are values in a list: "?,?,?" for 3.
QString placeholders(int count);

// Refers to a store's database, for creating queries. The file stays open as long as this object exists.
class SqlDatabase {
public:
    explicit SqlDatabase(std::shared_ptr<DbConnection> connection) : m_connection(std::move(connection)) {}

private:
    friend class SqlQuery;
    std::shared_ptr<DbConnection> m_connection;
};

class SqlQuery {
public:
    explicit SqlQuery(const SqlDatabase& database) : m_connection(database.m_connection) {}
    ~SqlQuery() { dropStatement(); }
    SqlQuery(const SqlQuery&) = delete;
    SqlQuery& operator=(const SqlQuery&) = delete;

    // Prepares a statement, and drops earlier values and rows. If this fails, running the query fails, too.
    bool prepare(const QString& text);

    void addBindValue(int value) { nextValue() = qint64(value); }
    void addBindValue(uint value) { nextValue() = qint64(value); }
    void addBindValue(qint64 value) { nextValue() = value; }
    void addBindValue(quint64 value) { nextValue() = qint64(value); }
    void addBindValue(double value) { nextValue() = value; }
    void addBindValue(const QString& value) { nextValue() = wellFormed(value); }  // a null string becomes an empty text
    void addBindValue(const char* value) { nextValue() = QString::fromUtf8(value); }
    void addBindValue(const QDateTime& value) { addBindValue(toDbSeconds(value)); }
    // An invalid QVariant becomes NULL.
    void addBindValue(const QVariant& value);
    // Binds the value that `other` has bound at this place, counted from 0.
    void addValueOf(const SqlQuery& other, int place) { nextValue() = other.m_values.at(std::size_t(place)); }

    // Runs `text`, or the prepared statement if `text` is empty. Returns true if it ran, even if no row matched. The
    // values stay for another run. The first addBindValue() after a run drops them.
    bool blockExec(const QString& text = QString());
    template <class... Values>
    bool run(const QString& text, const Values&... values) {
        prepare(text);
        (addBindValue(values), ...);
        return blockExec();
    }

    // Goes to the next row. Returns false after the last row, and also if running the query or reading a row has
    // failed.
    bool next();
    // True if running the query or reading a row has failed. Then rows may be missing.
    bool hasFailed() const { return m_failed; }
    void finish();  // skips the remaining rows and releases the lock

    // Values of the current row. NULL is returned as 0 or an empty text, and by value() as an invalid QVariant. Columns
    // are counted from 0. Their names are those in the SELECT, in upper or lower case.
    int columnCount() const;
    int intValue(int column) const { return static_cast<int>(longLongValue(column)); }
    qint64 longLongValue(int column) const;
    QString stringValue(int column) const;
    QDateTime timeValue(int column) const { return fromDbSeconds(longLongValue(column)); }
    QVariant value(int column) const;
    QVariant value(const QString& column) const;
    // True if the current row has in `column` what `other` has bound at `place`. Never true for doubles and
    // QByteArrays.
    bool hasValueOf(int column, const SqlQuery& other, int place) const;

    // About the last run: the id of the inserted row, and how many rows were inserted, changed or deleted. If an insert
    // was ignored (INSERT OR IGNORE), no row was changed, and the id is that of an earlier insert.
    QVariant lastInsertId() const { return m_lastId; }
    int numRowsAffected() const { return m_changedRows; }

private:
    using Value = std::variant<std::monostate, qint64, double, QString, QByteArray>;
    enum class Rows { None, FirstWaits, Current };
    // The latest text of a column. The next rows often have the same text: then all of them share one QString.
    struct Text {
        std::string utf8;
        QString text;
    };

    Value& nextValue();
    bool bindValues();
    bool fails(int code);
    void dropStatement();
    bool hasColumn(int column) const { return m_rows == Rows::Current && column >= 0; }

    std::shared_ptr<DbConnection> m_connection;
    QString m_text;
    std::unique_ptr<DbConnection::Statement> m_statement;
    std::vector<Value> m_values;
    bool m_valuesWereUsed = false;
    Rows m_rows = Rows::None;  // unless this is None, the query holds the database's lock
    bool m_failed = false;
    qint64 m_lastId = 0;
    int m_changedRows = 0;
    mutable std::vector<Text> m_latestTexts;  // one for each column
};
