#pragma once
// The counters in the record of a top folder (base/records/cloudfolder.h), such as the number of failed files.
//
// The task book updates them when it changes a task. A host that writes to a task's record itself has to call a
// function such as onTaskStatusChanged(), so that the book counts this task again. Any thread may call any member.
#include "base/api.h"
#include "base/records/cloudfolder.h"

class CLOUD_API FolderStatsCounter {
public:
    // The state in which a top folder counts a file.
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
    static QSharedPointer<CloudFolder> rootFolderOf(const QSharedPointer<CloudFileBase>& task);  // top folder, or null
    static void addToCounter(const QSharedPointer<CloudFolder>& root, int kind, int delta);
    static qint64 taskFinishedBytes(const QSharedPointer<CloudFileBase>& task);
    static bool isFileTask(const QSharedPointer<CloudFileBase>& task);
    static bool hasFixedTotalSize(const QSharedPointer<CloudFolder>& root) { return root && root->fixedTotalSize > 0; }
    static bool isFinishedUploadRoot(const QSharedPointer<CloudFolder>& root);
};

// While this object exists, the top folder counts the file as being prepared: hashed, or waiting for an upload address.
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
