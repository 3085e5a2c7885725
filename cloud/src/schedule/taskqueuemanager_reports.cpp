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

// An upload's bytes are at the service; now the service is told that the file is complete. One thread collects, so
// that many small files need few requests; what a request for many refuses is reported by itself.

namespace {

using Entries = std::vector<UploadCompletePtr>;

constexpr size_t LargestBatch = 30;
constexpr auto TimeToCollect = std::chrono::milliseconds(100);
constexpr auto PauseBeforeRetry = std::chrono::seconds(2);

void record(const Entries& entries, const char* stage) {
    for (const UploadCompletePtr& entry : entries) entry->task->recordTimestamp(stage);
}

// False for one that was paused, stopped or cleared: it is let go, and what the command wanted remains.
bool isWanted(const UploadCompletePtr& entry) {
    entry->run->adopt();
    if (!entry->run->isRevoked()) return true;
    CLOUD_LOG(level::critical) << "skip upload complete report, task stopped |id=" << entry->task->id
                               << " |lsid=" << entry->task->getlsid() << " |status=" << entry->task->status;
    entry->run->end(task::StopRequested);
    return false;
}

// The service may complete it although nobody hears of that: after a kill it is reported again, not made anew beside it.
qint64 reportOne(const UploadCompletePtr& entry, UploadEnds& ends, int tries) {
    if (!isWanted(entry)) return task::StopRequested;
    const Patience patience([&entry] { return entry->run->isRevoked(); }, Patience::Harmless, tries);
    CloudDiskCache::instance()->rows().nowNoted({entry->task});
    entry->task->recordTimestamp("reportUploadComplete<bf>");
    CloudNetUploadPDSResponse response = entry->response;
    const qint64 code = task::codeOf([&] {
        return PdsDiskManager::current().reportUploadComplete(entry->task, entry->net, response, entry->params);
    });
    entry->task->recordTimestamp("reportUploadComplete<af>");
    if (code == task::FileChanged)  // at the service, where it was to be replaced
        ends.sendAgain(entry->run);
    else
        code == 0 ? ends.endSent({entry->run}) : ends.end({entry->run}, code);
    return code;
}

// Their bytes are all there, so they have several tries. When those haven't helped one of them, the others have a single one: it
// is no hiccup, and what comes after them waits for this thread.
void reportEach(const Entries& entries, UploadEnds& ends) {
    int tries = Patience::Tries;
    for (const UploadCompletePtr& entry : entries) {
        const qint64 code = reportOne(entry, ends, tries);
        if (code != task::Ok && !task::isLasting(code)) tries = 1;
    }
}

// It has had a try among others, and those who wait for this pool don't wait for more of them.
void reportLater(const UploadCompletePtr& entry, const char* source) {
    entry->run->handOver();
    TaskQueueManager::instance()->scheduleGenericTask(
        [entry] {
            UploadEnds ends;
            reportOne(entry, ends, 1);
        },
        source);
}

void reportTogether(const Entries& entries, UploadEnds& ends) {
    auto tasks = mapped<DiskManager::Files>(entries, [](const UploadCompletePtr& entry) { return entry->task; });
    record(entries, "batchUploadComplete<bf>");
    const auto report = [&tasks] { return PdsDiskManager::current().batchUploadComplete(tasks); };
    qint64 code = task::codeOf(report);
    if (code != 0) {
        // The service may have heard, and complete them yet. After a kill they are reported again, not made anew beside it.
        CloudDiskCache::instance()->rows().nowNoted(tasks);
        const bool goesOn = ProcessEnd::sleep(PauseBeforeRetry);
        // Whoever logs in takes all away, and it is his login that the request would carry.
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
        // Only its own report can fail it. Else one that is paused before that would be held with an error.
        CloudDiskCache::instance()->book().setError(entry->task->getlsid(), 0);
        reportLater(entry, code != 0 ? "singleUploadComplete<fallback-fix>" : "singleUploadComplete<batch>");
    }
    if (!complete.isEmpty()) ends.endSent(complete);
}

// Sent by the classic API, which wants no report.
Guarded<QVector<TaskRunPtr>>& sentUploads() { return lasting<sentUploads>(); }

void endSentUploads() {
    QVector<TaskRunPtr> runs = sentUploads().take();
    for (const TaskRunPtr& run : qAsConst(runs)) run->adopt();
    const auto hasStayed = [](const TaskRunPtr& run) {
        const auto file = run->task().dynamicCast<CloudFile>();
        // Its run has just compared the content, and reading all of it again would hold up the others.
        return !UploadEnds::hasChanged(*run->task()) || same::mayBeUnwritten(*file, fileStamp(file->getlocalPath()));
    };
    const auto changed = std::stable_partition(runs.begin(), runs.end(), hasStayed);
    UploadEnds ends(true);
    if (changed != runs.end()) ends.end(QVector<TaskRunPtr>(changed, runs.end()), result::FileChanged);
    runs.erase(changed, runs.end());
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
    QMap<int, Entries> together;  // these spaces have a request for many
    Entries single;
    UploadEnds ends;
    for (const UploadCompletePtr& entry : *batch) {
        if (!entry || !isWanted(entry)) continue;
        if (UploadEnds::hasChanged(*entry->run->task())) {
            ends.sendAgain(entry->run);
            continue;
        }
        const int space = entry->task->businessType;
        (space == PersonalSpace || space == SafeBoxSpace ? together[space] : single).push_back(entry);
    }
    for (const Entries& entries : together)
        entries.size() == 1 ? reportEach(entries, ends) : reportTogether(entries, ends);
    reportEach(single, ends);
}
