#pragma once
// The store of the disk client's transfer tasks and of what belongs to them: checkpoints of sliced transfers,
// the mounted drive's tasks, the history of deleted ones, skins. Its file is also that of the classic tree.
//
// Any thread may call any member. Each runs its statements at once and returns when they are done; while
// another thread's transaction is open, it waits. Only the deferred writes run later. Nothing throws:
// failures are false, -1 or an empty result, with a line in the log.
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
    // The columns of a task that callers can change, by number.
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
        localStamp = 100,  // apart from the numbers that the host and its tasks know, as all below
        askedAt,
    };

    // --- Tasks: writes ---

    // The row's id, or -1 when the task isn't stored. One whose lsid has a row already isn't stored again.
    int add(CloudFileBasePtr task);

    // Changing tasks. A time is stored as seconds. False for a field that isn't one (nothing is written then)
    // and for a failed statement; a task that has no row is no failure.
    bool modifyStatus(int id, int status);
    bool modify(int id, int field, const QVariant& value);
    bool modify(const QString& lsid, int field, const QVariant& value);
    bool modify(const QString& lsid, const QVector<QPair<int, QVariant>>& values);
    bool modifyAll(const QVector<QString>& lsids, int field, const QVariant& value);
    bool modifyAll(const QVector<QString>& lsids, const QVector<QPair<int, QVariant>>& values);
    bool modifyPidByPlsid(QVector<int>& ids, int pid);  // all of them or none
    // Writes what the record holds now into the row of its lsid.
    bool store(const CloudFileBase& task, const QVector<int>& fields);

    bool del(int id);
    bool del(const QString& lsid);

    // --- Tasks: reads ---

    // The account's tasks: newest first all of them, or none when they can't all be read; else those that can
    // be read, in the order in which they were added. The filter sees each record, without a lock, and drops
    // it by answering false.
    using Filter = std::function<bool(CloudFileBasePtr)>;
    QVector<CloudFileBasePtr> getDownUpTaskList(int accountId, Filter filter, bool newestFirst);
    int getDownUpTaskCount(int accountId);
    // The first files of a folder transfer that are still to be handled, those under way first; total is the
    // number of all of them.
    QVector<CloudFileBasePtr> getTransferChildrenPageBySourceLsid(int accountId, const QString& rootLsid, bool isUpload,
                                                                  int limit, int& total);

    // What the store knows of a local folder, to use its server id again. Never null; id -1 when there is
    // nothing. It may come from another account, kind or transfer: compare before relying on it.
    QSharedPointer<CloudFolder> getFolderByLocalePath(const QString& path, const QString& batch);
    QSharedPointer<CloudFolder> getFolderByLocalePathWithSid(const QString& path);

    // What every account has downloaded to this place, also from the mounted drive.
    QVector<CloudFileBasePtr> getDownloadsAt(const QString& path);

    // --- Tasks: upkeep ---

    // Sees to it that a folder task can't hold two rows for the same item. Of existing ones the first stays.
    void deDuplicateSubTask();
    bool updateDownUpTaskListFolderSize();  // top folders of size 0 get -1, "unknown"
    // How many tasks of a batch have no server id yet, or -1 when that couldn't be told.
    int getChildFileUnFinishTaskNum(const QString& batch);

    // --- Deleted tasks ---

    int addDelHistory(CloudFileBasePtr task, bool lookFirst);   // the row's id, or -1
    int addDelHistory(const QVector<CloudFileBasePtr>& tasks);  // 1 when every one was stored, else 0
    QSharedPointer<CloudFolder> getFolderByDelHistoryLocalePath(const QString& path);

    // --- Tasks of the mounted drive ---

    int addMount(CloudFileBasePtr task, bool lookFirst);              // the row's id, or -1
    QVector<CloudFileBasePtr> getMountDownUpTaskList(int accountId);  // newest first
    bool delMount(int id);
    bool delMount(const QString& lsid);
    bool modifyMount(int id, int field, const QVariant& value);
    bool storeMount(const CloudFileBase& task, const QVector<int>& fields);  // as the record has them
    bool modifyMountStatus(int id, int status);
    bool modifyMountPidByPlsid(QVector<int>& ids, int pid);  // all of them or none
    QSharedPointer<CloudFolder> getMountFolderByLocalePath(const QString& path, const QString& batch);
    // The mounted drive keeps no history: always a record with id -1.
    QSharedPointer<CloudFolder> getMountFolderByDelHistoryLocalePath(const QString& path);

    // --- Checkpoints of sliced transfers ---

    // A slice is found by its task's lsid and its partIndex. Lists are written as a whole or not at all, but
    // a list of changes to an upload keeps what could be written, and gives false when something couldn't.
    bool addSliceDownloadInfo(const SliceDownloadInfo& slice);
    bool addSliceDownloadInfo(const QVector<SliceDownloadInfo>& slices);
    bool deleteSliceDownloadInfo(const QString& lsid);
    bool deleteSliceDownloadInfo(const QString& lsid, int partIndex);
    bool modifySliceDownloadInfo(const SliceDownloadInfo& slice);
    bool modifySliceDownloadInfo(const QVector<SliceDownloadInfo>& slices);
    bool flushSliceDownloadProgress(const QVector<SliceDownloadInfo>& slices);
    bool fetchSliceDownloadInfo(const QString& lsid, int partIndex, SliceDownloadInfo& slice);
    bool fetchSliceDownloadInfo(const QString& lsid, QVector<SliceDownloadInfo>& slices);  // in their order

    bool addSliceUploadInfo(const SliceUploadInfo& slice);
    bool addSliceUploadInfo(const QVector<SliceUploadInfo>& slices);
    bool deleteSliceUploadInfo(const QString& lsid);
    bool deleteSliceUploadInfo(const QString& lsid, int partIndex);
    bool modifySliceUploadInfo(const SliceUploadInfo& slice);
    bool modifySliceUploadInfo(const QVector<SliceUploadInfo>& slices) { return flushSliceUploadProgress(slices); }
    bool flushSliceUploadProgress(const QVector<SliceUploadInfo>& slices);
    bool updateSliceUploadUrl(const QVector<SliceUploadInfo>& slices);
    bool fetchSliceUploadInfo(const QString& lsid, int partIndex, SliceUploadInfo& slice);
    bool fetchSliceUploadInfo(const QString& lsid, QVector<SliceUploadInfo>& slices);  // in their order

    // --- Skins ---

    // A skin is found by its skinId. Changing one that has no row is no failure.
    int addChangeSkinInfo(ChangeSkinInfo& skin);                           // the row's id, or -1
    bool addChangeSkinInfo(const QVector<ChangeSkinInfo>& skins);          // keeps those that could be stored
    bool modifyChangeSkinInfo(const ChangeSkinInfo& skin);                 // what the service says of it
    bool modifyChangeSkinInfoBarringh5Status(const ChangeSkinInfo& skin);  // also what came of its pack
    bool modifyChangeSkinStatus(const QString& skinId, int h5State);
    bool modifyChangeSkinZipComplete(const QString& skinId, const QString& skinPath, int isZipComplete,
                                     QString configInfo);
    bool modifyChangeSkinIsPush(const QString& skinId, int isPush);
    // These append to the list, and nothing when they fail.
    bool fetchChangeSkinInfo(QVector<ChangeSkinInfo>& skins);
    bool fetchChangeSkinInfoByStatus(QVector<ChangeSkinInfo>& skins, int h5State);  // without their row ids

    // --- Deferred writes ---

    // Queues a write. It runs after the next excTask(), in the order of queueing and together with others in
    // one transaction. A write that throws is undone alone. Destroying the store, or ending the process, runs
    // what is left. When a transaction had to be undone, its writes run again: whatever they do in memory
    // must bear that.
    void addTask(std::function<void()> write);
    // Starts writing what is queued, on another thread, and returns at once.
    void excTask() { deferred->handOver(); }
    // Returns when every write has run that was queued before this call. False when one of them couldn't be
    // written and still waits, and when called by a deferred write. Not within a transaction: the writes that
    // another thread has begun would wait for its end.
    bool writeQueued();

protected:
    CloudDiskDb();
    virtual ~CloudDiskDb();
    // The classic tree may be in a transaction of the same file while it asks for this store.
    static FileLock lockForCreation() { return holdFile(QStringLiteral("clouddb"), QStringLiteral("..")); }

    void tableAndField(int field, QString& column);  // empty for a number that is no Field

private:
    bool bringTablesUpToDate();
    void repairUploadSlices();
    void learnSourceLsids();
    int idOf(const QString& lsid);
    static void writeAtProcessEnd();

    const std::shared_ptr<DeferredWrites> deferred;
    std::atomic<bool> lsidsAreUnique{false};  // by an index; it is missing while rows repeat one, or for want of room
};

// As for every singleton, but a deferred write that asks for the store while destroy() waits for it gets the
// one that is being destroyed.
template <>
CloudDiskDb* Singleton<CloudDiskDb>::instance();
