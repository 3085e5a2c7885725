#pragma once
// All transfer tasks of the mounted drive for the current account. The user's lists show files, and folders only if
// they have failed (cache/taskstore.h).
//
// Callers name a task by the id of its row, the task book by its lsid. Any thread may call any member.
#include <QHash>
#include <QMutex>
#include <QVector>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/commonends.h"
#include "cache/taskstore.h"
#include "core/singleton.h"

class CLOUD_API CloudMountCache : public TaskStore, public Singleton<CloudMountCache> {
    friend class Singleton<CloudMountCache>;

public:
    using FilePtr = QSharedPointer<CloudFileBase>;

    // ---- the account ----
    // Exchanges the tasks for those of this account. First waits until no thread works for the former account, but at
    // most ten seconds. The loaded tasks don't begin by themselves: call goOn().
    int refreshAccount(int accountId, QString accountName);
    // Goes on with the account's tasks after a login, and tries failed ones again. Paused tasks stay paused, and tasks
    // with a final error stay failed.
    void goOn();
    void setSeqNo(const QString&) {}  // no effect: each request has its own number

    TaskBook::Keys keysOf(const QVector<int>& ids) const;  // skips unknown ids

    // ---- changes ----
    // Returns 1 if the task is unknown, or if callers must not change this field.
    int modify(int id, CloudDiskDb::Field field, const QVariant& value, bool persist, bool immediately);
    // Here 1 means success: the rows are written. 0: the database refuses for now, and they are written later.
    int modifyAll(QVector<int> ids, CloudDiskDb::Field field, const QVariant& value);
    using TaskStore::modify;  // finds the task by its lsid, and changes more fields
    // Ends the run and writes its outcome. After a success also writes the time, by which finished tasks are sorted.
    // Threads that call this at the same time share one transaction.
    cloudcore::Ending end(const TaskRunPtr& run, qint64 code);
    QVector<cloudcore::Ending> endSent(const QVector<TaskRunPtr>& runs);  // ends several runs with a success

    // ---- making tasks; a task's id stays -1 if its row can't be written, as when the local disk is full ----
    // Returns null if the local file or folder doesn't exist or has a blank name. But if `failure` is an error code,
    // always returns a task, which has failed with it.
    QSharedPointer<CloudFileBase> makeUploadNode(int pid, QString plsid, QString localPath, QString psid,
                                                 int businessType, const QString& seqNo,
                                                 const QString& serverParentPath, const QString& businessRootSid,
                                                 const QString& upSrvFilePath, bool store, cloudcore::Era era = {},
                                                 qint64 failure = 0);
    // Makes the missing task of a folder. If tasks in this folder exist already, they have `lsid` as their plsid, and
    // get the id of the new row as their pid.
    QSharedPointer<CloudFileBase> makeBlockUploadNode(int pid, QString lsid, QString plsid, QString localPath,
                                                      QString psid, int businessType, const QString& seqNo,
                                                      const QString& serverParentPath, const QString& businessRootSid);
    void addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& tasks, cloudcore::Era era = {});
    int add(QSharedPointer<CloudFileBase> task, bool findExisting, cloudcore::Era era = {});
    bool addCache(QSharedPointer<CloudFileBase> task);

    // ---- lists of ids, in the order in which the tasks were made ----
    QVector<int> uploadList(int accountId, bool withFolders, bool onlyClean) const;  // onlyClean: without errors
    QVector<int> downloadList(int accountId) const;
    QVector<int> finishList(int accountId) const;
    QVector<int> finishListClear(int accountId) const { return finishList(accountId); }
    // Deletes nothing. Returns true if no upload runs, is paused or has failed, and no download waits.
    bool delDirNode(int accountId) const;
    // Returns whether an unfinished task already does what this new one would do. Then copies the known task's id, lsid
    // and status to the new one.
    bool isInDowning(QSharedPointer<CloudFileBase> task) const;
    // Counts the downloads of a batch: all of them, and those that have ended with an error or without one. Adds the
    // numbers to the three arguments.
    bool getCacheDownLoadDetailesBySeqNo(const QString& seqNo, int& total, int& failed, int& succeeded) const;

    // ---- deleting tasks with their rows and checkpoints ----
    bool deleteCache(int id);                       // keeps the row
    void deleteAll(const QVector<FilePtr>& tasks);  // also those without a row yet
    void deleteDB(int id);
    void deleteDB(QVector<int> ids);
    int remove(int id);
    int delFinishList(int id);  // only if the task is over
    int delFinishList(const QVector<int>& ids);
    int delDownloadList(int id);
    int delDownloadList(const QVector<int>& ids);
    void clearAll() { m_book.clear(); }  // keeps the rows

    // ---- batches of downloads; seqNo is a batch's number ----
    bool addDownLoadSeqNo(const QString& seqNo);  // call this if the host is to be told when this batch ends
    QVector<QString> getDownLoadSeqNo() const;
    bool hasBatchEnded(const QString& seqNo) const;  // fast, as it is called after each download
    // A request makes its tasks between beginRequest() and endRequest(). Meanwhile its batch can't end. If a requested
    // file or folder has got no task, isWhole is false, and the batch counts as failed in part.
    void beginRequest(const QString& seqNo);
    void endRequest(const QString& seqNo, bool isWhole);
    // Only the first call of takeBatchEnd() after a batch has ended returns true: this caller tells the host. After
    // goOnWithBatch() the batch can end again, and the host is told again.
    void goOnWithBatch(const QString& seqNo);
    bool takeBatchEnd(const QString& seqNo, bool& isWhole);

    int spaceOf(const CloudFileBase& task) const override;  // always MountedPds, even if a page has named another type

protected:
    CloudMountCache();
    ~CloudMountCache() override;

private:
    void load(int accountId);
    QVector<FilePtr> addAll(const QVector<FilePtr>& tasks, cloudcore::Era era);
    void endTogether(const std::vector<CommonEnds::End*>& all);

    int addRow(const CloudFileBasePtr& task) override;
    bool storeRow(const CloudFileBase& task, const QVector<int>& fields) override;
    bool removeRow(const QString& lsid) override;
    bool removeRow(int id) override;
    void queue(const TaskQueues::Ready& ready) override;

    mutable QMutex m_mutex;  // guards the batches
    QVector<QString> m_batches;
    struct Batch {
        int requests = 0;
        bool isWhole = true, isTold = false;
        FilePtr open;  // the unfinished download at which hasBatchEnded() looks first
    };
    mutable QHash<QString, Batch> m_batchesUnderWay;
    CommonEnds m_ends;
};
extern template class Singleton<CloudMountCache>;
