#pragma once
// The database of the classic tree. Accounts, their transfer lists, folders, files and transfers are *nodes*, each with
// a row of its own. CloudDiskDb, the store of the transfer tasks, uses the same database file: a transaction that is
// begun in one store also covers what its thread writes in the other.
//
// Any thread may call any member. A member runs its statements at once, but waits while another thread's transaction is
// open. No member throws: a failure gives false, -1, or an empty or incomplete result, and a line in the log.
//
// A node's `type` decides the class of its record: CloudFile, CloudFolder or a class derived from CloudFolder.
#include <QHash>
#include <QSet>

#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/cloudfolder.h"
#include "core/singleton.h"

class CLOUD_API CloudDb : public DbBase, public Singleton<CloudDb> {
    friend class Singleton<CloudDb>;

public:
    // The columns of a node, for modify(), store(), fetchId() and fetchField().
    enum Field {
        sid,
        pid,
        psid,
        name,
        type,
        status,
        status2,
        realDownloadId,
        downRootDir,
        error,
        flags,
        size,
        currentSize,
        taskId,
        localPath,
        thumbnailPath,
        thumbnailUrl,
        transferUrl,
        sidAgain,  // a second number for the column sid
        createTime,
        updateTime,
        taskStartTime,
        localUpdateTime,
        MD5,
        sharer,
        totalRecord,
        serverFilePath,
        isShared,
        isOfficeFile,
        transferStartTime,  // has no column: only the record in memory knows it
        cacheCreateTime,    // has no column either
        modifier,
        businessType,
        businessRootSid,
        version,
        currentSid,
        uploadPsid,
        HASH,
        localStamp,
        askedAt,
        revisionId,
    };

    // Adds a row for the node. Returns the row's id, or -1 on failure, but doesn't write it into the record. With
    // `reuse` it first calls namesake(): if that finds a row, it returns the id of that row and adds none.
    int add(CloudFileBasePtr node, bool reuse);
    // Returns the id of a row with the node's parent, type and name, or -1. The row's sid must be the node's, or empty.
    int namesake(const CloudFileBase& node);
    // Changes one column of a row. A QDateTime is stored in seconds. Also returns true if no row has this id.
    bool modify(int id, int field, const QVariant& value);
    // Writes the record's current values into its row: the given fields, or all that this kind of node has.
    bool store(const CloudFileBase& node, const QVector<int>& fields = {});
    // Deletes rows. The rows of their children stay.
    bool del(int id);
    bool del(const QSet<int>& ids);  // all of them or none

    // Returns the node, or null if no row has this id. A folder's record also has the ids of its children. Every record
    // has the ids of the transfers whose realDownloadId is this node.
    CloudFileBasePtr fetch(int id);
    // Returns many nodes, in the order of `ids`. Ids without a row are left out.
    QVector<CloudFileBasePtr> fetch(const QVector<int>& ids);

    // Returns the ids of the node's children, sorted by taskStartTime in the order "asc" or "desc". With mode 1, plain
    // files (type 106) are left out.
    QVector<int> children(int pid, int mode, QString order);
    // Returns the ids of the nodes whose field holds the value, the oldest row first. `pid` limits them to the children
    // of one node; -1 means all nodes.
    QVector<int> fetchId(const QVariant& value, int pid, int field);
    QVector<int> foldersNamed(const QString& name, int pid);  // ids of children of `pid`, the oldest row first
    QVariant fetchField(int id, int field);                   // invalid if there is no such row or field
    QHash<int, int> parents(const QVector<int>& ids);
    QSet<int> descendants(const QVector<int>& ids);  // the ids of all nodes below these, on every level

    // What CloudCache needs to sort a list of nodes. Reading it is cheaper than reading the whole nodes.
    struct Standing {
        int id;
        bool isFile;
        QDateTime updateTime;
    };
    QVector<Standing> standings(const QVector<int>& ids);

protected:
    CloudDb();
    virtual ~CloudDb() = default;
    // Locks the database file before Singleton locks its mutex. Otherwise two threads could block each other for ever:
    // - one creates this store: it has the mutex and needs the file;
    // - the other first uses this store within a transaction of CloudDiskDb: it has the file and needs the mutex.
    static FileLock lockForCreation() { return holdFile(QStringLiteral("clouddb"), QStringLiteral("..")); }

    void tableAndField(int field, QString& column);  // stores the column's name in `column`, or "" if there is none
    // Returns the first node that the statement finds, or null. The statement must select every column in table order.
    CloudFileBasePtr doFetch(const QString& statement);
    // Fills the folder from the query's current row. Then it runs other statements with the same query to get the ids
    // of the folder's children, so the query's remaining rows are lost.
    void doFetchFolder(int id, SqlQuery& query, QSharedPointer<CloudFolder> folder);
    int doAddFolder(QSharedPointer<CloudFolder> folder);
    void compatibleOldData();

private:
    QVector<CloudFileBasePtr> fetchSome(const QVector<int>& ids);
    using NodesById = QHash<int, CloudFileBasePtr>;
    bool fetchLists(SqlQuery& query, const NodesById& nodes);
    template <class... Values>
    QVector<int> idsWhere(const QString& condition, const Values&... values);
};
extern template class Singleton<CloudDb>;
