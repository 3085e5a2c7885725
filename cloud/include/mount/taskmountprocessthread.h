#pragma once
// A worker loop of the mounted drive: it sees to ids of one kind. Those of files are in the hands of a line's threads
// (mount/mounttaskqueuemanager.h) while their loop runs.
//
// A task is only worked on with its run (cache/taskrun.h), which tells when a person or a logout has taken it away.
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
    void setEnabled(bool isEnabled);                       // else it takes nothing new
    bool isEnabled() const { return m_isEnabled; }

    // ---- any task ----
    void dispatchTask(QSharedPointer<CloudFileBase> task);
    // Whether an upload may begin: its folder is there, or it will fail at once. The task then knows where it goes.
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
    static void tellOfBatch(const QString& seqNo);  // if all of it has ended, and a page wants to hear of that

    // ---- folders (taskmountprocessthread_folders.cpp) ----
    void nonUpDownHandle();
    int createLocalDir(QSharedPointer<CloudFileBase> task);
    int createCloudDir(QSharedPointer<CloudFileBase> task);
    void blockRepairHandle();
    void generateFolderTask(QString path, QString seqNo, QString lsid);

private:
    friend class MountTaskQueueManager;  // whose lines have their work done
    Duty duty() override;
    TaskRunPtr takeReady(int id);
    void work(int id);
    void workTogether(int id);
    QVector<TaskRunPtr> takeTogether(int id);
    QVector<TaskRunPtr> begin(const QVector<TaskRunPtr>& runs);
    TaskRunPtr sendTogether(const QVector<TaskRunPtr>& runs);
    int endUpload(const TaskRunPtr& run, qint64 code, bool isTransferred);
    void endSent();
    void park(const TaskRunPtr& run);  // until the folder above it is there
    bool waitsForNewFolder(const TaskRunPtr& run, qint64 code);

    const int m_threadType;
    std::atomic<int> m_currentTaskId{-1};
    std::atomic<bool> m_isEnabled{true};
    QHash<QString, int> m_looksForFolders;  // by the keys of those that have no task
    QVector<TaskRunPtr> m_sent;             // by this thread; the next says that others follow before they end
    bool m_endsLater = false;
};
