#include "base/db/dbconnection.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <thread>
#include <utility>
#include <vector>

#define SQLITE_HAS_CODEC  // the header hides the key functions without it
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
// How far the log grows before it goes into the file, and how much of it stays on the disk.
constexpr int checkpointPages = 2 * 1024;
constexpr int keptLogBytes = checkpointPages * pageBytes;
// A full disk still takes changes of existing rows: the log has this much room whatever happens, and the file grows by
// so much at a time.
constexpr int reservedLogBytes = 512 * 1024;
constexpr int growthBytes = 256 * 1024;
constexpr qint64 scarceRoom = 16 << 20;
constexpr int usedLogPages = reservedLogBytes / pageBytes / 8;  // with room left for the next transaction
constexpr int roomIsKnownMs = 100;
constexpr qint64 alwaysCheckedBytes = 2 << 20;  // for damage, in some milliseconds
const char* const doubtSuffix = ".doubt";       // of a file that is there when the database couldn't be read somewhere

// The first read tells whether the password fits; nothing may be written before it. A new file gets its first
// page, and with it the salt that every later process reads.
const char* const readFirstPage = "SELECT count(*) FROM sqlite_master";
const char* const makeFirstPage = "BEGIN IMMEDIATE; COMMIT";
const char* const readAlone = "PRAGMA locking_mode=EXCLUSIVE; SELECT count(*) FROM sqlite_master";
const char* const readAloneAtOnce =
    "PRAGMA busy_timeout=0; PRAGMA locking_mode=EXCLUSIVE; SELECT count(*) FROM sqlite_master";
const char* const leaveLog = "PRAGMA journal_mode=TRUNCATE";
const char* const readWithOthers = "PRAGMA locking_mode=NORMAL; SELECT count(*) FROM sqlite_master";

std::atomic<int> patienceMs{10'000};

// Who writes one transaction after another leaves short gaps, which SQLite's own growing pauses may miss until patience ends.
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
        return new Registry;  // stores may outlive the statics
    }();
    return *only;
}

// Stores stay open until the process is gone, and so would their logs stay. Whoever still uses one keeps it.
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

// The rows that the log takes next have their room in the file, too. Without it the log could never begin anew.
void letFileGrow(sqlite3* handle) {
    sqlite3_int64 size = 0;
    const auto read = [](void* size, int, char** values, char**) {
        *static_cast<sqlite3_int64*>(size) = QByteArray(values[0]).toLongLong() * pageBytes + growthBytes / 2;
        return 0;
    };
    sqlite3_exec(handle, "PRAGMA page_count", read, &size, nullptr);
    sqlite3_file_control(handle, "main", SQLITE_FCNTL_SIZE_HINT, &size);
}

// What a loss of power leaves of a file whose bytes weren't on the disk yet. With any other first page a password that
// doesn't fit is as likely.
bool isErased(const QString& path) {
    constexpr int saltBytes = 16;
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && file.read(saltBytes) == QByteArray(saltBytes, 0);
}

// By what the first look at the file has given. A large one is looked through only if reading it has failed before.
bool isDamaged(const QString& path, sqlite3* handle, int code) {
    if ((code & 0xFF) == SQLITE_CORRUPT) return true;  // behind the first page, with which the password is checked
    if (code == SQLITE_NOTADB) return isErased(path);
    if (code != SQLITE_OK) return false;
    const bool isDoubtful = QFile::remove(path + doubtSuffix);
    return (isDoubtful || QFileInfo(path).size() <= alwaysCheckedBytes) && hasDamagedPage(handle);
}

struct Disk {
    bool takesLog = true;  // what processes need to share one is mapped
    bool keepsOldBytes = false;
};
// A file that can only be read tells nothing, and needs none.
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
    return code == SQLITE_FULL || code == SQLITE_IOERR_WRITE;  // the latter at the end of a quota
}
}  // namespace

DbConnection::Statement::~Statement() { sqlite3_finalize(prepared); }

DbConnection::DbConnection(const QString& path) : path(path), idle(keptStatements) {}

DbConnection::~DbConnection() {
    idle.clear();
    sqlite3_close(handle);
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
    if (opened) return true;
    opened = openLocked(password);
    if (!opened) close();
    return opened;
}

void DbConnection::close() {
    sqlite3_close(handle);
    handle = nullptr;
}

bool DbConnection::openLocked(const QString& password) {
    if (password.isEmpty()) return fails("open without a password", SQLITE_AUTH);
    makePrivateFolder(QFileInfo(path).path());
    finishReplacement(path);
    const bool isNew = QFileInfo(path).size() == 0;
    const Disk disk = diskOf(path);
    int code = isNew || disk.takesLog ? unlockFile(password, isNew ? makeFirstPage : readFirstPage)
                                      : unlockWithoutLog(password);
    // Another process made the file at the same moment, with a salt that ours doesn't match.
    if (code == SQLITE_NOTADB && isNew) code = unlockFile(password, readFirstPage);
    // A full disk has no room for what processes need to share the log. Without it we have the file to
    // ourselves.
    if (code == SQLITE_IOERR_SHMSIZE) code = unlockFile(password, readAlone);
    if (!isNew && isDamaged(path, handle, code)) {
        close();
        replaceDamaged(path, password);
        code = unlockFile(password, readFirstPage);
    }
    lacksRoom = hasFoundNoRoom(code) || (code & 0xFF) == SQLITE_CANTOPEN;  // the latter without a folder, too
    if (code != SQLITE_OK) return fails("open", code);

    const QByteArray settings = QByteArrayLiteral("PRAGMA cache_size=-") + QByteArray::number(cacheKiB) +
                                "; PRAGMA journal_size_limit=" + QByteArray::number(keptLogBytes);
    sqlite3_exec(handle, settings.constData(), nullptr, nullptr, nullptr);
    sqlite3_wal_hook(handle, &DbConnection::logHasGrown, this);
    const bool hasLog = hasLogAfter(handle, disk.takesLog ? "PRAGMA journal_mode=WAL" : "PRAGMA journal_mode");
    if (!hasLog) sqlite3_exec(handle, leaveLog, nullptr, nullptr, nullptr);
    // A loss of power mustn't mix the old journal with the one before it.
    const bool isSafe = hasLog || disk.keepsOldBytes;
    sqlite3_exec(handle, isSafe ? "PRAGMA synchronous=NORMAL" : "PRAGMA synchronous=FULL", nullptr, nullptr, nullptr);
    int growth = growthBytes;
    sqlite3_file_control(handle, "main", SQLITE_FCNTL_CHUNK_SIZE, &growth);
    code = sqlite3_exec(handle, readFirstPage, nullptr, nullptr, nullptr);  // a new file's log exists from here on
    // SQLite crashes when it is to empty a log that it could find no free file for.
    lacksRoom = (code & 0xFF) == SQLITE_CANTOPEN;
    if (lacksRoom) return fails("open", code);
    reserve(path + "-wal", reservedLogBytes);
    // One of an older version ends anywhere: SQLite would round its size up without taking the room.
    if (!isNew) letFileGrow(handle);
    return true;
}

// A log from elsewhere, or of an older version, goes into the file. Only while another process uses it, or the file has no
// room for it, it stays.
int DbConnection::unlockWithoutLog(const QString& password) {
    const int code = unlockFile(password, readAloneAtOnce);
    if ((code & 0xFF) == SQLITE_BUSY) return unlockFile(password, readFirstPage);
    if (code != SQLITE_OK) return code;
    if (sqlite3_exec(handle, leaveLog, nullptr, nullptr, nullptr) != SQLITE_OK) return unlockFile(password, readAlone);
    waitForOthers(handle);
    return sqlite3_exec(handle, readWithOthers, nullptr, nullptr, nullptr);
}

int DbConnection::unlockFile(const QString& password, const char* firstStep) {
    close();
    // Others would read what is in it, and hold it up by locking it.
    if (QFile file(path); !file.exists()) openDirectly(file);  // which the log gets its permissions from
    for (const char* part : {"", "-wal", "-shm"}) makePrivate(path + part);
    // Every use of the handle is under our lock, so SQLite needs none of its own.
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    if (const int code = sqlite3_open_v2(QFile::encodeName(path).constData(), &handle, flags, nullptr)) return code;
    sqlite3_extended_result_codes(handle, 1);
    waitForOthers(handle);
    // What is logged first has its room in the file, too. Only now: closing a file takes SQLite's locks of it away.
    if (firstStep == makeFirstPage) reserve(path, growthBytes);
    const QByteArray key = password.toUtf8();
    if (const int code = sqlite3_key_v2(handle, "main", key.constData(), key.size())) return code;
    return sqlite3_exec(handle, firstStep, nullptr, nullptr, nullptr);
}

bool DbConnection::fails(const char* what, int code) {
    const bool isOutOfFiles = (code & 0xFF) == SQLITE_CANTOPEN;  // the old journal needs one for each transaction
    if (levels > 0 && (code == SQLITE_FULL || isOutOfFiles)) doomed = true;
    if (hasFoundNoRoom(code)) foundNoRoom = true;
    const bool isUnreadable =
        (code & 0xFF) == SQLITE_CORRUPT || code == SQLITE_IOERR_READ;  // the latter from a bad sector
    if (opened && isUnreadable) QFile(path + doubtSuffix).open(QIODevice::WriteOnly);
    // Values are bound, never part of a statement, so SQLite's own words can't hold any.
    const bool isLatest = handle && sqlite3_extended_errcode(handle) == code;
    CLOUD_LOG(level::warning) << " " << QFileInfo(path).fileName() << ": " << what << " failed, code = " << code << ", "
                              << (isLatest ? sqlite3_errmsg(handle) : sqlite3_errstr(code));
    return false;
}

bool DbConnection::hasMadeRoom(int code) { return hasFoundNoRoom(code) && levels == 0 && makeRoom(); }

// A log that has grown large gives its room back. One that a transaction has filled the disk with would else keep it.
bool DbConnection::makeRoom() {
    const bool isLarge = QFileInfo(path + "-wal").size() > keptLogBytes;
    const bool hasRoom = isLarge ? emptyLog() : endLog(SQLITE_CHECKPOINT_RESTART);
    if (hasRoom) letFileGrow(handle);
    return hasRoom;
}

int DbConnection::logHasGrown(void* self, sqlite3* handle, const char* database, int pages) {
    static_cast<DbConnection*>(self)->logPages = pages;
    if (pages >= checkpointPages) sqlite3_wal_checkpoint(handle, database);
    return SQLITE_OK;
}

bool DbConnection::emptyLog() {
    std::lock_guard lock(*this);
    const bool isEmpty = endLog(SQLITE_CHECKPOINT_TRUNCATE);
    if (isEmpty) reserve(path + "-wal", reservedLogBytes);
    return isEmpty;
}

bool DbConnection::endLog(int checkpointMode) {
    std::lock_guard lock(*this);
    if (!opened || levels > 0) return false;
    sqlite3_busy_timeout(handle, 0);
    const int code = sqlite3_wal_checkpoint_v2(handle, nullptr, checkpointMode, nullptr, nullptr);
    waitForOthers(handle);
    if (code == SQLITE_OK) logPages = 0;
    return code == SQLITE_OK;
}

bool DbConnection::isRoomScarce() {
    if (lookedForRoom.isValid() && !lookedForRoom.hasExpired(roomIsKnownMs)) return roomIsScarce;
    lookedForRoom.start();
    VolumeSpace space;
    const bool isScarce = readVolumeSpace(path, space) && space.free < scarceRoom;
    if (isScarce && !roomIsScarce) logPages = std::numeric_limits<int>::max();  // into the file while there is room
    return roomIsScarce = isScarce;
}

bool DbConnection::isLost() const { return doomed || (levels > 0 && sqlite3_get_autocommit(handle)); }

bool DbConnection::isTransactionLost() {
    std::lock_guard lock(*this);
    return isLost();
}

std::unique_ptr<DbConnection::Statement> DbConnection::take(const QString& text) {
    if (Statement* kept = idle.take(text)) return std::unique_ptr<Statement>(kept);
    const QByteArray utf8 = text.toUtf8();
    sqlite3_stmt* prepared = nullptr;
    const int code = sqlite3_prepare_v2(handle, utf8.constData(), utf8.size() + 1, &prepared, nullptr);
    if (code != SQLITE_OK) fails("a statement", code);
    return prepared ? std::make_unique<Statement>(prepared) : nullptr;
}

void DbConnection::putBack(const QString& text, std::unique_ptr<Statement> statement) {
    sqlite3_reset(statement->prepared);
    sqlite3_clear_bindings(statement->prepared);
    idle.insert(text, statement.release());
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
    if (levels == 0) {
        // A transaction that finds no room is lost, and its owner can't always repeat it. Nor can everybody wait for
        // the disk each time.
        if (isRoomScarce() && logPages > usedLogPages) makeRoom();
        // Immediate: another process is waited for here, not refused at the first write.
        if (!opened || !execute("BEGIN IMMEDIATE")) {
            unlock();
            return false;
        }
    } else if (!isLost() && !execute("SAVEPOINT level")) {
        doomed = true;  // an inner level always begins, so that its end never ends an outer one
    }
    ++levels;
    return true;
}

bool DbConnection::commit() {
    std::lock_guard lock(*this);
    if (levels == 0) return false;
    bool done = !isLost();
    if (levels > 1) {
        if (done && !execute("RELEASE level")) done = !(doomed = true);
    } else {
        if (done) done = execute("COMMIT");
        if (!done && !sqlite3_get_autocommit(handle)) execute("ROLLBACK");
    }
    endLevel();
    return done;
}

bool DbConnection::rollback() {
    std::lock_guard lock(*this);
    if (levels == 0) return false;
    bool done = true;
    if (levels > 1) {
        done = !isLost();
        if (done && !(execute("ROLLBACK TO level") && execute("RELEASE level"))) done = !(doomed = true);
    } else {
        done = sqlite3_get_autocommit(handle) || execute("ROLLBACK");
    }
    endLevel();
    return done;
}

void DbConnection::endLevel() {
    if (--levels == 0) {
        doomed = false;
        if (std::exchange(foundNoRoom, false)) makeRoom();  // for the next attempt
    }
    unlock();
}

int DbConnection::totalChanges() {
    std::lock_guard lock(*this);
    return handle ? sqlite3_total_changes(handle) : 0;
}

// What was committed stands in the log, so that its bytes are all that must reach the disk; others use the database
// meanwhile. The first time everything goes into the file, and the log's own name to the disk with it.
bool DbConnection::flush() {
    {
        std::lock_guard lock(*this);
        if (!opened || levels > 0) return false;
        if (!isLogOnDisk && !(isLogOnDisk = checkpoint())) return false;  // which may have left all to the log
    }
    return isOnDisk(path + "-wal") && isOnDisk(path + "-journal");  // the latter's end, which confirms the changes
}

bool DbConnection::checkpoint() {
    const int code = sqlite3_wal_checkpoint_v2(handle, nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    if (code == SQLITE_BUSY) return false;  // another process is at it; the next flush does the rest
    return code == SQLITE_OK || fails("a flush", code);
}
