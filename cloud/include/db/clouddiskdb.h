#pragma once
// The database of the transfer tasks of the disk and of the mounted drive. It also keeps the checkpoints of slices,
// copies of deleted tasks, a history of played videos, and skins. CloudDb, the store of the classic tree, uses the same
// file.
//
// Any thread may call any member. A member runs its statements at once, but waits while another thread's transaction is
// open. Only deferred writes run later. No member throws: a failure gives false, 0, -1, or an empty or incomplete
// result, and a line in the log.
#include <functional>

#include "base/api.h"
#include "base/records/changeskininfo.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/sliceinfo.h"
#include "core/singleton.h"
#include "db/deferredwrites.h"
#include "db/diskstorebase.h"

class CLOUD_API CloudDiskDb : public DiskStoreBase, public Singleton<CloudDiskDb> {
    friend class Singleton<CloudDiskDb>;

public:
    // The columns of a task that callers can change.
    enum Field {
        plsid = 1,
        sid,
        pid,
        psid,
        name,
        seqNo,
        nodeType,
        operType,
        h5CatalogType,
        netCatalogType,
        businessType,
        status,
        status2,
        businessRootSid,
        serverFilePath,
        serverParentPath,
        transferUrl,
        taskId,
        size,
        currentSize,
        localPath,
        localUpdateTime,
        MD5,
        taskStartTime,
        error,
        upSrvFilePath,
        scanFinished,
        sourceLsid,
        showInFinishList,
        thumbnailUrl,
        HASH,
        notifyFlag,
        sessionId,
        localStamp = 100,  // the numbers from 100 on are only for the library
        askedAt,
    };

    // --- Tasks: writes ---

    // Adds a row for the task and returns the row's id, or -1 on failure. If a row has the task's lsid already, it
    // returns the id of that row and changes nothing. If the row of a stopped task with the same name is in the way
    // (see deDuplicateSubTask()), the new row replaces it.
    int add(CloudFileBasePtr task);

    // These members change rows. A QDateTime is stored in seconds. If a field is unknown, they write nothing and return
    // false. They also return false if a statement fails, but true if the task has no row.
    bool modifyStatus(int id, int status);
    bool modify(int id, int field, const QVariant& value);
    bool modify(const QString& lsid, int field, const QVariant& value);
    bool modify(const QString& lsid, const QVector<QPair<int, QVariant>>& values);
    bool modifyAll(const QVector<QString>& lsids, int field, const QVariant& value);
    bool modifyAll(const QVector<QString>& lsids, const QVector<QPair<int, QVariant>>& values);
    bool modifyPidByPlsid(QVector<int>& ids, int pid);  // sets the pid of all these rows, or of none
    // Writes the record's current values of these fields into the row that has its lsid.
    bool store(const CloudFileBase& task, const QVector<int>& fields);

    bool del(int id);
    bool del(const QString& lsid);

    // --- Tasks: reads ---

    // Returns the account's tasks.
    // - With newestFirst: all of them, the newest first, or none if one can't be read.
    // - Otherwise: all that can be read, in the order in which they were added.
    //
    // A record for which the filter returns false is left out. No lock is held while the filter runs.
    using Filter = std::function<bool(CloudFileBasePtr)>;
    QVector<CloudFileBasePtr> getDownUpTaskList(int accountId, Filter filter, bool newestFirst);
    int getDownUpTaskCount(int accountId);
    // Returns files of the top folder `rootLsid`: first those that run, then those that wait, then those that are
    // pausing, paused or failed. It returns at most `limit` files, and sets `total` to the number of all such files.
    QVector<CloudFileBasePtr> getTransferChildrenPageBySourceLsid(int accountId, const QString& rootLsid, bool isUpload,
                                                                  int limit, int& total);

    // Return an earlier task with this local path, or a record with the id -1. The first function prefers tasks of
    // `batch`. The second one only finds tasks that have an id at the service. The caller has to check the task: it may
    // be a download or a file, or belong to another account.
    QSharedPointer<CloudFolder> getFolderByLocalePath(const QString& path, const QString& batch);
    QSharedPointer<CloudFolder> getFolderByLocalePathWithSid(const QString& path);

    // Returns the download tasks of all accounts that have this local path, also those of the mounted drive.
    QVector<CloudFileBasePtr> getDownloadsAt(const QString& path);

    // --- Tasks: upkeep ---

    // Makes unique indexes, so that a file or folder in a folder task can't have two rows. If one has several already,
    // only the oldest row stays.
    void deDuplicateSubTask();
    // Repairs tasks of older versions: changes the size of top folders, and of some others, from 0 to -1 ("unknown").
    bool updateDownUpTaskListFolderSize();
    // Returns how many tasks of a batch have no id at the service yet, or -1 on failure.
    int getChildFileUnFinishTaskNum(const QString& batch);

    // --- Deleted tasks ---

    int addDelHistory(CloudFileBasePtr task, bool lookFirst);   // as TaskTable::add()
    int addDelHistory(const QVector<CloudFileBasePtr>& tasks);  // 1 if all were stored, else 0
    QSharedPointer<CloudFolder> getFolderByDelHistoryLocalePath(const QString& path);

    // --- Tasks of the mounted drive ---

    int addMount(CloudFileBasePtr task, bool lookFirst);              // as TaskTable::add()
    QVector<CloudFileBasePtr> getMountDownUpTaskList(int accountId);  // newest first
    bool delMount(int id);
    bool delMount(const QString& lsid);
    bool modifyMount(int id, int field, const QVariant& value);
    bool storeMount(const CloudFileBase& task, const QVector<int>& fields);  // writes the record's current values
    bool modifyMountStatus(int id, int status);
    bool modifyMountPidByPlsid(QVector<int>& ids, int pid);  // sets the pid of all these rows, or of none
    QSharedPointer<CloudFolder> getMountFolderByLocalePath(const QString& path, const QString& batch);
    // Always returns a record with id -1, as the mounted drive keeps no deleted tasks.
    QSharedPointer<CloudFolder> getMountFolderByDelHistoryLocalePath(const QString& path);

    // --- Checkpoints of sliced transfers ---

    // A slice is found by its task's lsid and its partIndex. Functions for a list of slices write all of them or none.
    // Exception: if some changes to a list of upload slices fail, the others are kept, and the result is false.
    bool addSliceDownloadInfo(const SliceDownloadInfo& slice);
    bool addSliceDownloadInfo(const QVector<SliceDownloadInfo>& slices);
    bool deleteSliceDownloadInfo(const QString& lsid);
    bool deleteSliceDownloadInfo(const QString& lsid, int partIndex);
    bool modifySliceDownloadInfo(const SliceDownloadInfo& slice);
    bool modifySliceDownloadInfo(const QVector<SliceDownloadInfo>& slices);
    bool flushSliceDownloadProgress(const QVector<SliceDownloadInfo>& slices);
    bool fetchSliceDownloadInfo(const QString& lsid, int partIndex, SliceDownloadInfo& slice);
    bool fetchSliceDownloadInfo(const QString& lsid, QVector<SliceDownloadInfo>& slices);  // sorted by partIndex

    bool addSliceUploadInfo(const SliceUploadInfo& slice);
    bool addSliceUploadInfo(const QVector<SliceUploadInfo>& slices);
    bool deleteSliceUploadInfo(const QString& lsid);
    bool deleteSliceUploadInfo(const QString& lsid, int partIndex);
    bool modifySliceUploadInfo(const SliceUploadInfo& slice);
    bool modifySliceUploadInfo(const QVector<SliceUploadInfo>& slices) { return flushSliceUploadProgress(slices); }
    bool flushSliceUploadProgress(const QVector<SliceUploadInfo>& slices);
    bool updateSliceUploadUrl(const QVector<SliceUploadInfo>& slices);
    bool fetchSliceUploadInfo(const QString& lsid, int partIndex, SliceUploadInfo& slice);
    bool fetchSliceUploadInfo(const QString& lsid, QVector<SliceUploadInfo>& slices);  // sorted by partIndex

    // --- Skins ---

    // A skin is found by its skinId. Members that change a skin also return true if it has no row.
    int addChangeSkinInfo(ChangeSkinInfo& skin);                           // returns the row's id, or -1
    bool addChangeSkinInfo(const QVector<ChangeSkinInfo>& skins);          // if some fail, the others are stored
    bool modifyChangeSkinInfo(const ChangeSkinInfo& skin);                 // changes only what comes from the service
    bool modifyChangeSkinInfoBarringh5Status(const ChangeSkinInfo& skin);  // changes all but h5State and configInfo
    bool modifyChangeSkinStatus(const QString& skinId, int h5State);
    bool modifyChangeSkinZipComplete(const QString& skinId, const QString& skinPath, int isZipComplete,
                                     QString configInfo);
    bool modifyChangeSkinIsPush(const QString& skinId, int isPush);
    // These append to `skins`. If they fail, they append nothing.
    bool fetchChangeSkinInfo(QVector<ChangeSkinInfo>& skins);
    bool fetchChangeSkinInfoByStatus(QVector<ChangeSkinInfo>& skins, int h5State);  // the records get no Id

    // --- Deferred writes ---

    // Queues a write, which runs after the next excTask() or in writeQueued(). Writes run in the order of queueing,
    // many in one transaction. When the store is destroyed or the process ends, it tries to write what is left.
    //
    // A write that throws is undone. The other writes of its transaction are kept, but may run several times. So if a
    // write changes something in memory, it must do no harm to repeat this change.
    void addTask(std::function<void()> write);
    // Starts writing what is queued, on another thread, and returns at once.
    void excTask() { m_deferred->handOver(); }
    // Runs all writes that were queued before this call, and waits for those that another thread is running. Returns
    // false if the database can't take them, or if a deferred write has called this. Never call it within a
    // transaction: the writes of the other thread would wait for the transaction, and this call for them.
    bool writeQueued();

protected:
    CloudDiskDb();
    virtual ~CloudDiskDb();
    // Locks the database file before Singleton locks its mutex. Otherwise two threads could block each other for ever:
    // - one creates this store: it has the mutex and needs the file;
    // - the other first uses this store within a transaction of CloudDb: it has the file and needs the mutex.
    static FileLock lockForCreation() { return holdFile(QStringLiteral("clouddb"), QStringLiteral("..")); }

    void tableAndField(int field, QString& column);  // stores the column's name in `column`, or "" if there is none

private:
    bool bringTablesUpToDate();
    void repairUploadSlices();
    void learnSourceLsids();
    int idOf(const QString& lsid);
    static void writeAtProcessEnd();

    const std::shared_ptr<DeferredWrites> m_deferred;
    // False if the unique index over the lsid is missing, because several rows have the same lsid or the local disk had
    // no room for the index. Then add() looks for the lsid before it adds a row.
    std::atomic<bool> m_lsidsAreUnique{false};
};

// Like instance() of other singletons, with one exception: destroy() runs the deferred writes that are left. In these
// writes, instance() still returns the store that is being destroyed. Otherwise it would create a new one.
template <>
CloudDiskDb* Singleton<CloudDiskDb>::instance();

extern template class Singleton<CloudDiskDb>;
