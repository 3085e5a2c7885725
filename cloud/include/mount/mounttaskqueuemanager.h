#pragma once
// Where the mounted drive's tasks wait for its loops: ids of files to go up, of files to come down, of folders. Who
// takes one asks for the task's run: an id may come twice or late.
//
// Every queue and list has a lock of its own, a leaf. The stop flags are the task book's gates: what is at work lets go,
// too, and whoever makes many tasks asks the flag in between.
#include <QList>
#include <QMutex>
#include <QVector>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/records/blockdata.h"
#include "core/singleton.h"
#include "schedule/blockingtaskqueue.h"

class CLOUD_API MountTaskQueueManager : public Singleton<MountTaskQueueManager> {
    friend class Singleton<MountTaskQueueManager>;

public:
    // ---- files to go up ----
    void pushUploadTask(int id);
    void pushUploadTasks(QList<int> ids);
    int takeUploadTask();  // waits for one
    bool isUploadQueueEmpty() const;
    int uploadQueueSize() const;
    bool containsTask(int id) const;
    void removeUploads(const QVector<int>& ids);
    void clearUploadQueue();

    // ---- files to come down ----
    void pushDownloadTask(int id);
    void pushDownloadTasks(QList<int> ids);
    int takeDownloadTask();
    bool isDownloadQueueEmpty() const;
    bool containsDownloadTask(int id) const;
    void removeDownloads(const QVector<int>& ids);
    void clearDownloadQueue();

    // ---- folders of both directions ----
    void pushNonUpDownTask(int id);
    void pushNonUpDownTasks(QList<int> ids);
    int takeNonUpDownTask();
    bool isNonUpDownQueueEmpty() const;

    // ---- stops ----
    void setUploadStopped(bool isStopped);
    bool isUploadStopped() const;
    void setDownloadStopped(bool isStopped);
    bool isDownloadStopped() const;
    void addStopUploadKey(QString seqNo);  // of a stopped batch
    QVector<QString> stopUploadKeys() const;
    void clearStopUploadKeys();

    // ---- local folders without a task, for which files wait ----
    void addBlockRepairRequest(BlockData request);  // one for each folder
    QVector<BlockData> blockRepairRequests() const;
    QVector<BlockData> takeBlockRepairRequests();
    void clearBlockRepairRequests();

    // ---- for the loops ----
    // The next id without waiting, 0 when there is none.
    int takeUploadNow();
    int takeDownloadNow();
    int takeFolderNow();

    struct Bells {
        Bell uploads, downloads, folders, repairs;
    } bells;

protected:
    MountTaskQueueManager() = default;
    ~MountTaskQueueManager() = default;

private:
    BlockingTaskQueue m_uploads, m_downloads, m_folders;

    mutable QMutex m_keyMutex;
    QVector<QString> m_stopKeys;

    mutable QMutex m_requestMutex;
    QVector<BlockData> m_requests;
};
