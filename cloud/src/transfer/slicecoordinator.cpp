#include "transfer/slicecoordinator.h"

#include <QScopeGuard>
#include <QThread>
#include <algorithm>

#include "platform/freefiles.h"
#include "sliceinbox.h"
#include "slicethreads.h"
#include "transfer/slicecheckpoints.h"

constexpr int idleRenewalsAllowed = 3;

template <class Slice>
SliceCoordinator<Slice>::SliceCoordinator(const QString& filePath, Queue& queue, SliceScheduler& scheduler,
                                          StopTest isStopRequested, QObject* parent)
    : QObject(parent),
      m_filePath(filePath),
      m_queue(queue),
      m_scheduler(scheduler),
      m_isStopRequested(std::move(isStopRequested)),
      m_inbox(std::make_shared<SliceInbox>()),
      m_abandoned(std::make_shared<std::atomic<bool>>(false)) {
    m_speedTimer.setTimerType(Qt::PreciseTimer);
    m_pauseTimer.setSingleShot(true);
    connect(&m_speedTimer, &QTimer::timeout, this, [this] {
        collectProgress();
        m_speedCallback();
    });
    connect(&m_checkpointTimer, &QTimer::timeout, this, [this] { save(Save::Changed); });
    connect(&m_pauseTimer, &QTimer::timeout, this, [this] { dispatchSlices(); });
}

template <class Slice>
SliceCoordinator<Slice>::~SliceCoordinator() = default;

template <class Slice>
int SliceCoordinator<Slice>::start() {
    if (m_stopped) return judge();
    for (const Slice& slice : queue().slices) m_saved.push_back({slice.state, doneBytes(slice)});
    const int code = prepareEventLoop() ? begin() : TransferResult::NoFreeFile;
    if (code != TransferResult::Success) return code;
    // A slice stays finished only if it has all its bytes. Every other slice waits, whatever state an earlier run has
    // left.
    changeSlices([](QVector<Slice>& slices) {
        for (Slice& slice : slices)
            if (slice.state != SliceFinished || doneBytes(slice) < slice.partSize) slice.state = SliceWaiting;
    });
    if (isFinished()) return judge();
    m_bytesAtRenewal = lastingBytes();
    run();
    const int result = judge();
    end(result);
    save(Save::All);
    if (!m_hasLostBytes) return result;
    forgetUnsaved();
    return result != TransferResult::Success ? result : TransferResult::DiskWriteFailed;
}

// Decides the result of the run. Only this function can make it a success.
template <class Slice>
int SliceCoordinator<Slice>::judge() {
    if (m_stopCode != TransferResult::Success) return m_stopCode;
    if (isFinished()) return confirm();
    return m_failure != TransferResult::Success ? m_failure : TransferResult::ConnectionCut;
}

template <class Slice>
void SliceCoordinator<Slice>::run() {
    QEventLoop loop;
    m_inbox->open();
    if (m_speedCallback) m_speedTimer.start(m_timing.speedMs);
    m_checkpointTimer.start(m_timing.checkpointMs);
    m_isRunning = true;
    m_scheduler.registerTask(this);
    while (handleInbox(), !isOver()) {
        // Don't wait if there are messages already: if a callback has run an event loop of its own, they have woken
        // only that loop.
        if (m_inbox->isEmpty()) loop.processEvents(QEventLoop::WaitForMoreEvents);
    }
    m_scheduler.unregisterTask(this);
    m_isRunning = false;
    m_speedTimer.stop();
    m_checkpointTimer.stop();
    m_pauseTimer.stop();
    m_inbox->close();
}

template <class Slice>
void SliceCoordinator<Slice>::updateConcurrency(int n) {
    m_inbox->write([&](SliceInbox::Mail& mail) { mail.granted = qMax(1, n); });
}

template <class Slice>
void SliceCoordinator<Slice>::stop(int code) {
    if (QThread::currentThread() != thread()) {
        m_inbox->write([&](SliceInbox::Mail& mail) {
            if (!mail.stop) mail.stop = code;
        });
        return;
    }
    if (m_stopped) return;
    m_stopped = true;
    m_stopCode = code;
    if (!m_isRunning) return;
    stopping(code);
    endDispatch();
    save(Save::Changed);
    // The timers go on until run() ends. Running slices may still need minutes, and their progress is shown and stored.
}

template <class Slice>
void SliceCoordinator<Slice>::handleInbox() {
    const SliceInbox::Mail mail = m_inbox->take();
    for (const auto& [index, outcome] : mail.outcomes) handleOutcome(index, outcome);
    if (mail.saved && isSaveDone()) takeSaved();
    if (mail.stop) stop(*mail.stop);
    if (mail.granted) m_granted = *mail.granted;
    if (mail.granted || !mail.outcomes.empty()) dispatchSlices();
}

template <class Slice>
void SliceCoordinator<Slice>::handleOutcome(int index, const SliceOutcome& outcome) {
    m_running.erase(
        std::find_if(m_running.begin(), m_running.end(), [&](const auto& running) { return running->index == index; }));
    const int fileCode = checkFile(outcome);
    int code = fileCode != TransferResult::Success ? fileCode : outcome.code;
    if (code != TransferResult::Success && isStopWanted()) code = TransferResult::StopRequested;
    changeSlices([&](QVector<Slice>& slices) {
        doneBytes(slices[index]) = outcome.doneBytes;
        slices[index].state = code == TransferResult::Success ? SliceFinished : SliceFailed;
        settle(slices[index], outcome);
    });
    m_scheduler.releaseSlice(this);

    if (fileCode != TransferResult::Success) return stop(code);
    const Slice slice = m_queue.slices.at(index);
    sliceEnded(slice, code);
}

template <class Slice>
bool SliceCoordinator<Slice>::hasFailed(int code) {
    if (code == TransferResult::Success) {
        m_pauseTimer.stop();
        if (unsavedFinishedSlices() >= finishedPerCheckpoint()) save(Save::Changed);
    } else if (code == TransferResult::StopRequested) {
        stop(code);
    } else if (code == TransferResult::UrlExpired) {
        m_renewalPending = true;
    } else if (!m_renewalPending && !m_stopped) {
        m_failure = code;
        return true;
    }
    return false;
}

// Starts as many slices as are allowed now, or ends the run if no slice is left. Call it whenever a slice may be able
// to start, for example after another one has ended. Otherwise the run could wait for ever.
template <class Slice>
void SliceCoordinator<Slice>::dispatchSlices() {
    if (!m_isRunning) return;
    if (m_stopped || m_pauseTimer.isActive()) return endDispatch();
    if (isStopWanted()) return stop(TransferResult::StopRequested);
    if (m_renewalPending) {
        if (!m_running.empty()) return endDispatch();
        renew();
        if (m_stopped) return;
    }
    const int code = prepareDispatch();
    if (code != TransferResult::Success) stop(code);
    if (m_stopped) return;

    const int allowed = parallelLimit(m_granted);
    bool refused = false;
    for (int index = nextSlice(0); index >= 0 && int(m_running.size()) < allowed; index = nextSlice(index + 1)) {
        refused = !m_scheduler.tryAcquireSlice(this);
        if (refused) break;
        startSlice(index);
    }
    if (int(m_running.size()) > m_mostRunning) {
        m_mostRunning = int(m_running.size());
        logPeak(m_mostRunning, allowed);
    }
    m_scheduler.finishSliceDispatch(this, refused);
    if (m_running.empty() && !refused) stop(TransferResult::Success);  // no slice is running, and none can start
}

template <class Slice>
bool SliceCoordinator<Slice>::isAskedToStop(const StopTest& caller) {
    return isProcessEnding() || (caller && caller());
}

template <class Slice>
int SliceCoordinator<Slice>::nextSlice(int from) const {
    for (int index = from; index < m_queue.slices.size(); ++index)
        if (m_queue.slices.at(index).state == SliceWaiting && isReady(m_queue.slices.at(index))) return index;
    return -1;
}

template <class Slice>
void SliceCoordinator<Slice>::startSlice(int index) {
    changeSlices([&](QVector<Slice>& slices) { slices[index].state = SliceRunning; });
    const auto running = std::make_shared<Running>(index, m_queue.slices.at(index));
    const auto stopTest = [asked = m_isStopRequested, abandoned = m_abandoned] {
        return *abandoned || isAskedToStop(asked);
    };
    m_running.push_back(running);
    runAside([inbox = m_inbox, running, job = makeJob(running, stopTest)] {
        SliceOutcome outcome{TransferResult::Failed, doneBytes(running->slice)};  // in case the job throws
        const auto report = qScopeGuard([&] {
            inbox->write([&](SliceInbox::Mail& mail) { mail.outcomes.emplace_back(running->index, outcome); });
        });
        if (prepareEventLoop())
            outcome = job();
        else
            outcome.code = TransferResult::NoFreeFile;
    });
}

// Runs a job on a pool thread. While the process ends, the pool runs no more jobs. Then the job runs on this thread,
// because the coordinator waits for its result.
template <class Slice>
void SliceCoordinator<Slice>::runAside(std::function<void()> job) {
    const auto isTaken = std::make_shared<std::atomic<bool>>(false);
    const auto once = [isTaken, job = std::move(job)] {
        if (!isTaken->exchange(true)) job();
    };
    sliceThreads().enqueue(once);
    if (sliceThreads().isStopped()) once();
}

// Gets new addresses. After that every unfinished slice is tried again.
template <class Slice>
void SliceCoordinator<Slice>::renew() {
    save(Save::All);
    if (m_stopped) return;
    endDispatch();
    const qint64 bytes = lastingBytes();
    m_idleRenewals = bytes == m_bytesAtRenewal ? m_idleRenewals + 1 : 1;
    m_bytesAtRenewal = bytes;
    if (m_idleRenewals > idleRenewalsAllowed) return stop(TransferResult::UrlExpired);

    const int code = renewAddresses();
    if (m_stopped) return;
    if (code != TransferResult::Success) return stop(code);
    if (isStopWanted()) return stop(TransferResult::StopRequested);
    m_renewalPending = false;
    m_failure = TransferResult::Success;
    changeSlices([](QVector<Slice>& slices) {
        for (Slice& slice : slices)
            if (slice.state != SliceFinished) slice.state = SliceWaiting;
    });
}

template <class Slice>
void SliceCoordinator<Slice>::pauseDispatch() {
    m_pauseTimer.start(m_timing.retryMs);
}

template <class Slice>
void SliceCoordinator<Slice>::endDispatch() {
    m_scheduler.finishSliceDispatch(this, false);
}

template <class Slice>
void SliceCoordinator<Slice>::abandonRunningSlices() {
    *m_abandoned = true;
}

template <class Slice>
int SliceCoordinator<Slice>::countSlices(SliceState state) const {
    return int(std::count_if(m_queue.slices.cbegin(), m_queue.slices.cend(),
                             [state](const Slice& slice) { return slice.state == state; }));
}

// Copies the progress of the running slices into the queue's records.
template <class Slice>
void SliceCoordinator<Slice>::collectProgress() {
    changeSlices([this](QVector<Slice>& slices) {
        for (const auto& running : m_running) {
            QMutexLocker lock(&running->mutex);
            doneBytes(slices[running->index]) = doneBytes(running->slice);
        }
    });
}

template <class Slice>
bool SliceCoordinator<Slice>::isUnsaved(int index) const {
    const Slice& slice = m_queue.slices.at(index);
    return m_saved[size_t(index)].state != slice.state || m_saved[size_t(index)].doneBytes != doneBytes(slice);
}

template <class Slice>
int SliceCoordinator<Slice>::unsavedFinishedSlices() const {
    int count = 0;
    for (int index = 0; index < m_queue.slices.size(); ++index)
        count += m_queue.slices.at(index).state == SliceFinished && isUnsaved(index);
    return count;
}

// Save::All stores all slices before it returns. Save::Changed stores only new progress. It leaves that to a pool
// thread, so that this thread can start further slices.
template <class Slice>
void SliceCoordinator<Slice>::save(Save what) {
    while (m_saveResult.valid()) {
        if (what == Save::Changed && !isSaveDone()) return;  // a later save() stores the changes
        takeSaved();                                         // may call stop(), which can begin another checkpoint
    }
    collectProgress();
    m_savingIndexes.clear();
    m_saving.clear();
    for (int index = 0; index < m_queue.slices.size(); ++index) {
        const Slice& slice = m_queue.slices.at(index);
        if (!canBeResumed() || (what == Save::Changed && !(isDue(slice) && isUnsaved(index)))) continue;
        m_savingIndexes.push_back(index);
        m_saving.append(slice);
    }
    if (m_saving.isEmpty() && what == Save::Changed) return;

    std::packaged_task<bool()> task([this, slices = m_saving] {
        if (!makeDurable()) m_hasLostBytes = true;
        return !m_hasLostBytes && (slices.isEmpty() || SliceCheckpoints::store().flush(slices));
    });
    m_saveResult = task.get_future();
    if (what == Save::All) {
        task();
        takeSaved();
        return;
    }
    const auto shared = std::make_shared<std::packaged_task<bool()>>(std::move(task));
    runAside([shared, inbox = m_inbox] {
        (*shared)();
        inbox->write([](SliceInbox::Mail& mail) { mail.saved = true; });
    });
}

template <class Slice>
bool SliceCoordinator<Slice>::isSaveDone() const {
    return m_saveResult.valid() && m_saveResult.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

template <class Slice>
void SliceCoordinator<Slice>::takeSaved() {
    const bool isSaved = m_saveResult.get();
    if (m_hasLostBytes) stop(TransferResult::DiskWriteFailed);
    if (!isSaved) return;  // the same slices are stored next time
    for (int i = 0; i < m_saving.size(); ++i)
        m_saved[size_t(m_savingIndexes[size_t(i)])] = {m_saving.at(i).state, doneBytes(m_saving.at(i))};
    if (m_checkpointCallback && canBeResumed()) m_checkpointCallback(lastingBytes());
}

// Sets the records back to the last checkpoint, because the disk has lost bytes that were written since then.
template <class Slice>
void SliceCoordinator<Slice>::forgetUnsaved() {
    changeSlices([this](QVector<Slice>& slices) {
        for (int index = 0; index < slices.size(); ++index) {
            slices[index].state = m_saved[size_t(index)].state;
            doneBytes(slices[index]) = m_saved[size_t(index)].doneBytes;
        }
    });
}

template class SliceCoordinator<SliceDownloadInfo>;
template class SliceCoordinator<SliceUploadInfo>;
