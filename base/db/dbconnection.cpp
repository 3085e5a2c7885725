#include "base/db/dbconnection.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <thread>
#include <utility>
#include <vector>

#define SQLITE_HAS_CODEC  // without it, the header doesn't declare sqlite3_key_v2()
#include <sqlcipher/sqlite3.h>

#include "base/async/processend.h"
#include "base/db/salvage.h"
#include "base/log.h"
#include "platform/filebytes.h"
#include "platform/filetruth.h"
#include "platform/privacy.h"
#include "platform/volumes.h"

namespace {
constexpr int keptStatements = 128;
constexpr int cacheKiB = 16 * 1024;
constexpr int pageBytes = 1024;
// When SQLite's write-ahead log has this many pages, its changes are moved into the database file. If the log's "-wal"
// file is longer than keptLogBytes, SQLite shortens it afterwards.
constexpr int checkpointPages = 2 * 1024;
constexpr int keptLogBytes = checkpointPages * pageBytes;
// Disk space that is reserved in advance, so that existing rows can be changed even on a full disk: for the log, and at
// the end of the database file, which grows by growthBytes at a time.
constexpr int reservedLogBytes = 512 * 1024;
constexpr int growthBytes = 256 * 1024;
constexpr qint64 scarceRoom = 16 << 20;
// When disk space is scarce, begin() moves a log with more pages than this into the database file. Then the next
// transaction can use nearly all of reservedLogBytes.
constexpr int usedLogPages = reservedLogBytes / pageBytes / 8;
constexpr int roomIsKnownMs = 100;
// Up to this size, a file is checked for damage whenever it is opened. That takes some milliseconds.
constexpr qint64 alwaysCheckedBytes = 2 << 20;
// If a file with this suffix lies beside the database, a page couldn't be read. Then all pages are checked when the
// database is next opened.
const char* const doubtSuffix = ".doubt";

// readFirstPage fails if the password doesn't fit, so it must run before anything is written. In a new file,
// makeFirstPage writes the first page, with the salt, at once. Otherwise another process could choose another salt.
const char* const readFirstPage = "SELECT count(*) FROM sqlite_master";
const char* const makeFirstPage = "BEGIN IMMEDIATE; COMMIT";
const char* const readAlone = "PRAGMA locking_mode=EXCLUSIVE; SELECT count(*) FROM sqlite_master";
const char* const readAloneAtOnce =
    "PRAGMA busy_timeout=0; PRAGMA locking_mode=EXCLUSIVE; SELECT count(*) FROM sqlite_master";
const char* const leaveLog = "PRAGMA journal_mode=TRUNCATE";
const char* const readWithOthers = "PRAGMA locking_mode=NORMAL; SELECT count(*) FROM sqlite_master";

std::atomic<int> patienceMs{10'000};

// Makes SQLite look every 2 ms whether another process has unlocked the file. A process that writes one transaction
// after another unlocks the file only for short moments. SQLite's own handler waits longer each time, and may miss all
// these moments.
void waitForOthers(sqlite3* handle) {
    const auto wait = [](void*, int tries) {
        static thread_local QElapsedTimer waited;
        if (tries == 0) waited.start();
        if (waited.hasExpired(patienceMs)) return 0;
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return 1;
    };
    sqlite3_busy_handler(handle, wait, nullptr);
}

struct Registry {
    std::mutex mutex;
    QHash<QString, std::weak_ptr<DbConnection>> connections;
};
void emptyLogs();
Registry& registry() {
    static auto* const only = [] {
        ProcessEnd::atEnd(ProcessEnd::TidyUp, emptyLogs);
        return new Registry;  // never deleted: stores may live longer than static objects
    }();
    return *only;
}

// Runs at the end of the process. The databases are still open then, and nobody closes them, so SQLite wouldn't empty
// their logs by itself. If another thread is using a database, its log stays.
void emptyLogs() {
    std::vector<std::shared_ptr<DbConnection>> open;
    {
        std::lock_guard lock(registry().mutex);
        for (const auto& known : registry().connections)
            if (auto connection = known.lock()) open.push_back(std::move(connection));
    }
    for (const auto& connection : open) {
        const std::unique_lock lock(*connection, std::try_to_lock);
        if (lock) connection->emptyLog();
    }
}

void reserve(const QString& path, int bytes) {
    QFile file(path);
    if (file.open(QIODevice::ReadWrite | QIODevice::ExistingOnly)) reserveFileSpace(file.handle(), 0, bytes);
}

// Reserves room at the end of the database file, so that the log can be moved there even if the disk is full. Otherwise
// the log could only grow.
void letFileGrow(sqlite3* handle) {
    sqlite3_int64 size = 0;
    const auto read = [](void* size, int, char** values, char**) {
        *static_cast<sqlite3_int64*>(size) = QByteArray(values[0]).toLongLong() * pageBytes + growthBytes / 2;
        return 0;
    };
    sqlite3_exec(handle, "PRAGMA page_count", read, &size, nullptr);
    sqlite3_file_control(handle, "main", SQLITE_FCNTL_SIZE_HINT, &size);
}

// Returns whether the file begins with zeros: a power cut leaves such a file if its bytes weren't on the disk yet. A
// file that begins with anything else may be intact even if it can't be read: the password may be wrong.
bool isErased(const QString& path) {
    constexpr int saltBytes = 16;
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && file.read(saltBytes) == QByteArray(saltBytes, 0);
}

// `code` is the result of opening the file. A large file is checked page by page only if a page was unreadable before.
bool isDamaged(const QString& path, sqlite3* handle, int code) {
    if ((code & 0xFF) == SQLITE_CORRUPT) return true;  // the password fits, but a later page is damaged
    if (code == SQLITE_NOTADB) return isErased(path);
    if (code != SQLITE_OK) return false;
    const bool isDoubtful = QFile::remove(path + doubtSuffix);
    return (isDoubtful || QFileInfo(path).size() <= alwaysCheckedBytes) && hasDamagedPage(handle);
}

// An empty database file beside a log with changes isn't new: it has lost its content. SQLite would delete the log. So
// this adds a page of zeros. Then SQLite keeps the log, and isDamaged() finds the damage. Returns false if the page
// can't be written.
bool keepLogOfEmptied(const QString& path) {
    constexpr int logHeadBytes = 32 + 24;  // the header of the log, and that of its first page
    // Look at the log first: a process that creates a database writes the file before the log.
    if (QFileInfo(path + "-wal").size() < logHeadBytes + pageBytes || QFileInfo(path).size() > 0) return true;
    // Append the page: another process may just have repaired the file, and at its end the page does no harm.
    QFile file(path);
    return file.open(QIODevice::Append | QIODevice::Unbuffered) && file.write(QByteArray(pageBytes, 0)) == pageBytes;
}

struct Disk {
    bool takesLog = true;  // files can be mapped for writing, so processes can share a log
    bool keepsOldBytes = false;
};
// If the file can't be opened for writing, returns the defaults. They do no harm: SQLite can't write to it either.
Disk diskOf(const QString& path) {
    QFile file(path);
    const bool isOpen = file.exists() ? file.open(QIODevice::ReadWrite) : openDirectly(file);
    return isOpen ? Disk{takesMappedWrites(file.handle()), keepsOldBytes(file.handle())} : Disk();
}

bool hasLogAfter(sqlite3* handle, const char* journalStatement) {
    bool hasLog = false;
    const auto read = [](void* found, int, char** values, char**) {
        *static_cast<bool*>(found) = qstricmp(values[0], "wal") == 0;
        return 0;
    };
    sqlite3_exec(handle, journalStatement, read, &hasLog, nullptr);
    return hasLog;
}

bool isOnDisk(const QString& path) {
    QFile file(path);
    return !file.exists() || (file.open(QIODevice::ReadOnly) && writeThrough(file));
}

bool hasFoundNoRoom(int code) {
    return code == SQLITE_FULL || code == SQLITE_IOERR_WRITE;  // IOERR_WRITE: maybe the user's disk quota is used up
}
}  // namespace

DbConnection::Statement::~Statement() { sqlite3_finalize(prepared); }

DbConnection::DbConnection(const QString& path) : m_path(path), m_idle(keptStatements) {}

DbConnection::~DbConnection() {
    m_idle.clear();
    sqlite3_close(m_handle);
}

std::shared_ptr<DbConnection> DbConnection::of(const QString& path) {
    const QString key = QDir::cleanPath(QFileInfo(path).absoluteFilePath());
    std::lock_guard lock(registry().mutex);
    std::weak_ptr<DbConnection>& known = registry().connections[key];
    std::shared_ptr<DbConnection> connection = known.lock();
    if (!connection) known = connection = std::shared_ptr<DbConnection>(new DbConnection(key));
    return connection;
}

void DbConnection::setPatience(std::chrono::milliseconds time) { patienceMs = static_cast<int>(time.count()); }

bool DbConnection::open(const QString& password) {
    std::lock_guard lock(*this);
    if (m_opened) return true;
    m_opened = openLocked(password);
    if (!m_opened) close();
    return m_opened;
}

void DbConnection::close() {
    sqlite3_close(m_handle);
    m_handle = nullptr;
}

bool DbConnection::openLocked(const QString& password) {
    if (password.isEmpty()) return fails("open without a password", SQLITE_AUTH);
    makePrivateFolder(QFileInfo(m_path).path());
    finishReplacement(m_path);
    const Disk disk = diskOf(m_path);
    if (!keepLogOfEmptied(m_path)) {
        m_openableLater = true;
        return fails("open", SQLITE_CANTOPEN);
    }
    const bool isNew = QFileInfo(m_path).size() == 0;
    int code = isNew || disk.takesLog ? openWithPassword(password, isNew ? makeFirstPage : readFirstPage)
                                      : openWithoutLog(password);
    // NOTADB for a new file: another process has created it at the same moment, with another salt. So open it again.
    if (code == SQLITE_NOTADB && isNew) code = openWithPassword(password, readFirstPage);
    // The processes that share a log also share a small file that is mapped into memory. If a full disk has no room for
    // that, this process takes the database for itself alone.
    if (code == SQLITE_IOERR_SHMSIZE) code = openWithPassword(password, readAlone);
    if (!isNew && isDamaged(m_path, m_handle, code)) {
        close();
        replaceDamaged(m_path, password);
        code = openWithPassword(password, readFirstPage);
    }
    // After SQLITE_CANTOPEN, a later try may succeed, too: a full disk may not even have had room for the database's
    // folder.
    m_openableLater = hasFoundNoRoom(code) || (code & 0xFF) == SQLITE_CANTOPEN;
    if (code != SQLITE_OK) return fails("open", code);

    const QByteArray settings = QByteArrayLiteral("PRAGMA cache_size=-") + QByteArray::number(cacheKiB) +
                                "; PRAGMA journal_size_limit=" + QByteArray::number(keptLogBytes);
    sqlite3_exec(m_handle, settings.constData(), nullptr, nullptr, nullptr);
    sqlite3_wal_hook(m_handle, &DbConnection::logHasGrown, this);
    const bool hasLog = hasLogAfter(m_handle, disk.takesLog ? "PRAGMA journal_mode=WAL" : "PRAGMA journal_mode");
    if (!hasLog) sqlite3_exec(m_handle, leaveLog, nullptr, nullptr, nullptr);
    // Without a log, SQLite writes a journal for each transaction, over the previous journal. FULL makes sure that a
    // power cut doesn't leave a mix of two journals. A disk that keeps old bytes until the new ones are complete
    // doesn't need FULL.
    const bool isSafe = hasLog || disk.keepsOldBytes;
    sqlite3_exec(m_handle, isSafe ? "PRAGMA synchronous=NORMAL" : "PRAGMA synchronous=FULL", nullptr, nullptr, nullptr);
    int growth = growthBytes;
    sqlite3_file_control(m_handle, "main", SQLITE_FCNTL_CHUNK_SIZE, &growth);
    // Reading creates the log of a new file.
    code = sqlite3_exec(m_handle, readFirstPage, nullptr, nullptr, nullptr);
    // CANTOPEN: SQLite found no free file descriptor for the log. It would crash later, when it has to empty the log.
    // So open() fails now, but may succeed later.
    m_openableLater = (code & 0xFF) == SQLITE_CANTOPEN;
    if (m_openableLater) return fails("open", code);
    reserve(m_path + "-wal", reservedLogBytes);
    // The file may come from an older version of this library, which reserved no room in it for a full disk.
    if (!isNew) letFileGrow(m_handle);
    return true;
}

// Opens a file on a disk where processes can't share a log. The file may still have a log, from an older version of
// this library or because it was copied from another disk. Then the log is moved into the file, unless another process
// uses the file or the disk has no room.
int DbConnection::openWithoutLog(const QString& password) {
    const int code = openWithPassword(password, readAloneAtOnce);
    if ((code & 0xFF) == SQLITE_BUSY) return openWithPassword(password, readFirstPage);
    if (code != SQLITE_OK) return code;
    if (sqlite3_exec(m_handle, leaveLog, nullptr, nullptr, nullptr) != SQLITE_OK)
        return openWithPassword(password, readAlone);
    waitForOthers(m_handle);
    return sqlite3_exec(m_handle, readWithOthers, nullptr, nullptr, nullptr);
}

int DbConnection::openWithPassword(const QString& password, const char* firstStep) {
    close();
    // Makes the files private, so that other users can't read them, or lock them and so block this process. A missing
    // file is created here: it must be private before SQLite creates the log with the same permissions.
    if (QFile file(m_path); !file.exists()) openDirectly(file);
    makePrivate(m_path);
    // SQLite creates these two files with the permissions of the database, which may have been write-protected then.
    for (const char* part : {"-wal", "-shm"})
        QFile::setPermissions(m_path + part, QFile::ReadOwner | QFile::WriteOwner);
    // NOMUTEX: SQLite needs no lock of its own, because m_mutex guards every use of the handle.
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    if (const int code = sqlite3_open_v2(QFile::encodeName(m_path).constData(), &m_handle, flags, nullptr)) return code;
    sqlite3_extended_result_codes(m_handle, 1);
    waitForOthers(m_handle);
    // A new file gets room for its first changes. This must come before the first statement: reserve() opens and closes
    // the file, which would release the locks that SQLite has on it.
    if (firstStep == makeFirstPage) reserve(m_path, growthBytes);
    const QByteArray key = password.toUtf8();
    if (const int code = sqlite3_key_v2(m_handle, "main", key.constData(), key.size())) return code;
    return sqlite3_exec(m_handle, firstStep, nullptr, nullptr, nullptr);
}

bool DbConnection::fails(const char* what, int code) {
    // CANTOPEN in a transaction: SQLite found no free file descriptor for its rollback journal, which it writes if
    // there is no write-ahead log. Then the transaction can only be undone, as on a full disk.
    const bool isOutOfFiles = (code & 0xFF) == SQLITE_CANTOPEN;
    if (m_levels > 0 && (code == SQLITE_FULL || isOutOfFiles)) m_doomed = true;
    if (hasFoundNoRoom(code)) m_foundNoRoom = true;
    const bool isUnreadable = (code & 0xFF) == SQLITE_CORRUPT || code == SQLITE_IOERR_READ;  // IOERR_READ: a bad sector
    if (m_opened && isUnreadable) QFile(m_path + doubtSuffix).open(QIODevice::WriteOnly);
    // SQLite's message contains no private values: they are bound, and never part of the statement's text.
    const bool isLatest = m_handle && sqlite3_extended_errcode(m_handle) == code;
    CLOUD_LOG(level::warning) << " " << QFileInfo(m_path).fileName() << ": " << what << " failed, code = " << code
                              << ", " << (isLatest ? sqlite3_errmsg(m_handle) : sqlite3_errstr(code));
    return false;
}

bool DbConnection::hasMadeRoom(int code) { return hasFoundNoRoom(code) && m_levels == 0 && makeRoom(); }

bool DbConnection::makeRoom() {
    // A large log is also shortened, because it may be what has filled the disk.
    const bool isLarge = QFileInfo(m_path + "-wal").size() > keptLogBytes;
    const bool hasRoom = isLarge ? emptyLog() : endLog(SQLITE_CHECKPOINT_RESTART);
    if (hasRoom) letFileGrow(m_handle);
    return hasRoom;
}

int DbConnection::logHasGrown(void* self, sqlite3* handle, const char* database, int pages) {
    static_cast<DbConnection*>(self)->m_logPages = pages;
    if (pages >= checkpointPages) sqlite3_wal_checkpoint(handle, database);
    return SQLITE_OK;
}

bool DbConnection::emptyLog() {
    std::lock_guard lock(*this);
    const bool isEmpty = endLog(SQLITE_CHECKPOINT_TRUNCATE);
    if (isEmpty) reserve(m_path + "-wal", reservedLogBytes);
    return isEmpty;
}

bool DbConnection::endLog(int checkpointMode) {
    std::lock_guard lock(*this);
    if (!m_opened || m_levels > 0) return false;
    sqlite3_busy_timeout(m_handle, 0);
    const int code = sqlite3_wal_checkpoint_v2(m_handle, nullptr, checkpointMode, nullptr, nullptr);
    waitForOthers(m_handle);
    if (code == SQLITE_OK) m_logPages = 0;
    return code == SQLITE_OK;
}

bool DbConnection::isRoomScarce() {
    if (m_lookedForRoom.isValid() && !m_lookedForRoom.hasExpired(roomIsKnownMs)) return m_roomIsScarce;
    m_lookedForRoom.start();
    VolumeSpace space;
    const bool isScarce = readVolumeSpace(m_path, space) && space.free < scarceRoom;
    // The highest number makes begin() move the log into the file now, while there is still room.
    if (isScarce && !m_roomIsScarce) m_logPages = std::numeric_limits<int>::max();
    return m_roomIsScarce = isScarce;
}

bool DbConnection::isLost() const { return m_doomed || (m_levels > 0 && sqlite3_get_autocommit(m_handle)); }

bool DbConnection::isTransactionLost() {
    std::lock_guard lock(*this);
    return isLost();
}

std::unique_ptr<DbConnection::Statement> DbConnection::take(const QString& text) {
    if (Statement* kept = m_idle.take(text)) return std::unique_ptr<Statement>(kept);
    const QByteArray utf8 = text.toUtf8();
    sqlite3_stmt* prepared = nullptr;
    const int code = sqlite3_prepare_v2(m_handle, utf8.constData(), utf8.size() + 1, &prepared, nullptr);
    if (code != SQLITE_OK) fails("a statement", code);
    return prepared ? std::make_unique<Statement>(prepared) : nullptr;
}

void DbConnection::putBack(const QString& text, std::unique_ptr<Statement> statement) {
    sqlite3_reset(statement->prepared);
    sqlite3_clear_bindings(statement->prepared);
    m_idle.insert(text, statement.release());
}

bool DbConnection::execute(const char* statement) {
    const QString text = QLatin1String(statement);
    std::unique_ptr<Statement> taken = take(text);
    if (!taken) return false;
    const int code = sqlite3_step(taken->prepared);
    const bool done = code == SQLITE_DONE || code == SQLITE_ROW || fails(statement, code);
    putBack(text, std::move(taken));
    return done;
}

bool DbConnection::begin() {
    lock();
    if (m_levels == 0) {
        // When disk space is scarce, makes room before the transaction begins. If the transaction found the disk full,
        // it would be lost, and not every caller can repeat it. A short log stays: emptying it before each transaction
        // would take too long.
        if (isRoomScarce() && m_logPages > usedLogPages) makeRoom();
        // IMMEDIATE: waits here if another process is writing. Otherwise a write after a read could be refused.
        if (!m_opened || !execute("BEGIN IMMEDIATE")) {
            unlock();
            return false;
        }
    } else if (!isLost() && !execute("SAVEPOINT level")) {
        // The savepoint has failed, so the whole transaction will be undone. This level must be counted nevertheless:
        // otherwise its commit() or rollback() would end the outer transaction.
        m_doomed = true;
    }
    ++m_levels;
    return true;
}

bool DbConnection::commit() {
    std::lock_guard lock(*this);
    if (m_levels == 0) return false;
    bool done = !isLost();
    if (m_levels > 1) {
        if (done && !execute("RELEASE level")) done = !(m_doomed = true);
    } else {
        if (done) done = execute("COMMIT");
        if (!done && !sqlite3_get_autocommit(m_handle)) execute("ROLLBACK");
    }
    endLevel();
    return done;
}

bool DbConnection::rollback() {
    std::lock_guard lock(*this);
    if (m_levels == 0) return false;
    bool done = true;
    if (m_levels > 1) {
        done = !isLost();
        if (done && !(execute("ROLLBACK TO level") && execute("RELEASE level"))) done = !(m_doomed = true);
    } else {
        done = sqlite3_get_autocommit(m_handle) || execute("ROLLBACK");
    }
    endLevel();
    return done;
}

void DbConnection::endLevel() {
    if (--m_levels == 0) {
        m_doomed = false;
        if (std::exchange(m_foundNoRoom, false)) makeRoom();  // so that the next attempt may succeed
    }
    unlock();
}

int DbConnection::totalChanges() {
    std::lock_guard lock(*this);
    return m_handle ? sqlite3_total_changes(m_handle) : 0;
}

// Committed changes are in the log, so only the log has to be written through to the disk. Other threads can use the
// database meanwhile. The first flush also calls checkpoint(), because this writes the log's directory entry to the
// disk. Without that entry, a power cut could lose the whole log.
bool DbConnection::flush() {
    {
        std::lock_guard lock(*this);
        if (!m_opened || m_levels > 0) return false;
        if (!m_isLogOnDisk && !(m_isLogOnDisk = checkpoint())) return false;
    }
    // checkpoint() may have left changes in the log, so the log must reach the disk in any case. A database without a
    // log has a journal, and each transaction ends by emptying it. This must reach the disk, too: if a power cut brings
    // the old journal back, SQLite undoes the transaction.
    return isOnDisk(m_path + "-wal") && isOnDisk(m_path + "-journal");
}

bool DbConnection::checkpoint() {
    const int code = sqlite3_wal_checkpoint_v2(m_handle, nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    if (code == SQLITE_BUSY) return false;  // another process is moving the log; the next flush() tries again
    return code == SQLITE_OK || fails("a flush", code);
}
