#pragma once
// The counters that folder tasks at the top carry in their records (base/records/cloudfolder.h).
//
// The task book keeps them in the steps that change a task; these operations make it look at a task again, so
// that a record which somebody else has written is counted right. Counting twice changes nothing. Any thread.
#include "base/api.h"
#include "base/records/cloudfolder.h"

class CLOUD_API FolderStatsCounter {
public:
    // What a file task counts as in its root.
    enum Kind { Waiting = 0, Finished = 1, Failed = 2, Paused = 3, Downloading = 4, Uploading = 5 };

    static void onTaskAdded(const QSharedPointer<CloudFileBase>& task);
    static void onTaskRemoved(const QSharedPointer<CloudFileBase>& task);
    static void onTaskStatusChanged(const QSharedPointer<CloudFileBase>& task);
    static void refreshFinishedSize(const QSharedPointer<CloudFileBase>& task);
    static void applySizeDelta(const QSharedPointer<CloudFileBase>& task, qint64 oldSize, qint64 newSize);
    static void retainStats(const QSharedPointer<CloudFileBase>& task);
    static void releaseStats(const QSharedPointer<CloudFileBase>& task);
    static void aggregateAll();
    static void aggregateRoot(const QSharedPointer<CloudFolder>& root);
    static void recountChildren(const QSharedPointer<CloudFolder>& root);

    static int classifyStatus(int status, qint64 error);
    static QSharedPointer<CloudFolder> rootFolderOf(const QSharedPointer<CloudFileBase>& task);  // null: none
    static void addToCounter(const QSharedPointer<CloudFolder>& root, int kind, int delta);
    static qint64 taskFinishedBytes(const QSharedPointer<CloudFileBase>& task);
    static bool isFileTask(const QSharedPointer<CloudFileBase>& task);
    static bool hasFixedTotalSize(const QSharedPointer<CloudFolder>& root) { return root && root->fixedTotalSize > 0; }
    static bool isFinishedUploadRoot(const QSharedPointer<CloudFolder>& root);
};

// While it lives, the task counts as being prepared (hashed, asking for an address) in its root.
class FolderStatsHold {
public:
    explicit FolderStatsHold(const QSharedPointer<CloudFileBase>& task) : m_task(task) {
        FolderStatsCounter::retainStats(m_task);
    }
    ~FolderStatsHold() { FolderStatsCounter::releaseStats(m_task); }
    FolderStatsHold(const FolderStatsHold&) = delete;
    FolderStatsHold& operator=(const FolderStatsHold&) = delete;

private:
    const QSharedPointer<CloudFileBase> m_task;
};
