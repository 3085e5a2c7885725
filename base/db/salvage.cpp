#include "base/db/salvage.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QVector>

#define SQLITE_HAS_CODEC  // without it, the header doesn't declare sqlite3_key()
#include <sqlcipher/sqlite3.h>

#include "base/log.h"
#include "platform/movefile.h"

namespace {

// Time limit for finding readable rows between damaged pages. The host has to wait meanwhile.
constexpr int LongestSearchMs = 20'000;

class Statement {
public:
    Statement(sqlite3* handle, const QString& text) {
        m_problem = sqlite3_prepare_v2(handle, text.toUtf8().constData(), -1, &m_prepared, nullptr);
    }
    ~Statement() { sqlite3_finalize(m_prepared); }
    Q_DISABLE_COPY(Statement)

    operator sqlite3_stmt*() const { return m_prepared; }
    int step() { return m_prepared ? sqlite3_step(m_prepared) : m_problem; }
    QString text(int column) const {
        return QString::fromUtf8(reinterpret_cast<const char*>(sqlite3_column_text(m_prepared, column)));
    }

private:
    sqlite3_stmt* m_prepared = nullptr;
    int m_problem = SQLITE_OK;
};

class File {
public:
    File(const QString& path, const QString& password) : m_path(path), m_password(password.toUtf8()) { open(); }
    ~File() { close(); }
    Q_DISABLE_COPY(File)

    operator sqlite3*() const { return m_handle; }
    // Also reopens the file: after a damaged page, SQLite may read nothing more through the same connection.
    void open() {
        close();
        const bool isOpen = sqlite3_open(QFile::encodeName(m_path).constData(), &m_handle) == SQLITE_OK &&
                            sqlite3_key(m_handle, m_password.constData(), m_password.size()) == SQLITE_OK;
        // Without its password, an intact file would seem to be damaged, and new rows wouldn't be encrypted.
        if (!isOpen) close();
        m_couldOpen = m_couldOpen && isOpen;
        run("PRAGMA locking_mode=EXCLUSIVE");
    }
    // False if open() has ever failed. Then intact rows may have been left out.
    bool couldOpen() const { return m_couldOpen; }
    // Reopens the file only if the connection can't read any more. Reopening is slow, as SQLite has to derive the
    // encryption secret from the password again.
    void recover() {
        if (!run("PRAGMA shrink_memory; SELECT count(*) FROM sqlite_master")) open();
    }
    bool run(const QString& statements) {
        return sqlite3_exec(m_handle, statements.toUtf8().constData(), nullptr, nullptr, nullptr) == SQLITE_OK;
    }

private:
    void close() {
        sqlite3_close(m_handle);
        m_handle = nullptr;
    }

    const QString m_path;
    const QByteArray m_password;
    sqlite3* m_handle = nullptr;
    bool m_couldOpen = true;
};

struct Piece {
    QString type, name, sql;
};

// Reads the definitions of all tables, then those of the indexes. If the list of definitions is damaged itself, returns
// true without any `pieces`, and the new file becomes empty. Returns false if the list can't be read for another
// reason, for example because another process uses the file.
bool readPieces(File& file, QVector<Piece>& pieces) {
    Statement rows(file,
                   "SELECT type, name, sql FROM sqlite_master WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%' "
                   "ORDER BY type<>'table'");
    int code = SQLITE_ROW;
    while ((code = rows.step()) == SQLITE_ROW) pieces.append({rows.text(0), rows.text(1), rows.text(2)});
    if (code == SQLITE_DONE) return true;
    pieces.clear();
    return (code & 0xFF) == SQLITE_CORRUPT || code == SQLITE_NOTADB;
}

QString quoted(QString name) { return '"' + name.replace('"', "\"\"") + '"'; }

enum class Copied { All, ToDamage, NoRoom };

QString rowsFrom(const QString& table, sqlite3_int64 place) {
    const QString beyond = place ? " WHERE rowid>=" + QString::number(place) : QString();
    return "SELECT rowid, * FROM " + quoted(table) + beyond + " ORDER BY rowid ";
}

// Copies the rows whose rowid is at least `place`. Afterwards `place` is 1 more than the last rowid that was read.
Copied copyRows(File& from, File& to, const QString& table, const char* order, sqlite3_int64& place) {
    Statement rows(from, rowsFrom(table, place) + order);
    const int columns = sqlite3_column_count(rows) - 1;
    if (columns < 1) return Copied::ToDamage;
    Statement insert(
        to, "INSERT OR IGNORE INTO " + quoted(table) + " VALUES (?" + QString(",?").repeated(columns - 1) + ')');
    int code = SQLITE_ROW;
    while ((code = rows.step()) == SQLITE_ROW) {
        place = sqlite3_column_int64(rows, 0) + 1;
        int problem = SQLITE_OK;
        for (int i = 1; i <= columns; ++i) problem |= sqlite3_bind_value(insert, i, sqlite3_column_value(rows, i));
        if (problem != SQLITE_OK || insert.step() != SQLITE_DONE) return Copied::NoRoom;
        sqlite3_reset(insert);
    }
    return code == SQLITE_DONE ? Copied::All : Copied::ToDamage;
}

bool canBeRead(File& from, const QString& table, sqlite3_int64 place) {
    const auto isGood = [&] {
        const int code = Statement(from, rowsFrom(table, place) + "LIMIT 1").step();
        return code == SQLITE_ROW || code == SQLITE_DONE;
    };
    if (isGood()) return true;
    from.recover();
    return false;
}

// Moves `place` behind the damage: to the next row that can be read, or behind the last row. Returns false if neither
// is found. The search doubles its steps, so it may skip some good rows between damaged ones.
bool skipDamage(File& from, const QString& table, sqlite3_int64& place) {
    constexpr sqlite3_int64 Farthest = sqlite3_int64(1) << 40;
    if (canBeRead(from, table, place)) return true;  // a second try may succeed
    sqlite3_int64 damaged = place, step = 1;
    for (; !canBeRead(from, table, place + step); step *= 2) {
        if (step == Farthest) return false;
        damaged = place + step;
    }
    place += step;
    while (place - damaged > 1) {
        const sqlite3_int64 middle = damaged + (place - damaged) / 2;
        (canBeRead(from, table, middle) ? place : damaged) = middle;
    }
    return true;
}

// Copies a table from its first row on, and continues behind each damaged part. If no readable row is found behind the
// damage, or not in time, copies backwards from the last row instead, as far as possible. Returns false if the new file
// has no room.
bool copyTable(File& from, File& to, const QString& table, const QDeadlineTimer& patience) {
    sqlite3_int64 place = 0;
    Copied copied = copyRows(from, to, table, "ASC", place);
    while (copied == Copied::ToDamage && !patience.hasExpired()) {
        from.recover();
        if (!skipDamage(from, table, place)) break;
        copied = copyRows(from, to, table, "ASC", place);
    }
    if (copied == Copied::ToDamage) {
        from.open();
        copied = copyRows(from, to, table, "DESC", place);
        from.open();
    }
    return copied != Copied::NoRoom;
}

// Copies the counters of AUTOINCREMENT columns, so that new rows don't get the ids of deleted ones.
void copySequence(File& from, File& to) {
    Statement rows(from, "SELECT name, seq FROM sqlite_sequence");
    while (rows.step() == SQLITE_ROW) {
        const QString name = QString(rows.text(0)).replace('\'', "''");
        to.run("DELETE FROM sqlite_sequence WHERE name='" + name + "'; INSERT INTO sqlite_sequence VALUES ('" + name +
               "'," + rows.text(1) + ')');
    }
}

bool copyAll(File& from, File& to) {
    const QDeadlineTimer patience(LongestSearchMs);
    QVector<Piece> pieces;
    if (!readPieces(from, pieces) || !to.run("BEGIN IMMEDIATE")) return false;
    for (const Piece& piece : pieces) {
        // A unique index can't be created if the damage has left the same value in several rows. The new file does
        // without this index.
        const bool isMade = to.run(piece.sql);
        if (piece.type == "table" && (!isMade || !copyTable(from, to, piece.name, patience))) return false;
    }
    copySequence(from, to);
    return from.couldOpen() && to.run("COMMIT");
}

}  // namespace

bool hasDamagedPage(sqlite3* handle) {
    Statement findings(handle, "PRAGMA quick_check");
    int code = SQLITE_ROW;
    while ((code = findings.step()) == SQLITE_ROW)
        if (findings.text(0).startsWith("***")) return true;  // a damaged page; other findings are about values
    return (code & 0xFF) == SQLITE_CORRUPT;
}

static QString freshOf(const QString& path) { return path + ".new"; }

void finishReplacement(const QString& path) {
    const QString fresh = freshOf(path);
    const bool isWhole = QFile::exists(fresh) && !QFile::exists(fresh + "-journal");
    if (isWhole && !QFile::exists(path)) moveFile(fresh, path, false);
}

bool replaceDamaged(const QString& path, const QString& password) {
    const QString fresh = freshOf(path);
    QFile::remove(fresh);  // left by a process that was killed
    bool isCopied = false;
    {
        File from(path, password), to(fresh, password);
        isCopied = copyAll(from, to);
    }
    // SQLite would apply the old file's log to the new file.
    for (const char* part : {"-wal", "-shm"})
        isCopied = isCopied && (!QFile::exists(path + part) || QFile::remove(path + part));
    const QString kept = isCopied ? setAside(path) : QString();
    const bool isReplaced = !kept.isEmpty() && moveFile(fresh, path, false);
    if (!isReplaced) QFile::remove(fresh);
    CLOUD_LOG(level::error) << " a database is damaged, path = " << path
                            << (isReplaced ? ", what can be read is in a new one, kept as " : ", it can't be replaced")
                            << kept;
    return isReplaced;
}
