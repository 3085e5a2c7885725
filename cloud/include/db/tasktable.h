#pragma once
// The tables of transfer tasks: those of the disk, of the mounted drive, and the history of deleted ones.
// They keep the same records in the same columns and differ in which columns an operation writes and reads.
//
// A record is a CloudFolder or a CloudFile. On the way in its class and its nodeType decide, on the way out
// the nodeType of the row. A task table is a constant: any thread may use it.
#include "account/accountmanager.h"
#include "base/db/table.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"

using TaskColumn = Column<CloudFileBase>;

// Every column of a transfer task, in table order. Selectors are those of CloudDiskDb::Field.
const QVector<TaskColumn>& taskColumns();

// The columns that every record is inserted with and read into.
const QStringList& commonTaskColumns();

class TaskTable {
public:
    struct Sets {  // a column is stored with a new row, and read, where it is named here
        QStringList folderInsert, fileInsert;
        QStringList folderRead, fileRead;
        QStringList lookup;  // of a folder that is found by its path
    };
    TaskTable(const QString& name, const QVector<TaskColumn>& columns, const QVector<Index>& indexes, const Sets& sets,
              Repeated repeated = Repeated::Fails);

    const Table<CloudFileBase>& table() const { return columns; }

    // A folder record counts with nodeType 2 only; a file record always does.
    static bool canKeep(const CloudFileBasePtr& record);
    // The new row's id, or -1 when the record can't be kept, its insert failed or was ignored.
    int insert(DbBase& db, const CloudFileBasePtr& record) const;
    // With lookFirst the id of a row with the record's account, parent, kind of catalogue and name, if any.
    int add(DbBase& db, const CloudFileBasePtr& record, bool lookFirst) const;
    bool changeParent(DbBase& db, const QVector<int>& ids, int pid) const;  // of all of them or none
    bool remove(DbBase& db, int id) const {
        return db.run(QStringLiteral("DELETE FROM ") + columns.name() + QStringLiteral(" WHERE id=?"), id);
    }
    // The tasks of a batch that have no server id yet; -1 when that couldn't be told.
    int countWithoutSid(DbBase& db, const QString& seqNo) const;

    // All rows of the condition, or none when they can't all be read.
    template <class... Values>
    QVector<CloudFileBasePtr> list(DbBase& db, const QString& condition, const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(columns.select() + condition, values...);
        return readAll(rows);
    }
    // The same of an account, in order of their ids; others may use the file between two parts of them.
    QVector<CloudFileBasePtr> ofAccount(DbBase& db, int accountId) const;
    // A row of the condition as a folder record, whatever the row is; with id -1 when there is none. Rows
    // that an upload of the current account can use come first, then those that the order puts first.
    template <class... Values>
    QSharedPointer<CloudFolder> findFolder(DbBase& db, const QString& condition, const QString& order,
                                           const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(columns.select() + condition +
                     QStringLiteral(" ORDER BY accountId=? DESC, nodeType=2 DESC, operType=1 DESC, ") + order +
                     QStringLiteral(" LIMIT 1"),
                 values..., AccountManager::instance()->getCurrentUserID());
        auto folder = QSharedPointer<CloudFolder>::create();
        if (rows.next()) lookup.read(rows, *folder);
        return folder;
    }
    // The folder's row of that batch, or else of any.
    QSharedPointer<CloudFolder> findFolderOfBatch(DbBase& db, const QString& localPath, const QString& seqNo) const;

private:
    QVector<CloudFileBasePtr> readAll(SqlQuery& rows) const;

    const Table<CloudFileBase> columns;
    const ColumnSet<CloudFileBase, CloudFolder> folderInsert, folderRead, lookup;
    const ColumnSet<CloudFileBase, CloudFile> fileInsert, fileRead;
    const int nodeTypePlace;
};
