#pragma once
// A worker loop for the disk's transfer tasks (schedule/workerloop.h), and the functions that work on a single task.
//
// The loops don't transfer files. The queue of uploads and that of downloads have threads for this
// (base/async/turns.h). For each file, such a thread creates a short-lived object of this class and calls one of its
// functions.
//
// The functions that transfer a file or make a folder take the task's run (cache/taskrun.h).
#include <QSharedPointer>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "base/async/guarded.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskrun.h"
#include "schedule/workerloop.h"

class CLOUD_API TaskProcessThread : public WorkerLoop {
    Q_OBJECT

public:
    enum Type { OtherTasks = 0, Uploads = 1, Downloads = 2, FolderRepairs = 3, Scans = 8 };
    using FilePtr = QSharedPointer<CloudFileBase>;
    using Files = QVector<QSharedPointer<CloudFileBase>>;
    using Notice = std::function<bool(QString localPath, QString name, int errorCode)>;

    explicit TaskProcessThread(int threadType, QObject* parent = nullptr);
    ~TaskProcessThread() override;

    // ---- this loop's pause and its current task ----
    void setPaused(bool paused);
    bool isPaused() const { return m_paused.loadAcquire() != 0; }
    QString currentTaskKey() const { return m_currentTaskKey.get(); }

    // ---- may a task run? ----
    enum class CanRun { Run, WaitForFolder, Settled };  // Settled: stopped or failed, nothing to do
    int handleTask(QSharedPointer<CloudFileBase> task);
    bool canRunTask(QSharedPointer<CloudFileBase> task, int& code);  // false: the task must wait for its folder
    CanRun mayRun(const QSharedPointer<CloudFileBase>& task, int& code);
    static bool isFinalCodeGroup1(int code);
    static bool isFinalCodeGroup2(int code);
    static bool isFinalCodeGroup3(int code);
    void markDownloadFinished(QSharedPointer<CloudFileBase> task, bool setFinished);
    void markTaskFailed(QSharedPointer<CloudFileBase> task, qint64 error, bool markStage);
    void markChildUploadsFailed(QSharedPointer<CloudFileBase> folder, qint64 error);
    bool isUploadDeleted(QSharedPointer<CloudFileBase> task);
    bool isUploadStopped(QSharedPointer<CloudFileBase> task);
    static QString uploadRootKey(const QSharedPointer<CloudFileBase>& task);
    static bool isSmallUploadTask(const QSharedPointer<CloudFileBase>& task);

    // ---- uploads: files from the queue, alone or many with one request ----
    static bool isCreatedWithOthers(const CloudFileBase& task);
    void beginUpload(const QString& key);
    void upHandle();
    void excUpHandle(QSharedPointer<CloudFileBase> task);
    void uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>& tasks);
    void handleUploadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                       QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                       QVector<QSharedPointer<CloudFileBase>>& failed);
    void sendAhead(const QVector<TaskRunPtr>& runs);

    // ---- uploads: one file ----
    int upload(QSharedPointer<CloudFileBase> task);
    void afterUploadComplete(QSharedPointer<CloudFileBase> task, qint64 error, bool skipH5Push,
                             std::function<bool(QString, QString, int)> notice);
    // Tells the host how an upload has ended, unless it was paused or stopped, or goes on. Logs errors.
    void tellEndedUpload(const QSharedPointer<CloudFileBase>& task, qint64 error, cloudcore::Ending ending,
                         bool skipH5Push);

    // ---- downloads: files from the queue, alone or many with one request ----
    void beginDownload(const QString& key);
    void downHandle();
    void downloadBatchFiles(QVector<QSharedPointer<CloudFileBase>> tasks);
    void handleDownloadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                         QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                         QVector<QSharedPointer<CloudFileBase>>& failed);
    void fetchTogether(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    void excDownHandle(QSharedPointer<CloudFileBase> task);

    // ---- downloads: one file or folder ----
    int download(QSharedPointer<CloudFileBase> task);
    int createLocalDir(QSharedPointer<CloudFileBase> task);

    // ---- folders at the service ----
    int createCloudDirThenUpload(QSharedPointer<CloudFileBase> task);
    int createCloudDir(QSharedPointer<CloudFileBase> task);
    void wakeUpWaitForCloudDirChildren(const QString& folderLsid, bool parentFailed);

    // ---- repairs: uploads wait for a folder, but no task makes it ----
    void runBlockRepairPass();
    void generateFolderTask(QString blockLocalPath, QString seqNo, QString parentLsid);
    bool requestBlockFolderRepair(QSharedPointer<CloudFileBase> task, const char* reason);
    static QString parentLocalPath(const QString& path);

    // ---- the next folder from the queue ----
    void nonUpDownHandle();

    // ---- scans ----
    void scanHandle();

private:
    Duty duty() override;
    // Takes the runs of files from this line, and marks them as running. Leaves out files that were paused or stopped.
    static QVector<TaskRunPtr> beginAll(cloudcore::Direction direction, const Files& tasks);
    void setCurrentTaskKey(const QString& key) { m_currentTaskKey.set(key); }
    void park(const TaskRunPtr& run);                  // the task waits until the service has its folder
    void settleOrphans(const QVector<QString>& keys);  // has the folder of parked tasks made, or lets the tasks fail

    const int m_threadType;
    QAtomicInt m_paused{1};
    bool m_hasNoResult = false;  // true: the host gets no result now, because it comes later or the task was deleted
    bool m_isClassic = false;    // upload() has used the classic API, or couldn't find out which one to use
    cloudcore::Guarded<QString> m_currentTaskKey;
};

CLOUD_API bool isSmallDownloadTask(const QSharedPointer<CloudFileBase>& task);  // it needs no slices
