#pragma once
// The waiting tasks of the disk, the threads that transfer them, and what the worker loops share.
//
// Files wait in two lines, one for uploads and one for downloads. A line has its own threads (base/async/turns.h). Its
// loop only tells them when they may take files. Folders and scans wait in queues, from which loops take them.
//
// A key in a line or queue only says that there may be work. The thread that takes it asks for the task's run, or
// begins the scan. If the task is ready, the thread has to work on it or put the key back, because nobody else queues
// it again.
//
// Any thread may call any member. The object lives as long as the process.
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

    // Each bell wakes the loops of one kind when they may have to begin or stop. New uploads and downloads ring none,
    // because the lines of files start their threads by themselves.
    struct Bells {
        cloudcore::Bell uploads, downloads, otherTasks, scans, repairs;
    };
    Bells bells;

    // ---- files: a key is in its line only once ----
    cloudcore::Turns& line(cloudcore::Direction direction) {
        return direction == cloudcore::Direction::Up ? m_uploads : m_downloads;
    }
    void pushUploadTask(const QString& key) { pushUploadTasks({key}); }
    void pushUploadTasks(const QStringList& keys);
    QString takeUploadTask() { return m_uploads.take(); }
    bool isUploadQueueEmpty() const { return m_uploads.size() == 0; }
    int uploadQueueSize() const { return m_uploads.size(); }
    void pushDownloadTask(const QString& key) { pushDownloadTasks({key}); }
    void pushDownloadTasks(const QStringList& keys);
    QString takeDownloadTask() { return m_downloads.take(); }
    bool isDownloadQueueEmpty() const { return m_downloads.size() == 0; }
    FilePtr waiting(const QString& key) const;         // null if the task doesn't wait
    static void logFailed(const CloudFileBase& task);  // logs that a key was taken, but its task can't begin
    // Returns `first` and up to most - 1 small files from the line, so that they can share a request to the service.
    QVector<FilePtr> takeAlong(cloudcore::Direction direction, const FilePtr& first, int most,
                               bool (*isMeant)(const CloudFileBase&));
    // Puts files in front of the line, to be transferred one by one: takeAlong() leaves them out.
    void goOnApart(cloudcore::Direction direction, const QVector<FilePtr>& tasks) { goOn(direction, tasks, tasks); }
    // Puts files in front of the line. Those that are also in `apart` will be transferred one by one.
    void goOn(cloudcore::Direction direction, const QVector<FilePtr>& tasks, const QVector<FilePtr>& apart);
    bool goesApart(const QString& key);  // true if goOnApart() has queued the file; a second call returns false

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
    bool isUploading(const QString& key) const;    // in the line, in work or parked
    bool isDownloading(const QString& key) const;  // only in the line: false for a running download

    // ---- all tasks at once ----
    bool clearUploadPools();    // empties the line of uploads
    bool clearDownloadPools();  // empties the line of downloads
    void clearFolderQueues();   // the queues of folders and scans
    // These two do nothing, because the functions above already empty the lines.
    int cancelAllUpWaitingTasks() { return 0; }
    int cancelAllDownWaitingTasks() { return 0; }
    bool hasOtherUploadActivity(const QString& key) const;
    bool hasDownloadInFlight() const { return totalActiveDownloads() != 0; }
    bool stopAllPools();  // for the end of the process or the façade; false: a worker still runs
    // Waits for the pools, also for those that write the rows of ended tasks or tell the host. Waits up to `limit` for
    // each pool. Returns false if this wasn't enough.
    bool awaitPools(std::chrono::milliseconds limit);

    // ---- gates of the task book (cache/taskbook.h): true means shut ----
    void setClearUp(bool on);
    bool isClearUp() const;
    void setPauseUploadAll(bool on);
    bool isPauseUploadAll() const;
    void setClearDown(bool on);
    bool isClearDown() const;

    // ---- for hosts: batch numbers (seqNo) of uploads that the user has stopped, several at a time ----
    void addStopUploadKey(const QString& seqNo);
    QStringList stopUploadKeys() const { return m_stopUploadKeys.get(); }
    void clearStopUploadKeys() { m_stopUploadKeys->clear(); }

    // ---- upload folders that no task makes, although files wait for them ----
    void addBlockRepairRequest(const BlockData& request);
    QVector<BlockData> blockRepairRequests() const { return m_blockFolders.get(); }
    void clearBlockRepairRequests() { takeBlockRepairRequests(); }
    QVector<BlockData> takeBlockRepairRequests() { return m_blockFolders.take(); }
    bool hasBlockRepairRequests() const { return !m_blockFolders->isEmpty(); }

    // ---- scans; the task book decides whether one may begin ----
    void addScanTask(const QString& key);
    bool tryBeginScan(const QString& key);
    void finishScan(const QString& key);
    void removeScanTasks(const QStringList& keys) { m_scanQueue.remove(keys); }

    // ---- parked uploads ----
    void enqueueWaitDir(const QString& key);
    QStringList waitDirChildren(const QString& parentKey) const;
    void releaseWaitDir(const QString& key);
    void releaseWaitDirs(const QStringList& keys);
    bool isWaitingForDir(const QString& key) const;

    // ---- counts: of small files if `fast` is true, or else of large ones ----
    // Files that wait in the lines aren't counted here, so the numbers of waiting files are always 0.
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
    static bool isLimitedTask(const QSharedPointer<CloudFileBase>& task);  // larger than limits::LargestSmallFile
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
    // Returns the key of the task at the top to which the oldest running upload belongs.
    QString firstUploadPoolTaskKey() const;
    // Returns the key of the oldest task at the top: a file that waits, or a folder in which something waits.
    QString oldestQueuedUploadRoot() const;

    // ---- jobs in the background, in two thread pools ----
    void scheduleGenericTask(std::function<void()> job, const QString& source);
    void scheduleGenericNonUpDownTask(std::function<void()> job, const QString& source);

    // ---- a file that the caller has prepared: it is put in front of its line ----
    bool scheduleUpTask(QSharedPointer<CloudFileBase> task, bool fast);
    void scheduleDownTask(QSharedPointer<CloudFileBase> task, bool fast);

    // ---- completion reports ----
    void scheduleReportPdsUploadComplete(QSharedPointer<CloudFileBase> task, QSharedPointer<CloudNetPDSBase> net,
                                         CloudNetUploadPDSResponse& response, const QMap<QString, QString>& params);
    // Ends an upload by the classic API, which needs no report. The run ends a few milliseconds later, together with
    // others.
    void scheduleUploadEnd(const TaskRunPtr& run);
    void preBatchUploadComplete(std::vector<UploadCompletePtr>& entries);
    void scheduleBatchUploadComplete(UploadCompleteBatch batch) { m_batchCompletePool.enqueue(batch); }
    void handleBatchUploadComplete(UploadCompleteBatch batch);

    // ---- small downloads whose bytes have all arrived ----
    void scheduleDownloadEnd(const ArrivalPtr& arrival);

    void queueReady(const TaskQueues::Ready& ready);  // queues tasks that the book has made ready

    // Connects this manager to the ports TaskQueues and DownloadQueues when the library loads.
    static void installPorts();

protected:
    TaskQueueManager();
    virtual ~TaskQueueManager();

private:
    static constexpr int MostLargeDownloads = 5;
    static int of(bool fast, const cloudcore::Turns::Places& counts) { return fast ? counts.small : counts.large; }
    static cloudcore::Turns::Kind kindOf(const QString& key);

    void installRunners();
    void placeWaiting(const ArrivalPtr& first);  // gives final names to this file and all others that wait
    void placeArrivals(Arrivals arrivals);
    Arrivals placeOnce(const Arrivals& arrivals, bool isRepeated);
    void endPlaced(Arrivals all);  // ends these tasks, and all others whose files have got their final names
    // Lets the tasks of arrived files wait again, because these files get no final names after the pools have stopped.
    // Also called for each file that arrives later.
    void returnArrivals();
    // Calls `visit` for each pool, first for those that give work to others. Returns false if one of the calls did.
    template <class Visit>
    bool visitPools(Visit visit);

    cloudcore::Turns m_uploads, m_downloads;
    cloudcore::Guarded<QSet<QString>> m_apart;
    BlockingTaskQueue m_nonUpDownQueue, m_scanQueue;

    cloudcore::Guarded<QStringList> m_stopUploadKeys;
    cloudcore::Guarded<QVector<BlockData>> m_blockFolders;

    TaskThreadPool<UploadCompletePtr> m_collectorCompletePool{1, 1, 0, "collectorCompleteThread"};
    TaskThreadPool<UploadCompleteBatch> m_batchCompletePool{0, 5, 60000, "batchCompleteThread"};
    TaskThreadPool<ArrivalPtr> m_arrivalPool{0, 2, 60000, "arrivalThread"};
    TaskThreadPool<std::shared_ptr<Arrivals>> m_placedPool{0, 1, 60000, "placedThread"};
    ThreadPool m_genericTaskPool{0, 10, 60000, "genericTaskThread"};
    ThreadPool m_genericNonUpDownPool{0, 10, 60000, "genericNonUpDownThread"};
};
extern template class Singleton<TaskQueueManager>;
