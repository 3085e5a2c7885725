#pragma once
// Every transfer task of the mounted drive for the account that is logged in, with its folders, in lists that show each file
// (cache/taskstore.h).
//
// Callers know a task by the id of its row, the book by its lsid. Any thread may call any member.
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
    // Waits for what is at work for the one before. The tasks come as they were left, and none begins by itself.
    int refreshAccount(int accountId, QString accountName);
    // What was under way when the process ended goes on, and what has failed is tried again; what a person has paused
    // stays so.
    void goOn();
    void setSeqNo(const QString&) {}  // each request brings its own

    // ---- tasks ----
    TaskBook::Keys keysOf(const QVector<int>& ids) const;  // of those that are known

    // ---- changes; 0 when it is so now, 1 for an unknown task or a field that isn't the caller's ----
    int modify(int id, CloudDiskDb::Field field, const QVariant& value, bool persist, bool immediately);
    int modifyAll(QVector<int> ids, CloudDiskDb::Field field, const QVariant& value);  // 1: all of them are stored
    using TaskStore::modify;  // for drivers, which may change more
    // The run's end, and with a success the time by which lists are in order. Several workers share a transaction.
    Ending end(const TaskRunPtr& run, qint64 code);
    QVector<Ending> endSent(const QVector<TaskRunPtr>& runs);  // of one worker, with a success

    // ---- making tasks; null: there is no such file. Without a row (the disk is full) a task's id stays -1 ----
    // With a failure it comes as failed, whatever there is.
    QSharedPointer<CloudFileBase> makeUploadNode(int pid, QString plsid, QString localPath, QString psid,
                                                 int businessType, const QString& seqNo,
                                                 const QString& serverParentPath, const QString& businessRootSid,
                                                 const QString& upSrvFilePath, bool store, Era era = {},
                                                 qint64 failure = 0);
    // A task under a given lsid; what names it as its parent belongs to it from now on.
    QSharedPointer<CloudFileBase> makeBlockUploadNode(int pid, QString lsid, QString plsid, QString localPath,
                                                      QString psid, int businessType, const QString& seqNo,
                                                      const QString& serverParentPath, const QString& businessRootSid);
    void addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& tasks, Era era = {});
    int add(QSharedPointer<CloudFileBase> task, bool findExisting, Era era = {});
    bool addCache(QSharedPointer<CloudFileBase> task);

    // ---- lists of ids, in the order in which the tasks were made ----
    QVector<int> uploadList(int accountId, bool withFolders, bool onlyClean) const;  // clean: without an error
    QVector<int> downloadList(int accountId) const;
    QVector<int> finishList(int accountId) const;
    QVector<int> finishListClear(int accountId) const { return finishList(accountId); }
    bool delDirNode(int accountId) const;  // whether nothing runs, is held or waits to come down
    // Whether the same content is already on its way to the same place. Then the task gets that one's id, lsid and status.
    bool isInDowning(QSharedPointer<CloudFileBase> task) const;
    // Adds to the counts how many downloads of a batch there are, and how many of them have ended how.
    bool getCacheDownLoadDetailesBySeqNo(const QString& seqNo, int& total, int& failed, int& succeeded) const;

    // ---- deleting: with rows and checkpoints, unless the name says otherwise ----
    bool deleteCache(int id);                       // only here
    void deleteAll(const QVector<FilePtr>& tasks);  // also those without a row yet
    void deleteDB(int id);
    void deleteDB(QVector<int> ids);
    int remove(int id);
    int delFinishList(int id);  // only what has finished
    int delFinishList(const QVector<int>& ids);
    int delDownloadList(int id);
    int delDownloadList(const QVector<int>& ids);
    void clearAll() { m_book.clear(); }  // only here

    // ---- batches whose end a page wants to hear of ----
    bool addDownLoadSeqNo(const QString& seqNo);
    QVector<QString> getDownLoadSeqNo() const;
    bool hasBatchEnded(const QString& seqNo) const;  // asked at each end, so it seldom looks at all tasks
    // A request keeps it open while it makes tasks. What it couldn't make one for has failed, too.
    void beginRequest(const QString& seqNo);
    void endRequest(const QString& seqNo, bool isWhole);
    // An end is told once. Whoever goes on with something of the batch begins another.
    void goOnWithBatch(const QString& seqNo);
    bool takeBatchEnd(const QString& seqNo, bool& isWhole);

    int spaceOf(const CloudFileBase& task) const override;  // one drive, whatever pages write into the record

protected:
    CloudMountCache();
    ~CloudMountCache() override;

private:
    void load(int accountId);
    QVector<FilePtr> addAll(const QVector<FilePtr>& tasks, Era era);
    void endTogether(const std::vector<CommonEnds::End*>& all);

    int addRow(const CloudFileBasePtr& task) override;
    bool storeRow(const CloudFileBase& task, const QVector<int>& fields) override;
    bool removeRow(const QString& lsid) override;
    bool removeRow(int id) override;
    void queue(const TaskQueues::Ready& ready) override;

    mutable QMutex m_mutex;  // guards the rest; a leaf
    QVector<QString> m_batches;
    struct Batch {
        int requests = 0;
        bool isWhole = true, isTold = false;
        FilePtr open;  // a download that was under way when somebody asked last
    };
    mutable QHash<QString, Batch> m_batchesUnderWay;
    CommonEnds m_ends;
};
