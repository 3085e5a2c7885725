#include "base/db/dbbase.h"

#include <QStandardPaths>

#include "base/async/guarded.h"
#include "platform/lasting.h"
#include "platform/volumes.h"

namespace {
// Never destroyed, as another thread may still create a store while the process ends.
Guarded<QString>& chosenFolder() { return lasting<chosenFolder>(); }

std::shared_ptr<DbConnection> connectionOf(const QString& name, const QString& folder) {
    return DbConnection::of(DbBase::dataFolder() + "/databases/" + folder + "/" + name + ".db");
}

bool mayHaveRoom() {
    constexpr qint64 enoughForTables = 1 << 20;
    VolumeSpace space;
    return !readVolumeSpace(DbBase::dataFolder(), space) || space.free >= enoughForTables;
}
}  // namespace

void DbBase::setDataFolder(const QString& path) { chosenFolder().set(path); }

QString DbBase::dataFolder() {
    const QString path = chosenFolder().get();
    return path.isEmpty() ? QStandardPaths::writableLocation(QStandardPaths::AppDataLocation) : path;
}

DbBase::DbBase(const QString& name, const QString& password, const QString& folder)
    : connection(connectionOf(name, folder)), m_password(password) {
    start();
}

void DbBase::makeTables(std::function<bool()> makeAll) {
    m_make = std::move(makeAll);
    start();
}

void DbBase::start() const {
    const auto lock = hold();
    m_isStarting = true;
    m_isReady = connection->open(m_password) ? !m_make || m_make() : !connection->mayOpenLater();
    m_isStarting = false;
}

// While a table is missing, each use of the store calls this. So it must be quick, and only tries again if the disk may
// have room. It doesn't try within a transaction: a rollback would remove the new tables, but leave m_isReady true.
void DbBase::tryAgain() const {
    const auto lock = hold();
    if (!m_isReady && !m_isStarting && connection->level() == 0 && mayHaveRoom()) start();
}

DbBase::FileLock DbBase::holdFile(const QString& name, const QString& folder) {
    const auto connection = connectionOf(name, folder);
    return {connection, std::unique_lock(*connection)};
}

bool DbBase::transaction() {
    getReady();
    return connection->begin();
}
bool DbBase::commit() { return connection->commit(); }
bool DbBase::rollback() { return connection->rollback(); }
bool DbBase::isTransactionLost() const { return connection->isTransactionLost(); }
bool DbBase::flush() { return connection->flush(); }
bool DbBase::emptyLog() { return connection->emptyLog(); }
int DbBase::totalChanges() const { return connection->totalChanges(); }
bool DbBase::blockExec(const QString& statement) { return run(statement); }
bool DbBase::blockExec(SqlQuery& query, const QString& statement) { return query.blockExec(statement); }

QStringList DbBase::tables() const {
    QStringList names;
    SqlQuery rows(db());
    rows.run("SELECT name FROM sqlite_master WHERE type='table'");
    while (rows.next()) names << rows.stringValue(0);
    return names;
}

DbTransaction::DbTransaction(DbBase& store)
    : m_store(store), m_level(store.transaction() ? store.connection->level() : 0) {}

bool DbTransaction::commit() {
    if (!hasBegun()) return false;
    endInner();
    m_level = 0;
    return m_store.commit();
}

// Reads level() only once: after the last rollback(), it may count another thread's transactions.
void DbTransaction::endTo(int outerLevel) {
    if (!hasBegun()) return;
    for (int open = m_store.connection->level() - outerLevel; open > 0; --open) m_store.rollback();
}
