#include <QMap>
#include <algorithm>
#include <deque>
#include <mutex>

#include "base/async/processend.h"
#include "base/log.h"
#include "base/mapped.h"
#include "base/results.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "core/timermanager.h"
#include "net/businesstype.h"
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

void reportOne(const UploadCompletePtr& entry, UploadEnds& ends) {
    if (!isWanted(entry)) return;
    entry->task->recordTimestamp("reportUploadComplete<bf>");
    CloudNetUploadPDSResponse response = entry->response;
    const qint64 code =
        PdsDiskManager::current().reportUploadComplete(entry->task, entry->net, response, entry->params);
    entry->task->recordTimestamp("reportUploadComplete<af>");
    code == 0 ? ends.endSent({entry->run}) : ends.end({entry->run}, code);
}

void reportLater(const UploadCompletePtr& entry, const char* source) {
    entry->run->handOver();
    TaskQueueManager::instance()->scheduleGenericTask(
        [entry] {
            UploadEnds ends;
            reportOne(entry, ends);
        },
        source);
}

void reportTogether(const Entries& entries, UploadEnds& ends) {
    auto tasks = mapped<DiskManager::Files>(entries, [](const UploadCompletePtr& entry) { return entry->task; });
    record(entries, "batchUploadComplete<bf>");
    qint64 code = PdsDiskManager::current().batchUploadComplete(tasks);
    if (code != 0) {
        // The service may have heard, and complete them yet. After a kill they are reported again, not made anew beside it.
        CloudDiskCache::instance()->rows().nowNoted(tasks);
        const bool goesOn = ProcessEnd::sleep(PauseBeforeRetry);
        // Whoever logs in takes all away, and it is his login that the request would carry.
        const bool areAllWanted =
            std::none_of(entries.begin(), entries.end(), [](const auto& entry) { return entry->run->isRevoked(); });
        if (goesOn && areAllWanted) code = PdsDiskManager::current().batchUploadComplete(tasks);
    }
    record(entries, "batchUploadComplete<af>");
    QVector<TaskRunPtr> complete;
    for (const UploadCompletePtr& entry : entries) {
        if (code == 0 && entry->task->error == 0) {
            complete.append(entry->run);
            continue;
        }
        // Only its own report can fail it. Else one that is paused before that would be held with an error.
        CloudDiskCache::instance()->book().setError({entry->task->getlsid()}, 0);
        reportLater(entry, code != 0 ? "singleUploadComplete<fallback-fix>" : "singleUploadComplete<batch>");
    }
    if (!complete.isEmpty()) ends.endSent(complete);
}

// Uploads whose files the service doesn't show yet, in the order of their last bytes.
class LateEnds {
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds TimeToAppear{2000};

public:
    static LateEnds& instance() { return lasting<instance>(); }
    void add(const TaskRunPtr& run) {
        std::unique_lock lock(m_mutex);
        m_waiting.push_back({run, Clock::now() + TimeToAppear});
        const bool isAlone = m_waiting.size() == 1;
        lock.unlock();
        if (isAlone) endLater(TimeToAppear);
    }

private:
    void endLater(Clock::duration delay) {
        const auto end = [this] {
            TaskQueueManager::instance()->scheduleGenericTask([this] { endWhatIsDue(); }, "endUploads");
        };
        TimerManager::instance()->addTask(std::chrono::ceil<std::chrono::milliseconds>(delay) + TimeToCollect, end);
    }
    void endWhatIsDue() {
        QVector<TaskRunPtr> due;
        std::unique_lock lock(m_mutex);
        const auto now = Clock::now();
        for (; !m_waiting.empty() && m_waiting.front().second <= now; m_waiting.pop_front())
            due.append(m_waiting.front().first);
        const auto next = m_waiting.empty() ? now : m_waiting.front().second;
        lock.unlock();
        if (next > now) endLater(next - now);
        for (const TaskRunPtr& run : qAsConst(due)) run->adopt();
        const auto hasStayed = [](const TaskRunPtr& run) { return !UploadEnds::hasChanged(*run->task()); };
        const auto changed = std::stable_partition(due.begin(), due.end(), hasStayed);
        UploadEnds ends;
        if (changed != due.end()) ends.end(QVector<TaskRunPtr>(changed, due.end()), result::FileChanged);
        due.erase(changed, due.end());
        if (!due.isEmpty()) ends.end(due, task::Ok);
    }

    std::mutex m_mutex;  // guards the next
    std::deque<std::pair<TaskRunPtr, Clock::time_point>> m_waiting;
};

}  // namespace

void TaskQueueManager::scheduleUploadEnd(const TaskRunPtr& run) {
    run->handOver();
    LateEnds::instance().add(run);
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
    m_collectorCompletePool->enqueue(entry);
}

void TaskQueueManager::preBatchUploadComplete(std::vector<UploadCompletePtr>& entries) {
    for (;;) {
        const Entries more = m_collectorCompletePool->takeWaiting();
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
        entries.size() == 1 ? reportOne(entries.front(), ends) : reportTogether(entries, ends);
    for (const UploadCompletePtr& entry : single) reportOne(entry, ends);
}
