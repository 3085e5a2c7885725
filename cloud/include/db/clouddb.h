#pragma once
// The store of the classic file tree: accounts, their transfer lists, folders, files and transfers, a row
// each. It shares its file, and with it every transaction, with the store of the transfer tasks.
//
// Any thread may call any member. Each runs its statements at once; while another thread's transaction is
// open, it waits. Nothing throws: failures are false, -1 or an empty result, with a line in the log.
//
// A node is a CloudFile, a CloudFolder or, for an account, a CloudAccount; its type decides.
#include <QHash>
#include <QSet>

#include "base/api.h"
#include "base/db/dbbase.h"
#include "base/records/cloudfolder.h"
#include "core/singleton.h"

class CLOUD_API CloudDb : public DbBase, public Singleton<CloudDb> {
    friend class Singleton<CloudDb>;

public:
    // What callers can ask for or change, by number.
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
        sidAgain,  // the same column a second time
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
        transferStartTime,  // this and the next live in memory only and have no column
        cacheCreateTime,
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

    // The row's id, which the record doesn't get, or -1. With reuse the node's namesake stays as it is and gives
    // its own id.
    int add(CloudFileBasePtr node, bool reuse);
    // The node of the same parent, type and name, or -1. One that the service knows by another id isn't the same.
    int namesake(const CloudFileBase& node);
    // A time is stored as seconds. A node that has no row is no failure.
    bool modify(int id, int field, const QVariant& value);
    // What the record holds now, into its row; without fields all that this kind of node has.
    bool store(const CloudFileBase& node, const QVector<int>& fields = {});
    // The rows alone; children stay.
    bool del(int id);
    bool del(const QSet<int>& ids);  // all of them or none

    // Null when there is no such row. A folder comes with the ids of its children, every node with those of
    // its entries in the download list.
    CloudFileBasePtr fetch(int id);
    // Many at once, in the order of their ids; those without a row are left out.
    QVector<CloudFileBasePtr> fetch(const QVector<int>& ids);

    // Ids by taskStartTime, "asc" or "desc"; mode 1 leaves out the rows of type 106.
    QVector<int> children(int pid, int mode, QString order);
    // Whose field holds the value; under one parent, or with -1 under any. The oldest row first.
    QVector<int> fetchId(const QVariant& value, int pid, int field);
    QVector<int> foldersNamed(const QString& name, int pid);  // the oldest first
    QVariant fetchField(int id, int field);                   // invalid when there is no such row or field
    QHash<int, int> parents(const QVector<int>& ids);
    QSet<int> descendants(const QVector<int>& ids);  // all that lies below them

    // What decides a node's place among others, without the node.
    struct Standing {
        int id;
        bool isFile;
        QDateTime updateTime;
    };
    QVector<Standing> standings(const QVector<int>& ids);

protected:
    CloudDb();
    virtual ~CloudDb() = default;
    // The task store may be in a transaction of the same file while it asks for this store.
    static FileLock lockForCreation() { return holdFile(QStringLiteral("clouddb"), QStringLiteral("..")); }

    void tableAndField(int field, QString& column);  // empty for a number without a column
    // The first row of a statement that selects every column of the table, in its order.
    CloudFileBasePtr doFetch(const QString& statement);
    // Reads the query's current row, then uses the query for the lists of ids.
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
