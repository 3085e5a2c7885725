#pragma once
// What every store is built on: an encrypted SQLite file, opened by name.
//
// Stores that open the same name share the file, its one recursive lock and its transactions, in this process
// and with others. Any thread may call any member. No member throws: a file that can't be opened or written
// gives false, with a line in the log.
#include <functional>

#include "base/api.h"
#include "base/db/sqlquery.h"

class CLOUD_API DbBase {
public:
    // The folder is relative to the "databases" folder below dataFolder().
    DbBase(const QString& name, const QString& password, const QString& folder);
    virtual ~DbBase() = default;
    DbBase(const DbBase&) = delete;
    DbBase& operator=(const DbBase&) = delete;

    // Where the library keeps its databases; for stores that are created afterwards. Until it is set, the
    // place that the system gives the application for its data.
    static void setDataFolder(const QString& path);
    static QString dataFolder();

    bool isOpen() const { return connection->isOpen(); }
    // The file or its tables are still missing for want of room; whatever uses the store tries again to make them.
    bool isUnfinished() const { return !isReady; }
    SqlDatabase db() const {
        getReady();
        return SqlDatabase(connection);
    }

    QStringList tables() const;
    static bool isTableExist(const QString& name, const QStringList& known) {
        return known.contains(name, Qt::CaseInsensitive);
    }

    // From transaction() to commit() or rollback() the calling thread has the database to itself. Others
    // wait, so nobody may call a store while holding a lock that is also taken within transactions.
    // Transactions nest. After a transaction() that gave false there is nothing to end; DbTransaction takes
    // care of that.
    bool transaction();
    [[nodiscard]] bool commit();
    bool rollback();
    // The open transaction found no room, or a failing disk: nothing of it will be written.
    bool isTransactionLost() const;

    // Carries what was committed to the disk itself; until then a power cut may take back the latest.
    bool flush();
    // Carries it there and gives back the room that the log of the latest changes takes.
    bool emptyLog();

    // Counts the rows that this process has changed in the file; for comparing before and after.
    int totalChanges() const;

    // Keeps other threads out for several statements that belong together, until the result is destroyed.
    [[nodiscard]] std::unique_lock<DbConnection> hold() const { return std::unique_lock(*connection); }
    // The same for a file that maybe no store has opened yet.
    struct FileLock {
        std::shared_ptr<DbConnection> connection;
        std::unique_lock<DbConnection> lock;
    };
    [[nodiscard]] static FileLock holdFile(const QString& name, const QString& folder);
    // Whether this thread keeps others out: by hold(), a transaction or a query with rows left. Then it mustn't
    // wait for one of them that may need the database.
    bool isHeldHere() const { return connection->isHeldHere(); }

    bool blockExec(const QString& statement);
    bool blockExec(SqlQuery& query, const QString& statement);
    // One statement with a value for each "?".
    template <class... Values>
    bool run(const QString& statement, const Values&... values) {
        return SqlQuery(db()).run(statement, values...);
    }

protected:
    // For the constructor: makes the tables now, and anew before each later use for as long as that gives false. A disk
    // that is full at the first start has no room for them.
    void makeTables(std::function<bool()> make);

    friend class DbTransaction;
    const std::shared_ptr<DbConnection> connection;

private:
    void getReady() const {
        if (!isReady) tryAgain();
    }
    void tryAgain() const;
    void start() const;

    const QString password;
    std::function<bool()> make;
    mutable std::atomic<bool> isReady{false};
    mutable bool isStarting = false;  // on the thread that holds the connection
};

// A transaction that is undone unless it gets to its commit(). Levels that were begun inside and never ended
// are undone with it.
class CLOUD_API DbTransaction {
public:
    explicit DbTransaction(DbBase& store);
    ~DbTransaction() { endTo(level - 1); }
    DbTransaction(const DbTransaction&) = delete;
    DbTransaction& operator=(const DbTransaction&) = delete;

    bool hasBegun() const { return level > 0; }
    [[nodiscard]] bool commit();
    // Undoes the levels that were begun inside and never ended.
    void endInner() { endTo(level); }

private:
    void endTo(int outerLevel);

    DbBase& store;
    int level;  // 0 when it never began or has ended
};

// One transaction for all records, which keeps those that could be written. False when one couldn't.
template <class Records, class Write>
bool writeEach(DbBase& db, const Records& records, Write write) {
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) return false;
    bool allWritten = true;
    for (const auto& record : records) allWritten = write(record) && allWritten;
    return transaction.commit() && allWritten;
}
