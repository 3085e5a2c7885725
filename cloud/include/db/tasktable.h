#pragma once
// The tables of transfer tasks: those of the disk, of the mounted drive, and the history of deleted ones. They keep
// the same records in the same columns and differ in which columns an operation writes and reads.
//
// A record is a CloudFolder or a CloudFile. On the way in its class and its nodeType decide, on the way out the
// nodeType of the row. A task table is a constant: any thread may use it.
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
    using Repeated = Table<CloudFileBase>::Repeated;
    struct Sets {
        QStringList folderInsert, fileInsert;
        QStringList folderRead, fileRead;
        QStringList lookup;  // of a folder that is found by its path
    };
    TaskTable(const QString& name, const QVector<TaskColumn>& columns, const QVector<Index>& indexes,
              const Sets& sets, Repeated repeated = Repeated::Fails);

    const Table<CloudFileBase>& table() const { return columns; }

    // A folder record counts with nodeType 2 only; a file record always does.
    static bool canKeep(const CloudFileBasePtr& record);
    // The new row's id, or -1 when the record can't be kept, its insert failed or was ignored.
    int insert(DbBase& db, const CloudFileBasePtr& record) const;
    // The row of the same account with the same parent, kind of catalogue and name; -1 when there is none.
    int findSame(DbBase& db, const CloudFileBasePtr& record) const;

    template <class... Values>
    QVector<CloudFileBasePtr> list(DbBase& db, const QString& condition, const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(columns.select() + condition, values...);
        return readAll(rows);
    }
    // The first row of the condition as a folder record, whatever the row is; with id -1 when there is none.
    template <class... Values>
    QSharedPointer<CloudFolder> findFolder(DbBase& db, const QString& condition, const Values&... values) const {
        SqlQuery rows(db.db());
        rows.run(columns.select() + condition + " LIMIT 1", values...);
        auto folder = QSharedPointer<CloudFolder>::create();
        if (rows.next()) lookup.read(rows, *folder);
        return folder;
    }

private:
    QVector<CloudFileBasePtr> readAll(SqlQuery& rows) const;

    const Table<CloudFileBase> columns;
    const ColumnSet<CloudFileBase, CloudFolder> folderInsert, folderRead, lookup;
    const ColumnSet<CloudFileBase, CloudFile> fileInsert, fileRead;
    const int nodeTypePlace;
};
