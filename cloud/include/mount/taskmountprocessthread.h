#pragma once
// A worker loop for the mounted drive's tasks (schedule/workerloop.h), and the functions that work on a single task.
//
// The loops for files transfer nothing themselves. While one is enabled, the threads of its queue may take files
// (mount/mounttaskqueuemanager.h).
#include <QHash>
#include <QSharedPointer>
#include <atomic>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskrun.h"
#include "schedule/workerloop.h"

class CLOUD_API TaskMountProcessThread : public WorkerLoop {
    Q_OBJECT

public:
    enum Type { Folders = 4, Uploads = 5, Downloads = 6, FolderRepairs = 7 };
    using FilePtr = QSharedPointer<CloudFileBase>;

    explicit TaskMountProcessThread(int threadType, QObject* parent = nullptr);
    ~TaskMountProcessThread() override;

    int threadType() const { return m_threadType; }
    int currentTaskId() const { return m_currentTaskId; }  // -1: none
    void setEnabled(bool isEnabled);                       // false: it takes no new tasks
    bool isEnabled() const { return m_isEnabled; }

    // ---- any task ----
    void dispatchTask(QSharedPointer<CloudFileBase> task);
    // Returns false if the upload has to wait for its folder. If the folder exists, sets the task's psid to its id.
    bool canRunTask(QSharedPointer<CloudFileBase> task);
    static bool isDirLevelLimitError(int code);
    static bool isSensitiveContentError(int code);
    static bool isInvalidNameError(int code);
    static QString parentFolderPath(const QString& path);

    // ---- files (taskmountprocessthread_files.cpp) ----
    void upHandle();
    int upload(QSharedPointer<CloudFileBase> task);
    void downHandle();
    int download(QSharedPointer<CloudFileBase> task);
    // Tells the host if this batch of downloads has ended. Does so only if addDownLoadSeqNo() was called for the batch.
    static void tellOfBatch(const QString& seqNo);

    // ---- folders (taskmountprocessthread_folders.cpp) ----
    void nonUpDownHandle();
    int createLocalDir(QSharedPointer<CloudFileBase> task);
    int createCloudDir(QSharedPointer<CloudFileBase> task);
    void blockRepairHandle();
    void generateFolderTask(QString path, QString seqNo, QString lsid);

private:
    friend class MountTaskQueueManager;  // the threads of its queues call work() and workTogether()
    Duty duty() override;
    TaskRunPtr takeReady(int id);
    void work(int id);
    void workTogether(int id);
    QVector<TaskRunPtr> takeTogether(int id);
    QVector<TaskRunPtr> begin(const QVector<TaskRunPtr>& runs);
    TaskRunPtr sendTogether(const QVector<TaskRunPtr>& runs);
    int endUpload(const TaskRunPtr& run, qint64 code, bool isTransferred);
    void endSent();
    void park(const TaskRunPtr& run);  // until its folder exists
    bool waitsForNewFolder(const TaskRunPtr& run, qint64 code);

    const int m_threadType;
    std::atomic<int> m_currentTaskId{-1};
    std::atomic<bool> m_isEnabled{true};
    QHash<QString, int> m_looksForFolders;  // how often a folder's missing task was looked for, by the folder's lsid
    QVector<TaskRunPtr> m_sent;             // sent files whose runs this thread still has to end
    bool m_endsLater = false;               // true: endUpload() adds sent files to m_sent
};
