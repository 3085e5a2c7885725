#pragma once
// Where the mounted drive's tasks wait: ids of files to go up, of files to come down, of folders. Who takes one asks for
// the task's run: an id may come twice or late.
//
// Files have a line for each direction, whose threads see to them while a loop of that type runs. Folders wait for a loop.
// Every line, queue and list has a lock of its own, a leaf. The stop flags are the task book's gates: what is at work lets go,
// too, and whoever makes many tasks asks the flag in between.
#include <QList>
#include <QVector>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/async/guarded.h"
#include "base/async/turns.h"
#include "base/records/blockdata.h"
#include "core/singleton.h"
#include "schedule/blockingtaskqueue.h"

class CLOUD_API MountTaskQueueManager : public Singleton<MountTaskQueueManager> {
    friend class Singleton<MountTaskQueueManager>;

public:
    // ---- files to go up ----
    void pushUploadTask(int id);
    void pushUploadTasks(QList<int> ids);
    int takeUploadTask() { return uploads.take().toInt(); }  // waits for one
    bool isUploadQueueEmpty() const { return uploads.size() == 0; }
    int uploadQueueSize() const { return uploads.size(); }
    bool containsTask(int id) const { return uploads.contains(QString::number(id)); }
    void removeUploads(const QVector<int>& ids);
    void clearUploadQueue() { uploads.clear(); }

    // ---- files to come down ----
    void pushDownloadTask(int id);
    void pushDownloadTasks(QList<int> ids);
    int takeDownloadTask() { return downloads.take().toInt(); }
    bool isDownloadQueueEmpty() const { return downloads.size() == 0; }
    bool containsDownloadTask(int id) const { return downloads.contains(QString::number(id)); }
    void removeDownloads(const QVector<int>& ids);
    void clearDownloadQueue() { downloads.clear(); }

    // ---- folders of both directions ----
    void pushNonUpDownTask(int id);
    void pushNonUpDownTasks(QList<int> ids);
    int takeNonUpDownTask() { return m_folders.take().toInt(); }
    bool isNonUpDownQueueEmpty() const { return m_folders.isEmpty(); }

    // ---- stops ----
    void setUploadStopped(bool isStopped);
    bool isUploadStopped() const;
    void setDownloadStopped(bool isStopped);
    bool isDownloadStopped() const;
    void addStopUploadKey(QString seqNo);  // of a stopped batch
    QVector<QString> stopUploadKeys() const { return m_stopKeys.get(); }
    void clearStopUploadKeys() { m_stopKeys->clear(); }

    // ---- local folders without a task, for which files wait ----
    void addBlockRepairRequest(BlockData request);  // one for each folder
    QVector<BlockData> blockRepairRequests() const { return m_requests.get(); }
    QVector<BlockData> takeBlockRepairRequests() { return m_requests.take(); }
    void clearBlockRepairRequests() { takeBlockRepairRequests(); }

    // ---- for the loops ----
    Turns uploads, downloads;
    int takeFolderNow() { return m_folders.takeNow().toInt(); }  // without waiting; 0: there is none

    struct Bells {
        Bell files;  // a loop for them is held or let go
        Bell folders, repairs;
    } bells;

protected:
    MountTaskQueueManager();
    ~MountTaskQueueManager() = default;

private:
    BlockingTaskQueue m_folders;

    Guarded<QVector<QString>> m_stopKeys;

    Guarded<QVector<BlockData>> m_requests;
};
