#pragma once
// The queues of the mounted drive: one for uploads, one for downloads and one for folders. They contain the ids of the
// tasks' rows. A queued task may be in work already, or over. So the thread that takes its id asks for the task's run.
//
// The queues for files have threads of their own, which transfer the files. Loops (mount/taskmountprocessthread.h) tell
// when these threads may take files, and another loop makes the folders. setUploadStopped() and setDownloadStopped()
// shut gates of the task book, which also revokes runs. Any thread may call any member.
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
    // ---- files to be uploaded ----
    void pushUploadTask(int id);
    void pushUploadTasks(QList<int> ids);
    int takeUploadTask() { return uploads.take().toInt(); }  // waits for an id
    bool isUploadQueueEmpty() const { return uploads.size() == 0; }
    int uploadQueueSize() const { return uploads.size(); }
    bool containsTask(int id) const { return uploads.contains(QString::number(id)); }
    void removeUploads(const QVector<int>& ids);
    void clearUploadQueue() { uploads.clear(); }

    // ---- files to be downloaded ----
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
    void addStopUploadKey(QString seqNo);  // notes a stopped batch, for hosts that call stopUploadKeys()
    QVector<QString> stopUploadKeys() const { return m_stopKeys.get(); }
    void clearStopUploadKeys() { m_stopKeys->clear(); }

    // ---- requests to make a task for a folder that has none, although uploads wait for it ----
    void addBlockRepairRequest(BlockData request);  // ignores a second one for the same folder
    QVector<BlockData> blockRepairRequests() const { return m_requests.get(); }
    QVector<BlockData> takeBlockRepairRequests() { return m_requests.take(); }
    void clearBlockRepairRequests() { takeBlockRepairRequests(); }

    // ---- for the loops ----
    cloudcore::Turns uploads, downloads;
    int takeFolderNow() { return m_folders.takeNow().toInt(); }  // doesn't wait; 0: there is none

    struct Bells {
        cloudcore::Bell files;  // rings when a loop for files is enabled, disabled or stopped
        cloudcore::Bell folders, repairs;
    } bells;

protected:
    MountTaskQueueManager();
    ~MountTaskQueueManager() = default;

private:
    BlockingTaskQueue m_folders;

    cloudcore::Guarded<QVector<QString>> m_stopKeys;

    cloudcore::Guarded<QVector<BlockData>> m_requests;
};
extern template class Singleton<MountTaskQueueManager>;
