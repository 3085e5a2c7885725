#include "cache/taskrun.h"

#include <QThread>
#include <exception>

#include "bookstep.h"
#include "cache/clouddiskcache.h"

// Returns whether a download was requested again since it last looked at the service: its bytes may be outdated.
static bool isDownloadAskedAgain(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && file->operType == OperDownload && file->isAskedAgain != 0;
}

TaskRunPtr TaskRun::take(const QString& lsid, bool* isOurs) { return take(*CloudDiskCache::instance(), lsid, isOurs); }

TaskRunPtr TaskRun::take(TaskStore& store, const QString& key, bool* isOurs, bool alsoHeld) {
    if (isOurs) *isOurs = false;
    TaskBook::Step step(store.book());
    TaskBook::Core& core = step.core;
    if (TaskRun* run = core.runs.value(key))
        return run->m_thread == QThread::currentThreadId() ? run->weak_from_this().lock() : nullptr;
    TaskBook::Entry* e = core.find(key);
    if (!e) return nullptr;
    // On the mounted drive, a host may begin a file's transfer itself, without a queue, and write "running" into the
    // record. If a gate is shut, the file waits instead. noteWanted() marks it, so that it is queued when the gate
    // opens.
    const bool isOpen = core.isOpen(*e) && (e->direction == Direction::Down || !core.uploadsArePaused);
    const bool isStarted = e->state() == task::State::Waiting || e->state() == task::State::Running;
    const bool isOfHost = step.rules.hostsBeginTransfers && !e->isMade && isStarted;
    if (isOfHost) {
        core.noteWanted(*e);
        if (!isOpen && !e->isRoot() && e->state() == task::State::Running) step.backToWaiting(*e);
    }
    if (!isOpen) return nullptr;
    const bool isMeant = e->record->status == STATUS_UP_RUN || (alsoHeld && e->state() == task::State::Held);
    if (!core.waits(*e) && !(e->folder ? isOfHost : isMeant)) return nullptr;
    TaskRunPtr run;
    try {
        run.reset(new TaskRun(store, e->record));
    } catch (...) {  // otherwise the task would wait, and nobody would queue it again
        step.fail(*e, task::Failed, StageUnchanged);
        throw;
    }
    run->m_thread = QThread::currentThreadId();
    core.runs[key] = run.get();
    core.unpark(*e);
    if (isOurs) *isOurs = true;
    return run;
}

TaskRun::~TaskRun() {
    if (std::uncaught_exceptions() > 0)
        end(task::Failed);
    else if (!m_thread)  // handed over, but no thread has adopted it
        queueAgain();
    else
        giveBack();
}

bool TaskRun::isMine() const {
    TaskBook::Step step(m_store.book());
    return !m_over && m_thread == QThread::currentThreadId();
}

bool TaskRun::move(task::State state) {
    TaskBook::Step step(m_store.book());
    if (m_revoked || m_over) return false;
    TaskBook::Entry* e = step.core.find(m_task->getlsid());
    const bool isShown = state != task::State::Sent || step.rules.showsPausingAndSent;
    if (e && !e->isRoot() && isShown) step.set(*e, state);
    return true;
}

void TaskRun::handOver() {
    TaskBook::Step step(m_store.book());
    m_thread = nullptr;
}

void TaskRun::adopt() {
    TaskBook::Step step(m_store.book());
    m_thread = QThread::currentThreadId();
}

template <class Step, class Last>
void TaskRun::close(Step& step, Last last) {
    if (m_over) return;
    m_over = true;
    const QString lsid = m_task->getlsid();
    step.core.runs.remove(lsid);
    step.core.runEnded.notify_all();
    TaskBook::Entry* e = step.core.find(lsid);  // after a new login, e->record can be another object than m_task
    if (!e) return;
    // A command may have written the row before the worker changed these fields. So they are written once more.
    if (m_revoked) step.due(*e, {CloudDiskDb::status2, CloudDiskDb::error}, false);
    last(*e);
    if (m_isMoved) step.uploadAgainIfMoved(*e);  // otherwise an upload would still go to the moved folder
}

template <class Step>
void TaskRun::giveBack(Step& step, bool isParked) {
    close(step, [&](TaskBook::Entry& e) {
        if (m_revoked) return step.letGo(e);
        const task::State state = e.state();
        if ((state == task::State::Running || state == task::State::Sent) && !e.isRoot()) step.backToWaiting(e);
        if (isParked) step.park(e);
    });
}

void TaskRun::giveBack() {
    TaskBook::Step step(m_store.book());
    giveBack(step, false);
}

void TaskRun::park() {
    TaskBook::Step step(m_store.book());
    giveBack(step, true);
}

void TaskRun::queueAgain() {
    TaskBook::Step step(m_store.book());
    close(step, [&](TaskBook::Entry& e) {
        if (!e.isOver()) step.letGo(e);
    });
}

Ending TaskRun::end(qint64 code, int stage) {
    TaskBook::Step step(m_store.book());
    return end(step, code, stage);
}

QVector<Ending> TaskRun::endAll(const QVector<TaskRunPtr>& runs, qint64 code, int stage) {
    QVector<Ending> endings;
    if (runs.isEmpty()) return endings;
    TaskBook::Step step(runs.first()->m_store.book());
    for (const TaskRunPtr& run : runs) endings.append(run->end(step, code, stage));
    return endings;
}

template <class Step>
Ending TaskRun::end(Step& step, qint64 code, int stage) {
    Ending ending = Ending::Over;
    close(step, [&](TaskBook::Entry& e) {
        if (code == task::Ok && hasArrivedAfterStop(step, e)) {
            if (const auto file = m_task.dynamicCast<CloudFile>()) file->hasComeAfterStop = 1;
            step.finish(e, m_task->status2 == STAGE_RAPID ? STAGE_RAPID : STAGE_DONE);
            // After finish(): a stop that adds the id later than this sees the new state, and removes the id itself.
            m_store.forgetDeleted(e.record->id);
            ending = Ending::Finished;
        }
        if (e.isOver()) return;
        if (code == task::Ok ? prepareNextRun(step, e) : isExcused(step, e, code)) {
            step.letGo(e);
            ending = Ending::Released;
        } else if (code == task::Ok) {
            step.finish(e, m_task->status2 == STAGE_RAPID ? STAGE_RAPID : STAGE_DONE);
            // A gate that opens queues no task that has a run. So if this is a top folder that still has to be scanned,
            // it is queued now.
            if (m_revoked && e.isRoot() && step.core.waits(e) && !step.core.isBusy(e.lsid)) step.queueWhenReady(e);
            ending = Ending::Finished;
        } else {
            step.fail(e, code, stage);
            if (e.direction == Direction::Up && !e.isRoot()) step.showEnded(e);
            ending = Ending::Failed;
        }
    });
    return ending;
}

// Returns whether the service has stored an upload that the user had stopped a moment before. Returns false if they
// have requested the file again since: then the new task takes over what the stopped one has sent.
template <class Step, class Entry>
bool TaskRun::hasArrivedAfterStop(const Step& step, const Entry& e) const {
    const bool isStoppedUpload = e.state() == task::State::Stopped && e.direction == Direction::Up && !e.folder;
    return isStoppedUpload && !m_isGone && !m_isMoved && !step.core.onItsWay(*e.record);
}

// Returns whether the task has to run once more after a success, and prepares an upload for that.
template <class Step, class Entry>
bool TaskRun::prepareNextRun(Step& step, Entry& e) const {
    if (m_isGone && step.isFolderGone(e)) {  // the service no longer has this folder, or the file's folder
        if (!e.folder) step.uploadAgain(e);
        return true;
    }
    if (isDownloadAskedAgain(*m_task)) return true;
    if (!m_isUploadAskedAgain) return false;
    step.transferFromStart(e);
    e.record->status2 = STAGE_DONE;  // so the next run first checks whether the file has changed
    return true;
}

// Returns true if the task doesn't fail with this error.
template <class Step, class Entry>
bool TaskRun::isExcused(const Step& step, const Entry& e, qint64 code) const {
    if (m_revoked || (m_isUploadAskedAgain && isOfSaving(code))) return true;
    if (!task::isOfLogin(code)) return false;
    // If a folder is paused, files whose bytes are all sent keep their runs, so that they are still reported to the
    // service. If such a report fails for lack of a login, the file doesn't fail, but is paused like its folder.
    const Entry* const above = step.core.blocker(e);
    return m_hasNewLogin || (above && step.core.isPausedWhole(*above));
}
