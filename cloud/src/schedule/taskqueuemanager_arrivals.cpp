#include <map>

#include "base/host/hooks.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "downloadends.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/taskresult.h"
#include "transfer/transferresult.h"

// Downloads whose bytes have arrived wait here for the disk, together: it takes many small files nearly as fast as one.
// Only then they get their names, and their tasks end in one step.

namespace {

using Arrivals = std::vector<ArrivalPtr>;

constexpr int MostWaiting = 100;  // each holds its file open

void end(const Arrivals& arrivals, qint64 code) {
    QVector<TaskRunPtr> runs;
    for (const ArrivalPtr& arrival : arrivals) {
        const QString lsid = arrival->run->task()->getlsid();
        // Its row gets this together with the task's end: one that still named the partial file could never be opened.
        if (code == task::Ok) cache().modify(lsid, CloudDiskDb::localPath, arrival->finalPath, true, false);
        else cache().modify(lsid, CloudDiskDb::currentSize, 0, true, false);
        runs.append(arrival->run);
    }
    endDownloads(runs, code);
    for (const TaskRunPtr& run : runs)
        if (const CloudFileBase& task = *run->task(); task.notifyFlag > 0)
            NotifyDownloadResult(task.getsid(), task.getlocalPath(), int(code), {});
}

}  // namespace

bool TaskQueueManager::scheduleDownloadEnd(const ArrivalPtr& arrival) {
    if (m_arrivalPool->waitingCount() >= MostWaiting) return false;
    arrival->run->handOver();
    m_arrivalPool->enqueue(arrival);
    return true;
}

void TaskQueueManager::endArrivals(ArrivalPtr first) {
    Arrivals arrivals = m_arrivalPool->takeWaiting();
    arrivals.push_back(std::move(first));
    QVector<DownloadInProgress*> files;
    QStringList paths;
    for (const ArrivalPtr& arrival : arrivals) {
        arrival->run->adopt();
        files.append(arrival->file.get());
        paths.append(arrival->finalPath);
    }
    const QVector<int> codes = DownloadInProgress::finishAll(files, paths);
    std::map<int, Arrivals> ended;
    for (int i = 0; i < codes.size(); i++) ended[codes[i]].push_back(arrivals[size_t(i)]);
    for (const ArrivalPtr& arrival : ended[TransferResult::MoveFailed]) {  // its name may be free in a moment
        arrival->run->handOver();
        scheduleGenericTask(
            [arrival] {
                arrival->run->adopt();
                end({arrival}, taskResult(arrival->file->finish(arrival->finalPath)));
            },
            "endArrivals");
    }
    ended.erase(TransferResult::MoveFailed);
    for (const auto& [code, those] : ended) end(those, taskResult(code));
}
