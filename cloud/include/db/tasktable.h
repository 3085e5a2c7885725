#pragma once
// A TaskTable describes a table of transfer tasks. There are several (see db/clouddisktables.h), such as that of the
// disk and that of the mounted drive. They keep the same kinds of records, but differ in the columns that an operation
// writes or reads.
//
// A record is a CloudFolder or a CloudFile. When a row is read, its nodeType decides which of them it becomes. Any
// thread may use a TaskTable, as it never changes.
#include "account/accountmanager.h"
#include "base/db/table.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"

using TaskColumn = Column<CloudFileBase>;

// Every column of a transfer task, in table order. They are numbered as in CloudDiskDb::Field.
const QVector<TaskColumn>& taskColumns();

// The columns that are written and read for files and folders alike, in every task table.
const QStringList& commonTaskColumns();

class TaskTable {
public:
    struct Sets {                              // names of columns
        QStringList folderInsert, fileInsert;  // written with a new row
        QStringList folderRead, fileRead;      // read by list() and ofAccount()
        QStringList lookup;                    // read by findFolder()
    };
    TaskTable(const QString& name, const QVector<TaskColumn>& columns, const QVector<Index>& indexes, const Sets& sets,
              Repeated repeated = Repeated::Fails);

    const Table<CloudFileBase>& table() const { return m_columns; }

    // Returns whether the record can be stored: every CloudFile can, a CloudFolder only if its nodeType is NodeFolder.
    static bool canKeep(const CloudFileBasePtr& record);
    // Returns the new row's id, or -1 if canKeep() is false or the row can't be added.
    int insert(DbBase& db, const CloudFileBasePtr& record) const;
    // Like insert(). With lookFirst it first looks for a row with the record's account, pid, netCatalogType and name.
    // If there is one, it returns the id of that row and inserts nothing.
    int add(DbBase& db, const CloudFileBasePtr& record, bool lookFirst) const;
    bool changeParent(DbBase& db, const QVector<int>& ids, int pid) const;  // changes all these rows or none
    bool remove(DbBase& db, int id) const {
        return db.run(QStringLiteral("DELETE FROM ") + m_columns.name() + QStringLiteral(" WHERE id=?"), id);
    }
    // Returns how many tasks of the batch seqNo have no id at the service yet, or -1 on failure.
    int countWithoutSid(DbBase& db, const QString& seqNo) const;

    // Returns all rows that match the condition, or none if one of them can't be read.
    template <class... Values>
    QVector<CloudFileBasePtr> list(DbBase& db, const QString& condition, const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(m_columns.select() + condition, values...);
        return readAll(rows);
    }
    // Returns all rows of an account, sorted by id, or none if one of them can't be read. It reads them in parts, so
    // that other threads can use the database in between.
    QVector<CloudFileBasePtr> ofAccount(DbBase& db, int accountId) const;
    // Returns one row that matches the condition, always as a folder record. Its id is -1 if no row matches. If several
    // match, rows of the current account come first, then folders, then uploads, then the first row by `order`.
    template <class... Values>
    QSharedPointer<CloudFolder> findFolder(DbBase& db, const QString& condition, const QString& order,
                                           const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(m_columns.select() + condition +
                     QStringLiteral(" ORDER BY accountId=? DESC, nodeType=2 DESC, operType=1 DESC, ") + order +
                     QStringLiteral(" LIMIT 1"),
                 values..., AccountManager::instance()->getCurrentUserID());
        auto folder = QSharedPointer<CloudFolder>::create();
        if (rows.next()) m_lookup.read(rows, *folder);
        return folder;
    }
    // Returns a row with this local path from the batch seqNo, or else from any batch. The id is -1 if there is none.
    QSharedPointer<CloudFolder> findFolderOfBatch(DbBase& db, const QString& localPath, const QString& seqNo) const;

private:
    QVector<CloudFileBasePtr> readAll(SqlQuery& rows) const;

    const Table<CloudFileBase> m_columns;
    const ColumnSet<CloudFileBase, CloudFolder> m_folderInsert, m_folderRead, m_lookup;
    const ColumnSet<CloudFileBase, CloudFile> m_fileInsert, m_fileRead;
    const int m_nodeTypePlace;
};
