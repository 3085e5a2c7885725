#pragma once
// The transfer tasks of the disk (personal disk, families, groups, safe box) for the account that is logged in.
//
// Callers find a task by its lsid or by the id of its row. They may read the record, but change it only through this
// class, which also updates the counters and the table. A new task has its lsid at once, but gets its id when its row
// is written.
//
// The tasks are in a task book (cache/taskbook.h), which decides who may work on them. Any thread may call any member.
// No member throws. Filters of callers are called without a lock.
#include <QList>
#include <QVariant>
#include <functional>
#include <memory>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskstore.h"
#include "core/singleton.h"
#include "db/clouddiskdb.h"

class CLOUD_API CloudDiskCache : public TaskStore, public Singleton<CloudDiskCache> {
    friend class Singleton<CloudDiskCache>;

public:
    using FilePtr = QSharedPointer<CloudFileBase>;
    using Filter = std::function<bool(QSharedPointer<CloudFileBase>)>;

    // ---- lookups ----
    QSharedPointer<CloudFile> getCloudFileByLsid(const QString& lsid) const;
    QSharedPointer<CloudFolder> getCloudFolderByLsid(const QString& lsid) const;
    void setSeqNo(const QString&) {}  // has no effect: each request passes its own batch number
    // Writes the rows of a request's new tasks through to the local disk, so that a power cut can't undo them.
    // Unfinished tasks that were removed from the book meanwhile lose their rows again.
    void keepRequested(const QVector<CloudFileBasePtr>& tasks);
    void clearAll();  // forgets all tasks; their rows stay
    bool isRestoring() const;
    int restoreProgress() const;
    void setRestoreProgress(int value);

    // ---- the batch numbers (seqNo) of requests that are still adding tasks ----
    void addUploadTaskSeqNo(const QString& seqNo);
    void removeUploadTaskSeqNo(const QString& seqNo);
    bool hasUploadTaskSeqNo() const;
    void addDownloadTaskSeqNo(const QString& seqNo);
    void removeDownloadTaskSeqNo(const QString& seqNo);
    bool hasDownloadTaskSeqNo() const;

    // ---- making tasks ----
    // `era` is the era of the request or scan that makes the task. If this era is over, a new task isn't added to the
    // book. makeUploadNode() then returns null, but makeBlockUploadNode() still returns the record.
    // flag: makeUploadNode() also stores the row, a little later. Otherwise the caller has to store it.
    QSharedPointer<CloudFileBase> makeUploadNode(const QString& plsid, const QString& localPath, const QString& psid,
                                                 int businessType, const QString& seqNo,
                                                 const QString& serverParentPath, const QString& businessRootSid,
                                                 const QString& upSrvFilePath, const QString& sourceLsid, bool flag,
                                                 int notifyFlag, const QString& dynamicId, cloudcore::Era era = {});
    QSharedPointer<CloudFileBase> makeBlockUploadNode(int pid, const QString& lsid, const QString& plsid,
                                                      const QString& localPath, const QString& psid, int businessType,
                                                      const QString& seqNo, const QString& serverParentPath,
                                                      const QString& businessRootSid, const QString& sourceLsid,
                                                      cloudcore::Era era = {});
    int add(QSharedPointer<CloudFileBase> node, bool flag, bool immediate, cloudcore::Era era = {});
    bool addCache(QSharedPointer<CloudFileBase> node, cloudcore::Era era = {});
    void addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& nodes);

    // ---- changing and removing ----
    using TaskStore::modify;
    int modify(int id, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate);
    int modifyAll(const QVector<int>& ids, CloudDiskDb::Field field, const QVariant& value);
    int modifyAll(const QList<QString>& lsids, CloudDiskDb::Field field, const QVariant& value);
    bool deleteCache(int id);
    bool deleteCache(const QString& lsid);
    void deleteDB(int id);
    void deleteDB(const QVector<int>& ids);
    void deleteDB(const QString& lsid);
    void deleteDB(const QVector<QString>& lsids);
    int remove(int id);
    int remove(const QString& lsid);
    int delFinishList(int id) { return remove(id), 0; }
    int delFinishList(const QVector<int>& ids) { return deleteDB(ids), 0; }
    int delDownloadList(int id) { return remove(id), 0; }
    int delDownloadList(const QVector<int>& ids) { return deleteDB(ids), 0; }
    int delTransferList(const QString& lsid) { return remove(lsid), 0; }
    int delTransferList(const QVector<QString>& lsids) { return deleteDB(lsids), 0; }

    // ---- finding tasks by their folder, file or path ----
    struct ChildGroup {
        QList<QString> waiting, running;
    };
    QList<QString> getChildsByLsid(const QString& lsid, bool includeFolders, const Filter& filter) const;
    QVector<int> getChildsById(int accountId, int id, bool includeFolders, const Filter& filter) const;
    ChildGroup getChildsByLsidMulti(const QString& lsid, bool includeFolders) const;
    QVector<QSharedPointer<CloudFolder>> statsRootFolders() const { return m_book.rootFolders(); }
    QVector<int> getListByPid(int accountId, int pid) const;
    bool isDownInCache(QSharedPointer<CloudFileBase>& task) const;
    QSharedPointer<CloudFileBase> getDownTaskInCache(int pid, const QString& name, const QString& sid) const;
    QSharedPointer<CloudFileBase> getDownTaskInCache(const QString& plsid, const QString& name,
                                                     const QString& sid) const;
    void updateCacheByPath(QSharedPointer<CloudFileBase> task);
    void deleteCacheByPath(QSharedPointer<CloudFileBase> task);
    QSharedPointer<CloudFileBase> findCacheByPath(int accountId, const QString& localPath, const QString& seqNo) const;
    QSharedPointer<CloudFileBase> getUpTaskInCache(int accountId, const QString& localPath, const QString& seqNo) const;

    // ---- state and size of folders, from the tasks below them ----
    void updateDownloadStatus(QSharedPointer<CloudFileBase> task);
    void updateUploadStatus(QSharedPointer<CloudFileBase> task);
    void setUpdateStatusTimeout(const QString& lsid, unsigned int seconds, std::function<void()> callback);
    void clearUpdateStatusTimeout(const QString& lsid);
    void calcuSizeRecurce(QSharedPointer<CloudFileBase> task, qint64& current, qint64& total) const;
    qint64 calcuCurrentSizeRecurce(QSharedPointer<CloudFileBase> task) const;
    qint64 calcuUploadFinishSizeRecurce(QSharedPointer<CloudFileBase> task) const;

    // ---- the account ----
    int refreshAccount(int accountId, const QString& accountName);  // loads its tasks from their rows; returns 0

    // ---- lists and pages; startIndex counts from 1 ----
    QVector<int> uploadList(int accountId, bool flag, bool skipErrored) const;
    QVector<int> downloadList(int accountId) const;
    QVector<int> finishList(int accountId) const;
    QVector<int> finishListClear(int accountId) const;
    bool delDirNode(int accountId) const;
    // Returns whether the same file is already being downloaded, or its download is paused or has failed. Then `task`
    // gets the id, lsid and status of that download.
    bool isInDowning(QSharedPointer<CloudFileBase> task) const;
    int activeUploadFileCountForLimit(int accountId) const {
        return m_book.topSums(accountId, cloudcore::Direction::Up).limited;
    }
    QVector<int> uploadListNew(int accountId, int parentId) const;
    QVector<QString> uploadListNew(int accountId, const QString& parentLsid) const;
    QVector<int> downloadListNew(int accountId, int parentId) const;
    QVector<QString> downloadListNew(int accountId, const QString& parentLsid) const;
    QVector<int> finishListNew(int accountId, int parentId) const;
    QVector<QString> finishListNew(int accountId, const QString& parentLsid) const;
    QVector<QString> uploadListPageNew(int accountId, const QString& rootLsid, int startIndex, int count, int& total);
    QVector<QString> downloadListPageNew(int accountId, const QString& rootLsid, int startIndex, int count, int& total);

protected:
    CloudDiskCache();
    virtual ~CloudDiskCache();

private:
    int addRow(const CloudFileBasePtr& task) override { return CloudDiskDb::instance()->add(task); }
    bool storeRow(const CloudFileBase& task, const QVector<int>& fields) override;
    bool storeAlike(const QVector<CloudFileBasePtr>& tasks, const Values& values) override;
    bool removeRow(const QString& lsid) override { return CloudDiskDb::instance()->del(lsid); }
    bool removeRow(int id) override { return CloudDiskDb::instance()->del(id); }
    void queue(const TaskQueues::Ready& ready) override { TaskQueues::current().queue(ready); }

    QVector<FilePtr> tasksOf(int accountId, const Filter& note);
    QVector<QString> transferListPage(int accountId, const QString& rootLsid, int startIndex, int count, bool isUpload,
                                      int& total);
    QVector<QString> firstPageFromRows(const CloudFolder& root, int count, bool isUpload, int& total);

    struct State;  // what isn't in the book, such as the progress of loading
    const std::unique_ptr<State> m_state;
};
extern template class Singleton<CloudDiskCache>;

QString newTaskLsid();  // returns 32 lower-case hexadecimal digits
