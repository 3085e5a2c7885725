#pragma once
// The only connection of this process to a database file. Stores use it through base/db/dbbase.h.
//
// All users of a file share one connection and its recursive lock. Other threads have to wait
// - while a statement runs,
// - while a query has rows left to read,
// - from the begin to the end of a transaction.
// Transactions nest: the inner ones are savepoints, and only the outermost writes to the file.
//
// Other processes can use the file, too. They can even read it while this process writes, because all of them share
// SQLite's write-ahead log. It is called "the log" below. On some disks a shared log isn't safe or not possible (see
// takesMappedWrites()). There the file normally has no log, and a read may have to wait for another process, too.
//
// A committed transaction survives if the process dies at any moment. A power cut may undo transactions that were
// committed after the last flush(): always the latest ones, and each as a whole.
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
    // Returns the file's connection: the existing one if somebody uses it, else a new one. Doesn't open the file.
    static std::shared_ptr<DbConnection> of(const QString& path);
    ~DbConnection();

    // Opens the file, or creates a missing one. Does nothing if the file is open already. If the password doesn't fit,
    // the file stays untouched, the result is false, and every statement fails.
    bool open(const QString& password);
    bool isOpen() const { return m_opened; }
    // True if open() has failed but may succeed later: the disk was full, or the file couldn't be reached.
    bool mayOpenLater() const { return m_openableLater; }

    void lock() { m_mutex.lock(); }
    bool try_lock() { return m_mutex.try_lock(); }
    void unlock() { m_mutex.unlock(); }
    bool isHeldHere() const { return m_mutex.isHeldHere(); }  // true if the calling thread has locked it
    bool isWaitedFor() const { return m_mutex.isWaitedFor(); }

    bool begin();
    // Ends the innermost transaction. If the outermost one can't be written, it is undone as a whole: returns false.
    [[nodiscard]] bool commit();
    bool rollback();
    int level() const { return m_levels; }
    bool isTransactionLost();
    int totalChanges();

    // Writes everything committed so far through to the disk.
    bool flush();

    // Moves SQLite's write-ahead log into the database file, and gives the log's disk space back, except a reserve for
    // times when the disk is full.
    // Returns false if that fails, for example because of a transaction, a query with rows left, or another process.
    bool emptyLog();

    // Sets how long a statement waits for another process that uses the file.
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
    int openWithPassword(const QString& password, const char* firstStep);  // returns SQLite's result code
    int openWithoutLog(const QString& password);
    void close();
    // Moves all of the log into the file. The next change is then written at the log's start, so the log doesn't grow.
    bool endLog(int checkpointMode);
    // Moves the log into the database file, so that the next write can use the log's room again. False if that fails.
    bool makeRoom();
    // SQLite calls this after each commit to the log. Moves a long log into the database file.
    static int logHasGrown(void* self, sqlite3* handle, const char* database, int pages);
    // Runs a single statement, and keeps it prepared for the next time. Further statements in the text are ignored.
    bool execute(const char* statement);
    // True if the open transaction can't be committed any more, for example on a full disk. SQLite may have undone all
    // of it or a part. So later statements must fail, too. Otherwise they would be committed without that part.
    bool isLost() const;
    bool fails(const char* what, int code);
    // `code` is the result of a statement that has failed. If the disk was full and no transaction is open, calls
    // makeRoom(). Returns true if there is room now, so that the caller can try the statement once more.
    bool hasMadeRoom(int code);
    bool isRoomScarce();
    void endLevel();
    bool checkpoint();  // moves as much of the log into the file as it can without waiting

    // Returns a prepared statement, or null if SQLite refuses the text. The caller has it alone until putBack().
    std::unique_ptr<Statement> take(const QString& text);
    void putBack(const QString& text, std::unique_ptr<Statement> statement);

    const QString m_path;
    FairMutex m_mutex;  // guards everything below
    std::atomic<bool> m_opened{false}, m_openableLater{false};
    sqlite3* m_handle = nullptr;
    QCache<QString, Statement> m_idle;  // prepared statements that nobody uses at the moment
    int m_levels = 0;
    bool m_doomed = false;  // the open transaction can only be undone
    // A write has found the disk full. False again after each transaction.
    bool m_foundNoRoom = false;
    // Pages in the log. The highest number means "unknown": an earlier process may have left some.
    int m_logPages = std::numeric_limits<int>::max();
    QElapsedTimer m_lookedForRoom;
    bool m_roomIsScarce = false;
    // True once the disk has the log's directory entry. From then on flush() only has to write the log's own bytes.
    bool m_isLogOnDisk = false;
};
