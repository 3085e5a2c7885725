#pragma once
// Where tasks wait, who works on them, and what the loops share.
//
// Files wait in two lines, which have threads of their own (base/async/turns.h): a loop of each direction keeps its line
// open. Folders and scans wait on queues, at which their loops look.
// A key only says that there may be work: whoever takes one asks for the task's run. Whoever takes a key
// out uses it, puts it back, or has found that the task isn't ready. The clear and pause flags are the task
// book's gates. Any thread may call any member; each group of members has a lock of its own, under which nothing
// is called. The object lives as long as the process.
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
#include "base/async/turns.h"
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

    // Each is rung after anything that may let its loop begin, or hold it: a new key, a gate, a stop. Those of files ring
    // only for the last two; their lines call for themselves.
    struct Bells {
        Bell uploads, downloads, otherTasks, scans, repairs;
    };
    Bells bells;

    // ---- files: a key that waits already isn't taken twice ----
    Turns& line(Direction direction) { return direction == Direction::Up ? m_uploads : m_downloads; }
    void pushUploadTask(const QString& key) { pushUploadTasks({key}); }
    void pushUploadTasks(const QStringList& keys);
    QString takeUploadTask() { return m_uploads.take(); }
    bool isUploadQueueEmpty() const { return m_uploads.size() == 0; }
    int uploadQueueSize() const { return m_uploads.size(); }
    void pushDownloadTask(const QString& key) { pushDownloadTasks({key}); }
    void pushDownloadTasks(const QStringList& keys);
    QString takeDownloadTask() { return m_downloads.take(); }
    bool isDownloadQueueEmpty() const { return m_downloads.size() == 0; }
    FilePtr waiting(const QString& key) const;         // the task, if it still waits
    static void logFailed(const CloudFileBase& task);  // a key that came twice or late
    // A small file with those behind it that are like it, for one request. What has been asked for so goes on by itself,
    // before those that wait.
    QVector<FilePtr> takeAlong(Direction direction, const FilePtr& first, int most,
                               bool (*isMeant)(const CloudFileBase&));
    void goOnApart(Direction direction, const QVector<FilePtr>& tasks);
    bool goesApart(const QString& key);  // once

    // ---- queues of folders ----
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
    bool clearUploadPools();    // with the line
    bool clearDownloadPools();  // the same
    void clearFolderQueues();   // the queues of other tasks and of scans
    // Nothing is handed to a worker before its turn, so there is nothing to take back.
    int cancelAllUpWaitingTasks() { return 0; }
    int cancelAllDownWaitingTasks() { return 0; }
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

    // ---- counts: fast means small files, normal large ones. What has been handed to a worker runs; all else waits in the
    // line, and nothing in the pools ----
    int uploadPoolSize(bool fast) const { return of(fast, m_uploads.places()); }
    int downloadPoolSize(bool fast) const { return of(fast, m_downloads.places()); }
    int uploadPoolWaiting(bool) const { return 0; }
    int downloadPoolWaiting(bool) const { return 0; }
    int uploadPoolRunning(bool fast) const { return of(fast, m_uploads.atWork()); }
    int downloadPoolRunning(bool fast) const { return of(fast, m_downloads.atWork()); }
    int uploadPoolActive(bool fast) const { return uploadPoolWaiting(fast) + uploadPoolRunning(fast); }
    int waitingUploads() const { return 0; }
    int waitingDownloads() const { return 0; }
    int totalActiveUploads() const { return m_uploads.atWork().all() + waitingUploads(); }
    int runningDownloads() const { return m_downloads.atWork().all(); }
    int totalActiveDownloads() const { return runningDownloads() + waitingDownloads(); }
    int downloadGlobalLimit() const { return std::clamp(downloadPoolSize(false), 1, MostLargeDownloads); }
    static bool isLimitedTask(const QSharedPointer<CloudFileBase>& task);  // large enough to count
    int downloadPoolLimitedRunning(bool fast) const { return fast ? 0 : limitedRunningDownloads(); }
    int downloadPoolLimitedWaiting(bool fast) const { return fast ? 0 : limitedWaitingDownloads(); }
    int limitedRunningDownloads() const { return downloadPoolRunning(false); }
    int limitedWaitingDownloads() const { return downloadPoolWaiting(false); }
    int limitedActiveDownloads() const { return limitedRunningDownloads() + limitedWaitingDownloads(); }
    int totalUploadSpeed() const;
    int totalDownloadSpeed() const;
    void setUploadPoolLimit(bool fast, int n);
    void setDownloadPoolLimit(bool fast, int n);
    QString describeUploadPool(bool fast, int maxItems) const;
    QString firstUploadPoolTaskKey() const;  // of those at work: the folder, or a file that was asked for by itself
    QString oldestQueuedUploadRoot() const;  // the same of those that wait

    // ---- jobs ----
    void scheduleGenericTask(std::function<void()> job, const QString& source);
    void scheduleGenericNonUpDownTask(std::function<void()> job, const QString& source);

    // ---- one that was prepared by the caller; it goes next ----
    bool scheduleUpTask(QSharedPointer<CloudFileBase> task, bool fast);
    void scheduleDownTask(QSharedPointer<CloudFileBase> task, bool fast);

    // ---- completion reports ----
    void scheduleReportPdsUploadComplete(QSharedPointer<CloudFileBase> task, QSharedPointer<CloudNetPDSBase> net,
                                         CloudNetUploadPDSResponse& response, const QMap<QString, QString>& params);
    // Those of the classic API need no report. Their file is in its folder a moment after the last byte; then they end,
    // together with others.
    void scheduleUploadEnd(const TaskRunPtr& run);
    void preBatchUploadComplete(std::vector<UploadCompletePtr>& entries);
    void scheduleBatchUploadComplete(UploadCompleteBatch batch) { m_batchCompletePool.enqueue(batch); }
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
    static constexpr int MostLargeDownloads = 5;
    static int of(bool fast, const Turns::Places& counts) { return fast ? counts.small : counts.large; }
    static Turns::Kind kindOf(const QString& key);

    void installRunners();
    void placeWaiting(const ArrivalPtr& first);  // and those behind it
    void placeArrivals(Arrivals arrivals);
    Arrivals placeOnce(const Arrivals& arrivals, bool isRepeated);
    void endPlaced(Arrivals all);  // with those that wait
    void returnArrivals();  // once the pools have stopped: others than the disk's may still come down without them
    template <class Visit>
    bool visitPools(Visit visit);  // each before those that it gives work to; false when one visit gave that

    Turns m_uploads, m_downloads;
    Guarded<QSet<QString>> m_apart;
    BlockingTaskQueue m_nonUpDownQueue, m_scanQueue;

    Guarded<QStringList> m_stopUploadKeys;
    Guarded<QVector<BlockData>> m_blockFolders;

    TaskThreadPool<UploadCompletePtr> m_collectorCompletePool{1, 1, 0, "collectorCompleteThread"};
    TaskThreadPool<UploadCompleteBatch> m_batchCompletePool{0, 5, 60000, "batchCompleteThread"};
    TaskThreadPool<ArrivalPtr> m_arrivalPool{0, 2, 60000, "arrivalThread"};
    TaskThreadPool<std::shared_ptr<Arrivals>> m_placedPool{0, 1, 60000, "placedThread"};
    ThreadPool m_genericTaskPool{0, 10, 60000, "genericTaskThread"};
    ThreadPool m_genericNonUpDownPool{0, 10, 60000, "genericNonUpDownThread"};
};
