#include <algorithm>
#include <functional>

#include "base/async/processend.h"
#include "base/mapped.h"
#include "cache/taskcodes.h"
#include "schedule/downloadplace.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transfernotices.h"
#include "transfer/slicetiming.h"
#include "transfer/taskresult.h"
#include "transfer/transferresult.h"

// Small downloads whose bytes have all arrived wait here. Many of them get their final names together, because the
// local disk takes hardly longer for many small files than for one. Then their tasks end together, too, in one step of
// the book and one transaction.

namespace {

// How many arrived files may wait for their final names. Many of them are still in memory, and all are opened at once.
constexpr int MostWaiting = 100;
// If MostWaiting files are waiting, the thread of a download names up to this many of them together with its own file.
// Many threads can do so at once, and must not open too many files.
constexpr int MostOfHelper = 25;
constexpr int MostTries = 3;

QStringRef folderOf(const Arrival& arrival) { return arrival.finalPath.leftRef(arrival.finalPath.lastIndexOf('/')); }

// Queues a download again whose file can't be written or named now. Its next run deals with the reason, such as a full
// disk, or another download that uses the partial file.
void beginAgain(Arrival& arrival) {
    arrival.run->adopt();
    arrival.file.reset();
    arrival.run->task().staticCast<CloudFile>()->askAgain();
    arrival.run->queueAgain();
}

QVector<TaskRunPtr> runsOf(const Arrivals& arrivals) {
    return mapped<QVector<TaskRunPtr>>(arrivals, [](const ArrivalPtr& arrival) { return arrival->run; });
}

void endOfOneDrive(const Arrivals& arrivals, qint64 code) {
    for (const ArrivalPtr& arrival : arrivals) {
        arrival->run->adopt();
        const auto file = arrival->run->task().staticCast<CloudFile>();
        if (code == task::Ok)
            keepPlace(arrival->run->store(), file, arrival->place);
        else if (code != TransferResult::MoveFailed)
            arrival->run->store().modify(file->getlsid(), CloudDiskDb::currentSize, 0, true, false);
        arrival->file.reset();  // closes the partial file: the task's next run may need it
    }
    const QVector<Ending> endings = arrivals.front()->run->store().endDownloads(runsOf(arrivals), code);
    // Another thread tells the host: a hook may take long, and other downloads need this thread.
    const auto tell = [arrivals, endings, code] {
        const QVector<TaskRunPtr> runs = runsOf(arrivals);
        arrivals.front()->tell(runs, endings, code);
        for (int i = 0; i < runs.size(); i++)
            if (!goesOn(endings[i], code)) tellResult(*runs[i]->task(), int(code));
    };
    TaskQueueManager::instance()->scheduleGenericTask(tell, "endDownloads");
}

void end(Arrivals arrivals, qint64 code) {
    while (!arrivals.empty()) {
        const TaskStore* const store = &arrivals.front()->run->store();
        const auto others = std::stable_partition(arrivals.begin(), arrivals.end(), [store](const ArrivalPtr& arrival) {
            return &arrival->run->store() == store;
        });
        endOfOneDrive(Arrivals(arrivals.begin(), others), code);
        arrivals.erase(arrivals.begin(), others);
    }
}

}  // namespace

void TaskQueueManager::scheduleDownloadEnd(const ArrivalPtr& arrival) {
    arrival->run->handOver();
    if (m_arrivalPool.waitingCount() < MostWaiting) {
        m_arrivalPool.enqueue(arrival);
        if (m_arrivalPool.isStopped()) returnArrivals();
        return;
    }
    // Too many files are waiting, so this thread names some of them together with its own file. It takes only files of
    // the same folder. Otherwise a slow disk would delay files on other disks.
    int open = 0;
    const auto isShared = [&](const ArrivalPtr& other) {
        const bool is = open < MostOfHelper && folderOf(*other) == folderOf(*arrival);
        open += is;
        return is;
    };
    Arrivals arrivals = m_arrivalPool.takeWaiting(isShared);
    arrivals.push_back(arrival);
    placeArrivals(std::move(arrivals));
}

void TaskQueueManager::placeWaiting(const ArrivalPtr& first) {
    Arrivals arrivals = m_arrivalPool.takeWaiting();
    arrivals.push_back(first);
    placeArrivals(std::move(arrivals));
}

void TaskQueueManager::placeArrivals(Arrivals arrivals) {
    const auto isStopped = [](const ArrivalPtr& arrival) { return arrival->run->task()->status == STATUS_DOWN_STOP; };
    for (const ArrivalPtr& arrival : takeIf(arrivals, isStopped)) {
        arrival->file->discard();
        arrival->run->giveBack();  // a stop may be waiting until the run has ended
    }
    for (int tries = 1; !arrivals.empty(); ++tries) {
        arrivals = placeOnce(arrivals, tries < MostTries);
        if (!arrivals.empty()) ProcessEnd::sleep(std::chrono::milliseconds(SliceTiming::current().moveRetryMs));
    }
}

// Gives the files their final names. That may fail for a moment, for example while another program has locked the file
// to be replaced. If isRepeated is true, returns such files, to be tried again. Otherwise their tasks fail.
Arrivals TaskQueueManager::placeOnce(const Arrivals& arrivals, bool isRepeated) {
    QVector<CheckedFile> files;
    for (const ArrivalPtr& arrival : arrivals) files.append({arrival->file.get(), arrival->finalPath});
    const QVector<FilePlace> places = placeAll(files);
    const auto placed = std::make_shared<Arrivals>();
    Arrivals blocked;
    for (int i = 0; i < places.size(); i++) {
        const ArrivalPtr& arrival = arrivals[size_t(i)];
        const int code = places[i].code;
        if (code == TransferResult::Success) {
            arrival->place = places[i];
            placed->push_back(arrival);
        } else if (code == TransferResult::MoveFailed && isRepeated) {
            blocked.push_back(arrival);
        } else if (code == TransferResult::FileInUse || code == TransferResult::NoRoomForFile) {
            beginAgain(*arrival);
        } else if (code == TransferResult::StopRequested) {
            arrival->run->giveBack();
        } else {
            end({arrival}, taskResult(code));
        }
    }
    if (!placed->empty()) m_placedPool.enqueue(placed);
    if (m_placedPool.isStopped()) endPlaced({});
    return blocked;
}

void TaskQueueManager::endPlaced(Arrivals all) {
    for (const auto& more : m_placedPool.takeWaiting()) all.insert(all.end(), more->begin(), more->end());
    if (!all.empty()) end(all, task::Ok);
}

void TaskQueueManager::returnArrivals() {
    for (const ArrivalPtr& arrival : m_arrivalPool.takeWaiting()) beginAgain(*arrival);
}
