#pragma once
// The queues of task keys, the worker pools, and what the loops share.
//
// A key on a queue only says that there may be work: whoever takes one asks for the task's run. Whoever takes a key
// out uses it, puts it back, or has found that the task isn't ready. The clear and pause flags are the task
// book's gates. Any thread may call any member; each group of members has a lock of its own, under which nothing
// is called. The object lives as long as the process.
#include <QHash>
#include <QMutex>
#include <QSet>
#include <QSharedPointer>
#include <QStringList>
#include <QVector>
#include <functional>
#include <memory>
#include <vector>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/async/guarded.h"
#include "base/async/threadpool.h"
#include "base/records/blockdata.h"
#include "base/records/cloudfile.h"
#include "cache/taskqueues.h"
#include "core/singleton.h"
#include "schedule/arrival.h"
#include "schedule/blockingtaskqueue.h"
#include "schedule/taskthreadpool.h"
#include "schedule/uploadcompleteparams.h"

class CLOUD_API TaskQueueManager : public Singleton<TaskQueueManager> {
    friend class Singleton<TaskQueueManager>;

public:
    using FilePtr = QSharedPointer<CloudFileBase>;

    // Each is rung after anything that may let the pass of its loop begin or go on: a new key, the end of a transfer,
    // another limit, a gate.
    struct Bells {
        Bell uploads, downloads, otherTasks, scans, repairs;
    };
    Bells bells;

    // ---- queues ----
    void pushUploadTask(const QString& key);
    void pushUploadTasks(const QStringList& keys);
    QString takeUploadTask() { return m_uploadQueue.take(); }
    // Without waiting, empty when there is none. With a root, only its files and those that were queued by themselves.
    QString takeUploadTaskNow(const QString& root = {});
    bool hasUploadOf(const QString& root) const { return m_uploadQueue.containsOf(root); }  // on the queue
    bool isUploadQueueEmpty() const { return m_uploadQueue.isEmpty(); }
    int uploadQueueSize() const { return m_uploadQueue.size(); }
    void pushDownloadTask(const QString& key);
    void pushDownloadTasks(const QStringList& keys);
    QString takeDownloadTask() { return m_downloadQueue.take(); }
    QString takeDownloadTaskNow() { return m_downloadQueue.takeNow(); }
    QString takeSmallDownloadNow();
    bool hasSmallDownload() const;                 // on the queue
    void returnLargeDownload(const QString& key);  // to the front, until there is room for it
    bool isDownloadQueueEmpty() const { return m_downloadQueue.isEmpty(); }
    void pushNonUpDownTask(const QString& key);
    void pushNonUpDownTasks(const QStringList& keys);
    void enqueueNonUpDownFront(const QString& key);
    void enqueueNonUpDownFront(const QStringList& keys);
    QString takeNonUpDownTask() { return m_nonUpDownQueue.take(); }
    QString takeNonUpDownTaskNow() { return m_nonUpDownQueue.takeNow(); }
    bool isNonUpDownQueueEmpty() const { return m_nonUpDownQueue.isEmpty(); }
    bool containsNonUpDownTask(const QString& key) const;
    void removeNonUpDown(const QStringList& keys);
    QString takeScanTask() { return m_scanQueue.take(); }
    QString takeScanTaskNow() { return m_scanQueue.takeNow(); }
    bool isScanQueueEmpty() const { return m_scanQueue.isEmpty(); }
    void removeUploadsByIds(const QVector<int>& ids);
    void removeDownloadsByIds(const QVector<int>& ids);
    void removeNonUpDownByIds(const QVector<int>& ids);
    void removeScanTasksByIds(const QVector<int>& ids);
    void removeUp(const QStringList& keys);
    void removeDown(const QStringList& keys);
    bool isUploading(const QString& key) const;
    bool isDownloading(const QString& key) const;

    // ---- everything at once ----
    bool clearUploadPools();
    bool clearDownloadPools();
    void clearFolderQueues();  // the queues of other tasks and of scans
    int cancelAllUpWaitingTasks();
    int cancelAllDownWaitingTasks();
    bool hasOtherUploadActivity(const QString& key) const;
    bool hasDownloadInFlight() const { return totalActiveDownloads() != 0; }
    bool stopAllPools();  // for the end of the process; false: a worker still runs
    // Until nobody works: the end of a task is followed by its rows and news. False when time ran out.
    bool awaitPools(std::chrono::milliseconds limit);

    // ---- flags ----
    void setClearUp(bool on);
    bool isClearUp() const;
    void setPauseUploadAll(bool on);
    bool isPauseUploadAll() const;
    void setClearDown(bool on);
    bool isClearDown() const;

    // ---- batches that are being stopped, by their seqNo ----
    void addStopUploadKey(const QString& seqNo);
    QStringList stopUploadKeys() const { return m_stopUploadKeys.get(); }
    void clearStopUploadKeys() { m_stopUploadKeys->clear(); }

    // ---- folders whose record is missing ----
    void addBlockRepairRequest(const BlockData& request);
    QVector<BlockData> blockRepairRequests() const { return m_blockFolders.get(); }
    void clearBlockRepairRequests() { takeBlockRepairRequests(); }
    QVector<BlockData> takeBlockRepairRequests() { return m_blockFolders.take(); }  // both in one
    bool hasBlockRepairRequests() const { return !m_blockFolders->isEmpty(); }

    // ---- scans; the task book has the last word ----
    void addScanTask(const QString& key);
    bool tryBeginScan(const QString& key);
    void finishScan(const QString& key);
    void removeScanTasks(const QStringList& keys) { m_scanQueue.remove(keys); }

    // ---- tasks that wait for the folder above them, as the task book has them ----
    void enqueueWaitDir(const QString& key);
    QStringList waitDirChildren(const QString& parentKey) const;
    void releaseWaitDir(const QString& key);
    void releaseWaitDirs(const QStringList& keys);
    bool isWaitingForDir(const QString& key) const;

    // ---- counts; fast or normal pool ----
    int uploadPoolSize(bool fast) const { return uploadPool(fast).maxThreads(); }
    int downloadPoolSize(bool fast) const { return downloadPool(fast).maxThreads(); }
    int uploadPoolWaiting(bool fast) const { return uploadPool(fast).waitingCount(); }
    int downloadPoolWaiting(bool fast) const { return downloadPool(fast).waitingCount(); }
    int uploadPoolRunning(bool fast) const { return uploadPool(fast).runningCount(); }
    int downloadPoolRunning(bool fast) const { return downloadPool(fast).runningCount(); }
    int uploadPoolActive(bool fast) const { return uploadPool(fast).activeCount(); }
    int waitingUploads() const { return uploadPoolWaiting(false) + uploadPoolWaiting(true); }
    int waitingDownloads() const { return downloadPoolWaiting(false) + downloadPoolWaiting(true); }
    int totalActiveUploads() const;                   // also those that are being created
    int waitingUploadsOf(const QString& root) const;  // in the pools
    int uploadsInCreationOf(const QString& root) const;
    int uploadsAheadAtATime() const;  // of each thread that creates some
    int runningDownloads() const { return downloadPoolRunning(false) + downloadPoolRunning(true); }
    int totalActiveDownloads() const { return downloadPool(false).activeCount() + downloadPool(true).activeCount(); }
    int downloadGlobalLimit() const { return std::clamp(downloadPoolSize(false), 1, 5); }
    static bool isLimitedTask(const QSharedPointer<CloudFileBase>& task);  // large enough to count
    int downloadPoolLimitedRunning(bool fast) const { return downloadPool(fast).limitedRunningCount(); }
    int downloadPoolLimitedWaiting(bool fast) const { return downloadPool(fast).limitedWaitingCount(); }
    int limitedRunningDownloads() const { return downloadPoolLimitedRunning(false) + downloadPoolLimitedRunning(true); }
    int limitedWaitingDownloads() const { return downloadPoolLimitedWaiting(false) + downloadPoolLimitedWaiting(true); }
    int limitedActiveDownloads() const { return limitedRunningDownloads() + limitedWaitingDownloads(); }
    int totalUploadSpeed() const;
    int totalDownloadSpeed() const;
    void setUploadPoolLimit(bool fast, int n);
    void setDownloadPoolLimit(bool fast, int n);
    QString describeUploadPool(bool fast, int maxItems) const;
    QString firstUploadPoolTaskKey() const;
    QString firstUploadPoolFolder() const;     // the same among those of folders
    QString oldestQueuedUploadRoot() const;    // a folder, or a file that was asked for by itself
    QString oldestQueuedUploadFolder() const;  // such files wait for none

    // ---- jobs ----
    void scheduleGenericTask(std::function<void()> job, const QString& source);
    void scheduleGenericNonUpDownTask(std::function<void()> job, const QString& source);

    // ---- handing tasks to the pools ----
    bool scheduleUpTask(QSharedPointer<CloudFileBase> task, bool fast);
    // To be created at the service together; each then goes to a pool by itself. Several batches are created at once.
    void scheduleUploadBatch(const QVector<FilePtr>& tasks);
    void scheduleDownTask(QSharedPointer<CloudFileBase> task, bool fast);

    // ---- completion reports ----
    void scheduleReportPdsUploadComplete(QSharedPointer<CloudFileBase> task, QSharedPointer<CloudNetPDSBase> net,
                                         CloudNetUploadPDSResponse& response, const QMap<QString, QString>& params);
    // Those of the classic API need no report. Their file is in its folder a moment after the last byte; then they end,
    // together with others.
    void scheduleUploadEnd(const TaskRunPtr& run);
    void preBatchUploadComplete(std::vector<UploadCompletePtr>& entries);
    void scheduleBatchUploadComplete(UploadCompleteBatch batch) { m_batchCompletePool->enqueue(batch); }
    void handleBatchUploadComplete(UploadCompleteBatch batch);

    // ---- downloads that only lack the disk's word ----
    void scheduleDownloadEnd(const ArrivalPtr& arrival);

    void queueReady(const TaskQueues::Ready& ready);  // of tasks that the book has made ready

    // Lets the task cache and the admission of downloads reach the queues, when the library loads.
    static void installPorts();

protected:
    TaskQueueManager();
    virtual ~TaskQueueManager();

private:
    using TransferPool = TaskThreadPool<QSharedPointer<CloudFileBase>>;
    using UploadBatch = std::shared_ptr<const QVector<FilePtr>>;
    TransferPool& uploadPool(bool fast) const { return fast ? *m_fastUploadPool : *m_normalUploadPool; }
    TransferPool& downloadPool(bool fast) const { return fast ? *m_fastDownloadPool : *m_normalDownloadPool; }

    void installRunners();
    template <class Test>
    int countInCreation(const Test& isMeant) const;
    FilePtr firstInUploadPools(bool (*isMeant)(const FilePtr&)) const;
    bool hasWaitingBelow(const QString& root) const;
    void shareSmallDownloads();                  // with the normal pool, when it has a worker to spare
    void placeWaiting(const ArrivalPtr& first);  // and those behind it
    void placeArrivals(Arrivals arrivals);
    Arrivals placeOnce(const Arrivals& arrivals, bool isRepeated);
    void endPlaced(Arrivals all);  // with those that wait
    void returnArrivals();  // once the pools have stopped: others than the disk's may still come down without them
    template <class Visit>
    bool visitPools(Visit visit);  // each before those that it gives work to; false when one visit gave that
    void scheduleNamed(ThreadPool& pool, const char* name, std::function<void()> job, const QString& source);

    BlockingTaskQueue m_uploadQueue, m_downloadQueue, m_nonUpDownQueue, m_scanQueue;

    mutable QMutex m_downloadScheduleMutex;  // always taken before any other
    Guarded<QStringList> m_stopUploadKeys;
    Guarded<QVector<BlockData>> m_blockFolders;

    std::shared_ptr<TransferPool> m_normalDownloadPool, m_fastDownloadPool, m_normalUploadPool, m_fastUploadPool;
    std::shared_ptr<TaskThreadPool<UploadBatch>> m_batchCreatePool;
    std::shared_ptr<TaskThreadPool<UploadCompletePtr>> m_collectorCompletePool;
    std::shared_ptr<TaskThreadPool<UploadCompleteBatch>> m_batchCompletePool;
    std::shared_ptr<TaskThreadPool<ArrivalPtr>> m_arrivalPool;
    std::shared_ptr<TaskThreadPool<std::shared_ptr<Arrivals>>> m_placedPool;
    std::shared_ptr<ThreadPool> m_genericTaskPool, m_genericNonUpDownPool;
};
