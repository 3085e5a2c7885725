#include "cache/taskrun.h"

#include <QThread>
#include <exception>

#include "bookstep.h"
#include "cache/clouddiskcache.h"

// Its bytes may be older than that.
static bool isAskedAgain(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && file->operType == OperDownload && file->isAskedAgain != 0;
}

TaskRunPtr TaskRun::take(const QString& lsid, bool* isOurs) { return take(*CloudDiskCache::instance(), lsid, isOurs); }

TaskRunPtr TaskRun::take(TaskStore& store, const QString& key, bool* isOurs, bool alsoHeld) {
    if (isOurs) *isOurs = false;
    TaskBook::Step step(store.book());
    TaskBook::Core& s = step.s;
    if (TaskRun* run = s.runs.value(key))
        return run->m_thread == QThread::currentThreadId() ? run->weak_from_this().lock() : nullptr;
    TaskBook::Entry* e = s.find(key);
    if (!e) return nullptr;
    // A host that transfers by itself calls nobody, and may have written "running" first. To the mounted drive's a shut gate is no
    // failure: the task goes on when that has opened again.
    const bool isOpen = s.isOpen(*e) && (e->direction == Direction::Down || !s.uploadsArePaused);
    const bool isStarted = e->state() == task::State::Waiting || e->state() == task::State::Running;
    if (s.hidesFolders() && !e->isMade && isStarted) {
        s.noteCall(*e);
        if (!isOpen && !e->isRoot() && e->state() == task::State::Running) step.backToWaiting(*e);
    }
    if (!isOpen) return nullptr;
    const bool isMeant = e->record->status == STATUS_UP_RUN || (alsoHeld && e->state() == task::State::Held);
    const bool isOfHost = s.isHidden(*e) && !e->isMade && isStarted;
    if (!isOfHost && !s.waits(*e) && (e->folder || !isMeant)) return nullptr;
    TaskRunPtr run;
    try {
        run.reset(new TaskRun(store, e->record));
    } catch (...) {  // nobody else would call it again
        step.fail(*e, task::Failed, StageUnchanged);
        throw;
    }
    run->m_thread = QThread::currentThreadId();
    s.runs[key] = run.get();
    s.unpark(*e);
    if (isOurs) *isOurs = true;
    return run;
}

TaskRun::~TaskRun() {
    if (std::uncaught_exceptions() > 0)
        end(task::Failed);
    else if (!m_thread)  // handed over, and nobody has got it
        callAgain();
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
    TaskBook::Entry* e = step.s.find(m_task->getlsid());
    const bool isShown = state != task::State::Sent || !step.s.listsFiles();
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
    step.s.runs.remove(lsid);
    step.s.runEnded.notify_all();
    TaskBook::Entry* e = step.s.find(lsid);  // the record that the book holds now
    if (!e) return;
    // Whoever worked on it may have changed these after the command had its row written.
    if (m_revoked) step.due(*e, {CloudDiskDb::status2, CloudDiskDb::error}, false);
    last(*e);
    if (m_isMoved) step.loseElsewhere(*e);  // also what would go on there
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

void TaskRun::callAgain() {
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
        if (e.isOver()) return;
        // A sent file keeps its run when the folder above is paused, or its scan fails. If the report of the file then finds
        // no login, the file waits for the same as the folder.
        const auto isFolderHeld = [&] {
            const TaskBook::Entry* const above = step.s.blocker(e);
            return above && step.s.isHeldWhole(*above);
        };
        if (code == task::Ok && m_isGone &&
            step.isLost(e)) {  // somebody has missed it, or its folder, since it was made
            if (!e.folder) step.lose(e);
            step.letGo(e);
            ending = Ending::Released;
        } else if (code == task::Ok && isAskedAgain(*m_task)) {
            step.letGo(e);
            ending = Ending::Released;
        } else if (code == task::Ok && m_isAskedAgain) {
            step.beginAnew(e);
            e.record->status2 = STAGE_DONE;  // its next run looks whether there is anything to send
            step.letGo(e);
            ending = Ending::Released;
        } else if (code == task::Ok) {
            const auto isUnread = [](const TaskBook::Entry& folder) {  // it is there, but not what is in it
                return folder.folder && folder.hasFailed() && folder.record->scanFinished == 2;
            };
            if (!e.isRoot() && !isUnread(e)) {
                step.set(e, task::State::Finished, 0,
                         m_task->status2 == STAGE_RAPID ? int(STAGE_RAPID) : int(STAGE_DONE));
            } else if (e.isRoot() && (e.direction == Direction::Down || e.record->status2 <= STAGE_BEGUN)) {
                e.record->status2 = STAGE_DONE;  // it exists; lists show from now on that its files are on their way
                step.due(e, {CloudDiskDb::status2}, false);
            }
            step.changed(e);
            for (TaskBook::Entry* above = step.s.parentOf(e); above && e.direction == Direction::Down;
                 above = step.s.parentOf(*above)) {
                above->isMade = true;  // its folders are there, too
                if (!above->isRoot() && above->hasFailed() && !isUnread(*above))
                    step.set(*above, task::State::Finished, 0, STAGE_DONE);
            }
            step.showEnded(e);
            // A gate that has opened meanwhile left it alone, and the key for its scan may have come while that was shut.
            if (m_revoked && e.isRoot() && step.s.waits(e) && !step.s.isBusy(e.lsid)) step.call(e);
            ending = Ending::Finished;
        } else if (m_revoked || (task::isOfLogin(code) && (m_hasNewLogin || isFolderHeld())) ||
                   (m_isAskedAgain && isOfSaving(code))) {
            step.letGo(e);
            ending = Ending::Released;
        } else {
            step.fail(e, code, stage);
            if (e.direction == Direction::Up && !e.isRoot()) step.showEnded(e);
            ending = Ending::Failed;
        }
    });
    return ending;
}
