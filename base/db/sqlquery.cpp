#include "base/db/sqlquery.h"

#include <cstring>
#include <limits>

#include <sqlcipher/sqlite3.h>

#include "base/text/convert.h"

quint32 toDbSeconds(const QDateTime& time) {
    constexpr quint32 unset = std::numeric_limits<quint32>::max();
    const qint64 seconds = time.isValid() ? time.toSecsSinceEpoch() : unset;
    return seconds >= 0 && seconds < unset ? static_cast<quint32>(seconds) : unset;
}

QDateTime fromDbSeconds(qint64 seconds) { return localTime(qint64(static_cast<quint32>(seconds)) * 1000); }

QString placeholders(int count) { return QString("?,").repeated(count).chopped(count > 0 ? 1 : 0); }

SqlQuery::Value& SqlQuery::nextValue() {
    if (m_valuesWereUsed) {
        finish();  // the last run's remaining rows can't be read without its values
        m_values.clear();
    }
    m_valuesWereUsed = false;
    return m_values.emplace_back();
}

void SqlQuery::addBindValue(const QVariant& value) {
    switch (static_cast<QMetaType::Type>(value.userType())) {
        case QMetaType::QString: return addBindValue(value.toString());
        case QMetaType::QDateTime: return addBindValue(value.toDateTime());
        case QMetaType::Double:
        case QMetaType::Float: return addBindValue(value.toDouble());
        case QMetaType::ULongLong: return addBindValue(value.toULongLong());
        case QMetaType::QByteArray: nextValue() = value.toByteArray(); return;
        case QMetaType::Bool:
        case QMetaType::Int:
        case QMetaType::UInt:
        case QMetaType::LongLong:
        case QMetaType::Long:
        case QMetaType::ULong:
        case QMetaType::Short:
        case QMetaType::UShort:
        case QMetaType::Char:
        case QMetaType::UChar: return addBindValue(value.toLongLong());
        default: break;
    }
    if (value.canConvert<QString>())
        addBindValue(value.toString());
    else
        nextValue() = std::monostate();
}

bool SqlQuery::prepare(const QString& newText) {
    dropStatement();
    m_values.clear();
    m_text = newText;
    std::lock_guard lock(*m_connection);
    if (m_connection->isOpen()) m_statement = m_connection->take(m_text);
    return m_statement != nullptr;
}

void SqlQuery::dropStatement() {
    finish();
    if (!m_statement) return;
    std::lock_guard lock(*m_connection);
    m_connection->putBack(m_text, std::move(m_statement));
}

void SqlQuery::finish() {
    if (m_rows == Rows::None) return;
    m_rows = Rows::None;
    sqlite3_reset(m_statement->prepared);
    m_connection->unlock();
}

bool SqlQuery::bindValues() {
    sqlite3_stmt* target = m_statement->prepared;
    if (static_cast<int>(m_values.size()) != sqlite3_bind_parameter_count(target)) return false;
    int place = 0, code = SQLITE_OK;
    for (const Value& value : m_values) {
        ++place;
        // SQLITE_STATIC: the values stay in memory until the statement is reset, so SQLite needs no copy.
        if (const auto* number = std::get_if<qint64>(&value)) {
            code |= sqlite3_bind_int64(target, place, *number);
        } else if (const auto* string = std::get_if<QString>(&value)) {
            if (string->startsWith(QChar::ByteOrderMark)) {  // SQLite would drop this mark from a UTF-16 text
                const QByteArray utf8 = string->toUtf8();
                code |= sqlite3_bind_text(target, place, utf8.constData(), utf8.size(), SQLITE_TRANSIENT);
            } else {
                code |= sqlite3_bind_text16(target, place, string->utf16(), string->size() * 2, SQLITE_STATIC);
            }
        } else if (const auto* real = std::get_if<double>(&value)) {
            code |= sqlite3_bind_double(target, place, *real);
        } else if (const auto* bytes = std::get_if<QByteArray>(&value)) {
            code |= sqlite3_bind_blob(target, place, bytes->constData(), bytes->size(), SQLITE_STATIC);
        } else {
            code |= sqlite3_bind_null(target, place);
        }
    }
    return code == SQLITE_OK;  // otherwise a value would be stored as NULL
}

bool SqlQuery::blockExec(const QString& newText) {
    if (!newText.isEmpty()) prepare(newText);
    finish();
    m_lastId = 0;
    m_changedRows = 0;
    m_failed = true;  // stays true unless the statement runs
    if (!m_statement) return false;

    std::lock_guard lock(*m_connection);
    if (m_connection->isLost()) return false;  // already logged when the transaction was lost
    m_valuesWereUsed = true;
    if (!bindValues()) return fails(SQLITE_RANGE);

    int code = sqlite3_step(m_statement->prepared);
    if (code != SQLITE_ROW && code != SQLITE_DONE) {
        sqlite3_reset(m_statement->prepared);
        if (m_connection->hasMadeRoom(code)) code = sqlite3_step(m_statement->prepared);
    }
    if (code == SQLITE_ROW) {
        m_rows = Rows::FirstWaits;
        m_connection->lock();  // until finish()
        m_failed = false;
        return true;
    }
    m_failed = code != SQLITE_DONE && !fails(code);
    if (!m_failed) {
        m_lastId = sqlite3_last_insert_rowid(m_connection->m_handle);
        m_changedRows = sqlite3_stmt_readonly(m_statement->prepared) ? 0 : sqlite3_changes(m_connection->m_handle);
    }
    sqlite3_reset(m_statement->prepared);
    return !m_failed;
}

bool SqlQuery::fails(int code) {
    // Logs only the verb and the table, as in "SELECT FROM Files". That is enough to find the statement, and it shows
    // no private values.
    const int from = m_text.startsWith("SELECT ") ? m_text.indexOf(" FROM ") : -1;
    const int words = m_text.section(' ', 1, 1) == "OR" ? 5 : 3;  // "INSERT OR IGNORE INTO table"
    const QString what = from < 0 ? m_text.section(' ', 0, words - 1, QString::SectionSkipEmpty)
                                  : "SELECT" + m_text.mid(from).section(' ', 0, 2);
    return m_connection->fails(what.toUtf8().constData(), code);
}

bool SqlQuery::next() {
    if (m_rows == Rows::None) return false;
    if (m_rows == Rows::FirstWaits) {
        m_rows = Rows::Current;
        return true;
    }
    const int code = sqlite3_step(m_statement->prepared);
    if (code == SQLITE_ROW) return true;
    m_failed = code != SQLITE_DONE && !fails(code);
    finish();
    return false;
}

qint64 SqlQuery::longLongValue(int column) const {
    return hasColumn(column) ? sqlite3_column_int64(m_statement->prepared, column) : 0;
}

QString SqlQuery::stringValue(int column) const {
    if (!hasColumn(column)) return {};
    const auto* utf8 = reinterpret_cast<const char*>(sqlite3_column_text(m_statement->prepared, column));
    const std::size_t size = utf8 ? sqlite3_column_bytes(m_statement->prepared, column) : 0;
    if (size == 0) return {};
    if (m_latestTexts.size() <= std::size_t(column)) m_latestTexts.resize(columnCount());
    Text& latest = m_latestTexts[column];
    if (latest.utf8.size() != size || std::memcmp(latest.utf8.data(), utf8, size) != 0) {
        latest.utf8.assign(utf8, size);
        latest.text = QString::fromUtf8(utf8, static_cast<int>(size));
        // fromUtf8() drops a byte order mark at the beginning.
        if (latest.utf8.compare(0, 3, "\xEF\xBB\xBF") == 0) latest.text.prepend(QChar::ByteOrderMark);
    }
    return latest.text;
}

QVariant SqlQuery::value(int column) const {
    if (!hasColumn(column)) return {};
    switch (sqlite3_column_type(m_statement->prepared, column)) {
        case SQLITE_INTEGER: return longLongValue(column);
        case SQLITE_FLOAT: return sqlite3_column_double(m_statement->prepared, column);
        case SQLITE_TEXT:
            return sqlite3_column_bytes(m_statement->prepared, column) ? stringValue(column) : QString("");
        case SQLITE_BLOB: {
            const auto* bytes = static_cast<const char*>(sqlite3_column_blob(m_statement->prepared, column));
            return QByteArray(bytes, sqlite3_column_bytes(m_statement->prepared, column));
        }
        default: return {};
    }
}

bool SqlQuery::hasValueOf(int column, const SqlQuery& other, int place) const {
    if (!hasColumn(column)) return false;
    const Value& wanted = other.m_values.at(std::size_t(place));
    sqlite3_stmt* const row = m_statement->prepared;
    const int type = sqlite3_column_type(row, column);
    if (const auto* number = std::get_if<qint64>(&wanted))
        return type == SQLITE_INTEGER && sqlite3_column_int64(row, column) == *number;
    if (const auto* string = std::get_if<QString>(&wanted)) {
        if (type != SQLITE_TEXT) return false;
        const auto* utf8 = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
        return QByteArray::fromRawData(utf8, sqlite3_column_bytes(row, column)) == string->toUtf8();
    }
    return type == SQLITE_NULL && std::holds_alternative<std::monostate>(wanted);
}

int SqlQuery::columnCount() const { return m_statement ? sqlite3_column_count(m_statement->prepared) : 0; }

QVariant SqlQuery::value(const QString& column) const {
    if (m_rows != Rows::Current) return {};
    for (int i = 0; i < columnCount(); ++i)
        if (column.compare(QLatin1String(sqlite3_column_name(m_statement->prepared, i)), Qt::CaseInsensitive) == 0)
            return value(i);
    return {};
}
