#pragma once
// Every transfer task of the account that is logged in, as shared records, in step with the task table.
//
// This is the face of the task book (cache/taskbook.h), which owns the records and says who may work on what.
// Callers find tasks here, by the id of their row or by their lsid, read the records, and change them through
// here, so that record, counters and table agree. A new task has its lsid at once, its id only when its row is
// written. Any thread may call any member; none throws. Filters that callers pass are called without a lock.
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
    void setSeqNo(const QString&) {}  // each request brings its own
    // The rows of what a request has made, for good; none for what isn't among the tasks any more.
    void keepRequested(const QVector<CloudFileBasePtr>& tasks);
    void clearAll();  // the tasks; what was deleted and the batches under way stay known
    bool isRestoring() const;
    int restoreProgress() const;
    void setRestoreProgress(int value);

    // ---- batches under way ----
    void addUploadTaskSeqNo(const QString& seqNo);
    void removeUploadTaskSeqNo(const QString& seqNo);
    bool hasUploadTaskSeqNo() const;
    void addDownloadTaskSeqNo(const QString& seqNo);
    void removeDownloadTaskSeqNo(const QString& seqNo);
    bool hasDownloadTaskSeqNo() const;

    // ---- making tasks ----
    // The era is that of the request or scan that makes the task; a closed one gives null or 1. Without the flag whoever asks
    // stores the row.
    QSharedPointer<CloudFileBase> makeUploadNode(const QString& plsid, const QString& localPath, const QString& psid,
                                                 int businessType, const QString& seqNo,
                                                 const QString& serverParentPath, const QString& businessRootSid,
                                                 const QString& upSrvFilePath, const QString& sourceLsid, bool flag,
                                                 int notifyFlag, const QString& dynamicId, Era era = {});
    QSharedPointer<CloudFileBase> makeBlockUploadNode(int pid, const QString& lsid, const QString& plsid,
                                                      const QString& localPath, const QString& psid, int businessType,
                                                      const QString& seqNo, const QString& serverParentPath,
                                                      const QString& businessRootSid, const QString& sourceLsid,
                                                      Era era = {});
    int add(QSharedPointer<CloudFileBase> node, bool flag, bool immediate, Era era = {});
    bool addCache(QSharedPointer<CloudFileBase> node, Era era = {});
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

    // ---- what lies below a folder, and what belongs to a path ----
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

    // ---- folders follow their children ----
    void updateDownloadStatus(QSharedPointer<CloudFileBase> task);
    void updateUploadStatus(QSharedPointer<CloudFileBase> task);
    void setUpdateStatusTimeout(const QString& lsid, unsigned int seconds, std::function<void()> callback);
    void clearUpdateStatusTimeout(const QString& lsid);
    void calcuSizeRecurce(QSharedPointer<CloudFileBase> task, qint64& current, qint64& total) const;
    qint64 calcuCurrentSizeRecurce(QSharedPointer<CloudFileBase> task) const;
    qint64 calcuUploadFinishSizeRecurce(QSharedPointer<CloudFileBase> task) const;

    // ---- the account ----
    int refreshAccount(int accountId, const QString& accountName);  // reads its tasks; always 0

    // ---- lists and pages; positions count from 1 ----
    QVector<int> uploadList(int accountId, bool flag, bool skipErrored) const;
    QVector<int> downloadList(int accountId) const;
    QVector<int> finishList(int accountId) const;
    QVector<int> finishListClear(int accountId) const;
    bool delDirNode(int accountId) const;
    bool isInDowning(QSharedPointer<CloudFileBase> task) const;  // then it gets id, lsid and status of that one
    int activeUploadFileCountForLimit(int accountId) const { return m_book.topSums(accountId, Direction::Up).limited; }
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

    struct State;  // the account, the sets, the timeouts; each with a lock of its own
    const std::unique_ptr<State> m_state;
};

QString newTaskLsid();  // 32 lower-case hexadecimal digits
