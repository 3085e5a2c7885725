#pragma once
// The one owner of a database file. Stores don't use it directly: see base/db/dbbase.h.
//
// Everybody who opens the same file shares one connection and its one recursive lock. A statement holds the
// lock while it runs, a query while it has rows left, a transaction from its begin to its end; other threads
// wait. Transactions nest: the inner levels are savepoints, only the outermost writes to the file.
//
// Other processes read and write meanwhile, by a log that all of them share. Some disks aren't safe for that, or don't know
// how (takesMappedWrites): there they wait for each other's transactions.
//
// A committed transaction survives the death of the process at any moment. A power cut can take back what was
// committed since the last flush(), always from the end and never a part of a transaction.
#include <QCache>
#include <QElapsedTimer>
#include <QString>
#include <atomic>
#include <chrono>
#include <limits>
#include <memory>

#include "base/async/fairmutex.h"

struct sqlite3;
struct sqlite3_stmt;

class DbConnection {
public:
    // The file's connection, the existing one when anybody holds it. Opens nothing.
    static std::shared_ptr<DbConnection> of(const QString& path);
    ~DbConnection();

    // Opens the file, or makes it when there is none; one that is open already stays as it is. A file that
    // can't be read with the password is left untouched: false, and every statement fails.
    bool open(const QString& password);
    bool isOpen() const { return opened; }
    // After an open() that gave false: the disk had no room for a new file, or wouldn't let us reach for it.
    bool mayOpenLater() const { return lacksRoom; }

    void lock() { mutex.lock(); }
    bool try_lock() { return mutex.try_lock(); }
    void unlock() { mutex.unlock(); }
    bool isHeldHere() const { return mutex.isHeldHere(); }  // by this thread
    bool isWaitedFor() const { return mutex.isWaitedFor(); }

    bool begin();
    // Ends the innermost level. An outermost one that can't be written is undone as a whole: false.
    [[nodiscard]] bool commit();
    bool rollback();
    int level() const { return levels; }
    bool isTransactionLost();
    int totalChanges();

    // Carries everything committed so far to the disk itself.
    bool flush();

    // Puts the log of the latest changes into the file and gives its room on the disk back, but for what is kept for
    // a full disk. False when that has to wait: for the end of a transaction, of a query with rows left, or for
    // another process.
    bool emptyLog();

    // How long a statement waits for another process that uses the file.
    static void setPatience(std::chrono::milliseconds time);

private:
    friend class SqlQuery;
    struct Statement {
        explicit Statement(sqlite3_stmt* prepared) : prepared(prepared) {}
        ~Statement();
        sqlite3_stmt* prepared;
    };

    explicit DbConnection(const QString& path);
    bool openLocked(const QString& password);
    int unlockFile(const QString& password, const char* firstStep);  // SQLite's result
    int unlockWithoutLog(const QString& password);
    void close();
    // All of the log goes into the file. What comes next begins at the log's start, so that it needs no more room.
    bool endLog(int checkpointMode);
    bool makeRoom();  // for the next write, on a full disk
    static int logHasGrown(void* self, sqlite3* handle, const char* database, int pages);  // after each commit
    bool execute(const char* statement);  // the first one of a text, kept prepared
    // A full or failing disk loses the whole transaction: SQLite takes it back by itself, or only the
    // statement that found no room. What the owner still does in it must then fail, too, or it would be
    // written without the rest.
    bool isLost() const;
    bool fails(const char* what, int code);
    // After a write outside any transaction: true when it may be tried once more, with the log's room free.
    bool hasMadeRoom(int code);
    bool isRoomScarce();
    void endLevel();
    bool checkpoint();  // as much of the log goes into the file as nobody else reads

    // Null when the text can't be prepared. A statement belongs to the taker until it is put back.
    std::unique_ptr<Statement> take(const QString& text);
    void putBack(const QString& text, std::unique_ptr<Statement> statement);

    const QString path;
    FairMutex mutex;  // guards everything below
    std::atomic<bool> opened{false}, lacksRoom{false};
    sqlite3* handle = nullptr;
    QCache<QString, Statement> idle;  // prepared statements that nobody uses at the moment
    int levels = 0;
    bool doomed = false;                             // the open transaction can only end undone
    bool foundNoRoom = false;                        // since the outermost transaction began
    int logPages = std::numeric_limits<int>::max();  // since the log's start; a former process may have left some
    QElapsedTimer lookedForRoom;
    bool roomIsScarce = false;
    bool isLogOnDisk = false;  // its name and its beginning: what is added later needs no more than its own bytes there
};
