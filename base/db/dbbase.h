#pragma once
// Base class of all stores. A store is an encrypted SQLite file, opened by name.
//
// Stores with the same name and folder share the file, its recursive lock and its transactions. Other processes may use
// the file at the same time. Any thread may call any member. No member throws: if the file can't be opened or written,
// statements return false, and the log says why.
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

    // Sets where the library keeps its databases, for stores that are created afterwards. The default is the
    // application's data folder (QStandardPaths::AppDataLocation).
    static void setDataFolder(const QString& path);
    static QString dataFolder();

    bool isOpen() const { return connection->isOpen(); }
    // True while the file can't be opened yet or a table isn't complete, for example because the disk is full. Later
    // uses of the store try again. False also after a final failure, such as a wrong password.
    bool isUnfinished() const { return !m_isReady; }
    SqlDatabase db() const {
        getReady();
        return SqlDatabase(connection);
    }

    QStringList tables() const;
    static bool isTableExist(const QString& name, const QStringList& known) {
        return known.contains(name, Qt::CaseInsensitive);
    }

    // From transaction() to commit() or rollback(), other threads of this process have to wait for the database. So
    // don't call a store while you hold a lock that is also taken within transactions. Otherwise you could wait for the
    // database, while the thread that has it waits for your lock. Transactions nest. If transaction() returns false,
    // call neither commit() nor rollback(). DbTransaction takes care of that.
    bool transaction();
    [[nodiscard]] bool commit();
    bool rollback();
    // True if the open transaction can't be written any more, for example on a full disk. All of it will be undone.
    bool isTransactionLost() const;

    // Writes everything committed so far through to the disk. Until then a power cut may undo the latest transactions.
    bool flush();
    // Moves all changes from SQLite's write-ahead log into the database file. Gives the log's disk space back, except a
    // small reserve. Returns false if that fails, for example because another process uses the file.
    bool emptyLog();

    // Returns how many rows this process has changed since it opened the file. A caller can compare the number before
    // and after a write, to see whether that has changed anything.
    int totalChanges() const;

    // Locks the database for several statements that belong together. Other threads wait until the result is destroyed.
    [[nodiscard]] std::unique_lock<DbConnection> hold() const { return std::unique_lock(*connection); }
    // Locks a database file in the same way, even if no store has opened it yet.
    struct FileLock {
        std::shared_ptr<DbConnection> connection;
        std::unique_lock<DbConnection> lock;
    };
    [[nodiscard]] static FileLock holdFile(const QString& name, const QString& folder);
    // True if the calling thread has locked the database: by hold(), a transaction or a query with rows left. Then this
    // thread mustn't wait for another one that may need the database.
    bool isHeldHere() const { return connection->isHeldHere(); }

    bool blockExec(const QString& statement);
    bool blockExec(SqlQuery& query, const QString& statement);
    // Runs one statement. Each "?" in it stands for one of the values.
    template <class... Values>
    bool run(const QString& statement, const Values&... values) {
        return SqlQuery(db()).run(statement, values...);
    }

protected:
    // Constructors of stores pass `make`, which creates the tables. If `make` returns false, for example because the
    // disk is full, later uses of the store call it again.
    void makeTables(std::function<bool()> make);

    friend class DbTransaction;
    const std::shared_ptr<DbConnection> connection;

private:
    void getReady() const {
        if (!m_isReady) tryAgain();
    }
    void tryAgain() const;
    void start() const;

    const QString m_password;
    std::function<bool()> m_make;
    mutable std::atomic<bool> m_isReady{false};
    // True while start() runs, so that m_make, which uses the store, doesn't begin another start().
    mutable bool m_isStarting = false;
};

// A transaction that is undone on destruction, unless commit() was called. commit() undoes inner transactions that are
// still open, and keeps everything else.
class CLOUD_API DbTransaction {
public:
    explicit DbTransaction(DbBase& store);
    ~DbTransaction() { endTo(m_level - 1); }
    DbTransaction(const DbTransaction&) = delete;
    DbTransaction& operator=(const DbTransaction&) = delete;

    bool hasBegun() const { return m_level > 0; }
    [[nodiscard]] bool commit();
    // Undoes inner transactions that are still open. This transaction stays open.
    void endInner() { endTo(m_level); }

private:
    void endTo(int outerLevel);

    DbBase& m_store;
    int m_level;  // 1 for an outermost transaction; 0: it hasn't begun, or has ended
};

// Writes all records in one transaction. Returns false if a record couldn't be written. The others are still committed,
// unless the transaction itself fails.
template <class Records, class Write>
bool writeEach(DbBase& db, const Records& records, Write write) {
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) return false;
    bool allWritten = true;
    for (const auto& record : records) allWritten = write(record) && allWritten;
    return transaction.commit() && allWritten;
}
