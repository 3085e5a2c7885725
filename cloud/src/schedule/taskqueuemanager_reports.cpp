#include <QMap>
#include <algorithm>

#include "base/async/guarded.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "base/mapped.h"
#include "base/results.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "core/timermanager.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "platform/lasting.h"
#include "schedule/diskmanager.h"
#include "schedule/taskqueuemanager.h"
#include "uploadends.h"

// After the last byte of an upload by the PDS API, the service has to be told that the file is complete. One thread
// collects these reports, so that many small files need few requests. If a common report fails for a file, it is
// reported alone.

namespace {

using Entries = std::vector<UploadCompletePtr>;

constexpr size_t LargestBatch = 30;
constexpr auto TimeToCollect = std::chrono::milliseconds(100);
constexpr auto PauseBeforeRetry = std::chrono::seconds(2);

void record(const Entries& entries, const char* stage) {
    for (const UploadCompletePtr& entry : entries) entry->task->recordTimestamp(stage);
}

// Returns false, and ends the run, if the task was paused or stopped, for example.
bool isWanted(const UploadCompletePtr& entry) {
    entry->run->adopt();
    if (!entry->run->isRevoked()) return true;
    CLOUD_LOG(level::critical) << "skip upload complete report, task stopped |id=" << entry->task->id
                               << " |lsid=" << entry->task->getlsid() << " |status=" << entry->task->status;
    entry->run->end(task::StopRequested);
    return false;
}

// Reports one file. First writes its row, with the file's id at the service: if the process is killed before the answer
// arrives, the file is reported again after the restart, and not created a second time. `refusal` is the file's error in
// an earlier report.
qint64 reportOne(const UploadCompletePtr& entry, UploadEnds& ends, int tries, qint64 refusal = task::Ok) {
    if (!isWanted(entry)) return task::StopRequested;
    const Patience patience([&entry] { return entry->run->isRevoked(); }, Patience::Harmless, tries);
    CloudDiskCache::instance()->rows().nowNoted({entry->task});
    entry->task->recordTimestamp("reportUploadComplete<bf>");
    CloudNetUploadPDSResponse response = entry->response;
    qint64 code = task::codeOf([&] {
        return PdsDiskManager::current().reportUploadComplete(entry->task, entry->net, response, entry->params);
    });
    // The service may forget an upload that it refuses. Then only the first refusal tells the reason.
    if (task::isUnknown(code) && task::isOfService(refusal)) code = refusal;
    entry->task->recordTimestamp("reportUploadComplete<af>");
    if (code == task::FileChanged || code == task::ParentMissing)
        ends.sendAgain(entry->run, code);
    else
        code == 0 ? ends.endSent({entry->run}) : ends.end({entry->run}, code);
    return code;
}

// Each report gets several tries, because all bytes of the file are at the service. If all tries for a file fail, the
// files after it get only one try: the trouble seems to last, and later reports wait for this thread.
void reportEach(const Entries& entries, UploadEnds& ends) {
    int tries = Patience::Tries;
    for (const UploadCompletePtr& entry : entries) {
        const qint64 code = reportOne(entry, ends, tries);
        if (code != task::Ok && !task::isLasting(code)) tries = 1;
    }
}

// Reports a file alone, after a common report has failed for it. Another thread does it, with a single try, so that the
// next reports needn't wait.
void reportLater(const UploadCompletePtr& entry, const char* source, qint64 refusal) {
    entry->run->handOver();
    TaskQueueManager::instance()->scheduleGenericTask(
        [entry, refusal] {
            UploadEnds ends;
            reportOne(entry, ends, 1, refusal);
        },
        source);
}

void reportTogether(const Entries& entries, UploadEnds& ends) {
    auto tasks = mapped<DiskManager::Files>(entries, [](const UploadCompletePtr& entry) { return entry->task; });
    record(entries, "batchUploadComplete<bf>");
    // First write the rows, as reportOne() does. If the process is killed now, the service may still complete the
    // files. Without the rows, the next process could upload them a second time.
    CloudDiskCache::instance()->rows().nowNoted(tasks);
    const auto report = [&tasks] { return PdsDiskManager::current().batchUploadComplete(tasks); };
    qint64 code = task::codeOf(report);
    if (code != 0) {
        const bool goesOn = ProcessEnd::sleep(PauseBeforeRetry);
        // When another user logs in, all runs are revoked. The report mustn't be repeated then, because it would use
        // the new user's login.
        const bool areAllWanted =
            std::none_of(entries.begin(), entries.end(), [](const auto& entry) { return entry->run->isRevoked(); });
        if (goesOn && areAllWanted) code = task::codeOf(report);
    }
    record(entries, "batchUploadComplete<af>");
    QVector<TaskRunPtr> complete;
    for (const UploadCompletePtr& entry : entries) {
        if (code == 0 && entry->task->error == 0) {
            complete.append(entry->run);
            continue;
        }
        // Clear the error of the common report, because only the file's own report decides whether it has failed.
        // Otherwise, a file that the user pauses now would look failed.
        const qint64 refusal = entry->task->error;
        CloudDiskCache::instance()->book().setError(entry->task->getlsid(), 0);
        reportLater(entry, code != 0 ? "singleUploadComplete<fallback-fix>" : "singleUploadComplete<batch>", refusal);
    }
    if (!complete.isEmpty()) ends.endSent(complete);
}

// The runs of files that were sent by the classic API, which needs no report.
Guarded<QVector<TaskRunPtr>>& sentUploads() { return lasting<sentUploads>(); }

void endSentUploads() {
    QVector<TaskRunPtr> runs = sentUploads().take();
    for (const TaskRunPtr& run : qAsConst(runs)) run->adopt();
    const QVector<TaskRunPtr> saved =
        takeIf(runs, [](const TaskRunPtr& run) { return same::isSavedSinceSent(*run->task()); });
    UploadEnds ends(true);
    if (!saved.isEmpty()) ends.end(saved, result::FileChanged);
    if (!runs.isEmpty()) ends.end(runs, task::Ok);
}

}  // namespace

void TaskQueueManager::scheduleUploadEnd(const TaskRunPtr& run) {
    constexpr std::chrono::milliseconds TimeForMore{10};
    run->handOver();
    const bool isFirst = [&run] {
        const auto all = sentUploads().hold();
        all->append(run);
        return all->size() == 1;
    }();
    const auto end = [] { TaskQueueManager::instance()->scheduleGenericTask(endSentUploads, "endUploads"); };
    if (isFirst) TimerManager::instance()->addTask(TimeForMore, end);
}

void TaskQueueManager::scheduleReportPdsUploadComplete(QSharedPointer<CloudFileBase> task,
                                                       QSharedPointer<CloudNetPDSBase> net,
                                                       CloudNetUploadPDSResponse& response,
                                                       const QMap<QString, QString>& params) {
    const TaskRunPtr run = task ? TaskRun::take(task->getlsid()) : nullptr;
    if (!run || !run->sent()) {
        CLOUD_LOG(level::critical) << "skip upload complete report, task already stopped |id="
                                   << (task ? int(task->id) : -1) << " |lsid=" << (task ? task->getlsid() : QString());
        return;
    }
    const auto entry = std::make_shared<UploadCompleteParams>(UploadCompleteParams{task, net, response, params, run});
    run->handOver();
    m_collectorCompletePool.enqueue(entry);
}

void TaskQueueManager::preBatchUploadComplete(std::vector<UploadCompletePtr>& entries) {
    for (;;) {
        const Entries more = m_collectorCompletePool.takeWaiting();
        entries.insert(entries.end(), more.begin(), more.end());
        if (entries.empty()) return;
        const size_t all = entries.size(), count = std::min(all, LargestBatch);
        scheduleBatchUploadComplete(std::make_shared<Entries>(entries.begin(), entries.begin() + long(count)));
        entries.erase(entries.begin(), entries.begin() + long(count));
        if (all == 1 || (all > LargestBatch && entries.size() <= 1)) ProcessEnd::sleep(TimeToCollect);
        if (entries.empty()) return;
    }
}

void TaskQueueManager::handleBatchUploadComplete(UploadCompleteBatch batch) {
    if (!batch) {
        CLOUD_LOG(level::critical) << "skip null upload complete task batch";
        return;
    }
    QMap<int, Entries> together;  // files that one request can report, by space
    Entries single;
    UploadEnds ends;
    for (const UploadCompletePtr& entry : *batch) {
        if (!entry || !isWanted(entry)) continue;
        if (UploadEnds::hasChanged(*entry->run->task())) {
            ends.sendAgain(entry->run);
            continue;
        }
        const int space = entry->task->businessType;
        (isBatchedSpace(space) ? together[space] : single).push_back(entry);
    }
    for (const Entries& entries : together)
        entries.size() == 1 ? reportEach(entries, ends) : reportTogether(entries, ends);
    reportEach(single, ends);
}
