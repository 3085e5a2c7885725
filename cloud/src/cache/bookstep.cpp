#include "bookstep.h"

#include <algorithm>

#include "base/log.h"
#include "base/mapped.h"
#include "cache/sameness.h"
#include "net/businesstype.h"

using task::State;
using Kind = FolderStatsCounter::Kind;

const QVector<int> StateColumns{CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error};
const QVector<int> UploadedColumns = StateColumns + QVector<int>{CloudDiskDb::transferUrl};
const QVector<int> FinishedRootColumns{CloudDiskDb::status,       CloudDiskDb::status2,          CloudDiskDb::error,
                                       CloudDiskDb::scanFinished, CloudDiskDb::showInFinishList, CloudDiskDb::size,
                                       CloudDiskDb::currentSize};
const QVector<int> ScanColumn{CloudDiskDb::scanFinished};
const QVector<int> LostFolderColumns =
    StateColumns + QVector<int>{CloudDiskDb::psid, CloudDiskDb::sid, CloudDiskDb::currentSize, CloudDiskDb::askedAt};
const QVector<int> LostColumns = LostFolderColumns + QVector<int>{CloudDiskDb::transferUrl, CloudDiskDb::taskId};

TaskBook::Step::~Step() {
    for (const QString& lsid : qAsConst(m_rescans)) {
        Entry* const root = core.find(lsid);
        if (!root || root->isOver()) continue;
        askScan(*root);
        root->queuedIn = 0;  // or queue() would skip the folder if this step has queued it before
        queueWhenReady(*root);
    }
    for (const QString& lsid : qAsConst(m_roots))
        if (Entry* root = core.find(lsid)) {
            rollUp(*root);
            core.list(*root);
        }
    TaskStore& store = core.store;
    store.rows().note(m_notes);  // before the mutex is free, so that a flush() by another thread writes these rows, too
    if (m_isLongCommand && --core.longCommands == 0) core.commandEnded.notify_all();
    m_lock.unlock();
    // After a click of the user, write the folders' rows first. If the process is killed then, load() stops or (only on
    // the disk) pauses what lies in them, too. Without a click, finished top folders stay last. On the disk, nobody
    // would continue their files after a kill if the folders' rows were written first.
    const auto isFolder = [](const CloudFileBasePtr& task) { return task->nodeType == NodeFolder; };
    if (m_isByUser) std::stable_partition(m_now.begin(), m_now.end(), isFolder);
    if (!m_now.isEmpty()) store.rows().nowNoted(m_now);
    if (m_isLongCommand || !m_notes.isEmpty()) store.rows().deliver();
    if (!m_ready.isEmpty()) store.queue(m_ready);
    for (const DownloadEnd& end : qAsConst(m_downloadEnds)) end.log();
}

void TaskBook::Step::DownloadEnd::log() const {
    const auto line = [this](level::Level importance, const char* text) {
        CLOUD_LOG_PLAIN(importance) << text << " |root lsid=" << root->getlsid() << "|root name" << root->getname()
                                    << " |oldStatus=" << oldStatus << "|oldStatus2=" << oldStage
                                    << " |finished=" << root->finishedChildCount
                                    << "|totalchild=" << root->totalChildCount
                                    << "|errorchild=" << root->errorChildCount
                                    << " |expectedFileCount=" << root->totalFileCount
                                    << " |currentSize=" << root->currentSize
                                    << "|fixedTotalSize=" << root->fixedTotalSize << " |scanFinished=" << oldScan;
    };
    if (!isFinished)
        return line(level::info, " skip mark download folder finish: scan found zero children but folder has content");
    if (oldScan == SCAN_INCOMPLETE)
        line(level::warning, " fallback finish stopped download folder after all children settled");
    else if (root->totalChildCount < root->totalFileCount || root->currentSize < root->fixedTotalSize)
        line(level::info,
             " mark download folder finish although statsDir is not reached because all children are settled");
    line(level::info, " mark download folder finish after all children finished");
}

void TaskBook::Step::due(const Entry& e, const QVector<int>& fields, bool atOnce) {
    m_notes.append({e.record, fields});
    // What the user has clicked is written at once, so that a kill can't undo it. On the classic tree everything is
    // written at once, except "running": after a restart such a task waits anyway.
    if (atOnce || m_isByUser || (rules.writesAtOnce && e.state() != State::Running)) m_now.append(e.record);
}

void TaskBook::Step::changed(const Entry& e) {
    if (const Family* family = e.isRoot() ? e.own : e.root) m_roots.insert(family->lsid);
}

static bool isOnItsWay(State state) {
    return state == State::Waiting || state == State::Running || state == State::Sent;
}

void TaskBook::Step::set(Entry& e, State state, qint64 error, int stage) {
    if (state != State::Waiting) core.unpark(e);
    const int status = task::status(state, e.direction);
    const bool isSameStage = stage == TaskRun::StageUnchanged || e.record->status2 == stage;
    const bool isSameButState = e.record->error == error && isSameStage;
    if (e.record->status == status && isSameButState) return;
    // After a restart, a file that was waiting, running or sent waits anyway. So changes between these states needn't
    // be written.
    const bool isKnown =
        !e.folder && !rules.writesAtOnce && isSameButState && isOnItsWay(e.state()) && isOnItsWay(state);
    e.record->status = status;
    e.record->error = error;
    if (stage != TaskRun::StageUnchanged) e.record->status2 = stage;
    if (e.folder && state == State::Finished) {
        e.record->showInFinishList = 1;
        due(e, {CloudDiskDb::showInFinishList}, false);
    }
    core.count(e);
    changed(e);
    // Anybody can use an upload's signed address. So it is deleted from the row by the write that ends the upload.
    const bool hasAddress = e.direction == Direction::Up && task::isOver(state);
    const auto upload = hasAddress ? e.record.dynamicCast<CloudFile>() : nullptr;
    if (upload) upload->settransferUrl({});
    if (!isKnown) due(e, upload ? UploadedColumns : StateColumns, state == State::Finished || e.hasFailed());
}

void TaskBook::Step::setScan(Entry& e, int scan) {
    if (e.record->scanFinished == scan) return;
    e.record->scanFinished = scan;
    changed(e);
    due(e, ScanColumn, false);
}

// If a scan has failed to list this subfolder, lets the next scan try again and returns true.
bool TaskBook::Step::allowRescan(Entry& e) {
    if (!e.folder || e.isRoot() || e.record->scanFinished != SCAN_INCOMPLETE) return false;
    setScan(e, rules.marksSubfoldersAsDue ? SCAN_DUE : SCAN_COMPLETE);
    return true;
}

// The row of a paused folder says "paused" (see rowStatus()). So it is written even though the record stays the same.
void TaskBook::Step::setPausedFolder(Entry& e, bool isHeld) {
    if (!e.folder || e.isPausedFolder == isHeld) return;
    e.isPausedFolder = isHeld;
    due(e, StateColumns, false);
}

void TaskBook::Step::backToWaiting(Entry& e) {
    const Entry* above = core.blocker(e);
    const bool isHeld = (above && above->isPausedFolder) || (e.isOver() && !e.folder && core.beginsPaused(e));
    // If the folder above waits for a login, the next login starts it and everything in it that has the same error. So
    // the task gets this error, too.
    const bool waitsForLogin = above && core.isPausedWhole(*above) && task::isOfLogin(above->record->error);
    set(e, isHeld ? State::Held : State::Waiting, waitsForLogin ? above->record->error.loadAcquire() : 0);
}

void TaskBook::Step::showEnded(Entry& e) {
    Entry* const root = e.isRoot() ? &e : core.rootOf(e);
    if (!root || root->record->showInFinishList == 1) return;
    root->record->showInFinishList = 1;
    core.list(*root);
    due(*root, {CloudDiskDb::showInFinishList}, false);
}

// ---- adding ----

bool TaskBook::Step::add(const CloudFileBasePtr& task, Era era) {
    const QString lsid = task->getlsid();
    const Direction direction = directionOf(*task);
    if (era.number && era.number != core.side(direction).era) return false;
    const Entry* parent = nullptr;
    if (const QString folder = core.parentKey(*task); !folder.isEmpty()) {
        parent = core.find(folder);
        if (!parent && era.number) return false;
        if (core.isStopped(parent)) return false;
    }
    Entry* const known = core.find(lsid);
    // Refuse a second task for the same transfer. Uploads that a scan has found or a host adds aren't checked here: a
    // scan looks for known tasks itself, and a host has to.
    const bool isAskedFor = direction == Direction::Down || (era.number && task->getplsid().isEmpty());
    if (!known && isAskedFor && core.onItsWay(*task)) return false;
    if (known) core.erase(*known);
    Entry& e = core.insert(task);
    e.isWanted = parent;
    // On the mounted drive a new top folder has to be scanned, unless a host adds it: a host passes no era, and also
    // adds what lies in the folder.
    if (e.folder && !rules.marksSubfoldersAsDue)
        e.record->scanFinished = e.isRoot() && era.number ? SCAN_DUE : SCAN_COMPLETE;
    else if (e.isRoot() && e.state() == State::Waiting)
        e.record->scanFinished = SCAN_DUE;
    // If the user has clicked "pause all" since the request began, and not "start all" after it, a task at the top is
    // paused. A task in a folder is paused if its folder is.
    const bool isAskedBefore = !parent && era.number && era.click != core.side(direction).click;
    if (core.beginsPaused(e) || (isAskedBefore && core.side(direction).isAllPaused)) {
        setPausedFolder(e, true);
        if (!e.folder && e.state() == State::Waiting) set(e, State::Held);
    }
    const Entry* above = core.blocker(e);
    // blocker() doesn't find every paused folder. For example, if the user has paused the top folder and then started a
    // file in one folder there, other folders that weren't made yet are still paused. So new tasks in them are paused
    // here.
    if (!above && parent && !parent->isRoot() && parent->state() == State::Held) above = parent;
    if (above && e.state() == State::Waiting) {
        e.record->status = task::status(State::Held, direction);
        e.record->error = core.errorBelow(e, above->record->error);
        core.count(e);
    }
    changed(e);
    return true;
}

// ---- loading ----

void TaskBook::Step::load(const Tasks& tasks) {
    QVector<Entry*> loaded;
    loaded.reserve(tasks.size());
    for (const CloudFileBasePtr& task : tasks)
        // A task without an lsid would count as the folder above all tasks at the top, also above itself.
        if (!task->getlsid().isEmpty() && !core.find(task->getlsid()))
            loaded.append(&core.insert(task, Core::Show::Later));
    for (Entry* e : qAsConst(loaded)) {
        if (e->state() == task::State::Pausing) set(*e, task::State::Held, e->record->error);
        // Lists don't show tasks with STATUS_NONE, so such a task waits from now on.
        if (e->record->status == STATUS_NONE) set(*e, task::State::Waiting, e->record->error);
        // A top folder that has failed in part has no error, like a paused one. But it doesn't count as paused.
        const bool hasFailedInPart = e->isRoot() && e->record->status2 == STAGE_PARTLY;
        e->isPausedFolder = e->folder && e->state() == task::State::Held && !e->record->error && !hasFailedInPart;
        const bool isThere = e->isMade && !e->isAtTop;
        // The row of this folder says "paused". In memory its state is finished or waiting instead, and isPausedFolder
        // remembers the pause.
        if (e->isPausedFolder && (isThere || !rules.pausesFolders)) {
            e->record->status = task::status(isThere ? State::Finished : State::Waiting, e->direction);
            core.count(*e);
        }
        if (e->isRoot() && !rules.marksSubfoldersAsDue) readNotes(*e);
        e->isWanted = e->state() != task::State::Held;
        e->isAsleep = e->isAtTop && !e->isOver();
    }
    for (Entry* e : qAsConst(loaded)) {
        Entry* const root = core.rootOf(*e);
        // If a task has a login error, the user hasn't paused its top folder: a pause would have removed the error. The
        // folder's row says "paused" only because nothing in the folder could go on.
        if (root && rules.pausesFolders && e->hasFailed() && task::isOfLogin(e->record->error))
            root->isPausedFolder = false;
        if (!e->folder && e->direction == Direction::Up && root && root->state() != task::State::Stopped &&
            e->state() == task::State::Stopped) {
            e->isLeftOut = true;
            core.count(*e);
        }
        // The row says that the folder was made, but has no sid. So the folder is made again. Otherwise nobody would
        // queue what waits in it.
        const bool isLost = e->folder && e->direction == Direction::Up && !e->isMade && root && !root->isOver() &&
                            e->state() == task::State::Finished;
        if (isLost || e->state() == task::State::Running || e->state() == task::State::Sent) backToWaiting(*e);
    }
    // The process may have ended before the rows below a folder were written. So unfinished tasks in a stopped folder
    // are stopped now. On the disk, tasks in a paused folder are paused, and those in a failed top folder get its
    // error.
    for (const Entry* folder : qAsConst(loaded)) {
        const bool isStopped = folder->folder && folder->state() == task::State::Stopped;
        const bool isHeld = folder->isPausedFolder || (folder->isRoot() && folder->state() == task::State::Held);
        if (!isStopped && !(isHeld && rules.pausesFolders)) continue;
        for (Entry* e : core.below(*folder))
            if (!e->isOver() && (isStopped || e->state() != task::State::Held))
                // Don't copy the folder's own state: it can be Finished although the folder is paused.
                set(*e, isStopped ? State::Stopped : State::Held, folder->record->error);
    }
    if (rules.trustsFolderSizes) return;  // on the disk, showCounters() shows the sums later
    for (const auto& [lsid, root] : core.roots) {
        root->own->isShown = true;
        core.show(*root->own);
        changed(*root);
    }
}

// An older version scanned each folder of the mounted drive separately, and the folder's row tells whether that was
// done. If one of these folders is still to be scanned, the top folder is scanned again.
void TaskBook::Step::readNotes(Entry& root) {
    if (root.state() == State::Stopped) return;
    bool isWhole = root.isScanned();
    for (const Family* family : core.familiesFrom(root)) {
        Entry& folder = *family->folder;
        if (&folder == &root || folder.record->scanFinished != SCAN_DUE || folder.state() == State::Stopped) continue;
        isWhole = false;
        setScan(folder, SCAN_COMPLETE);
    }
    if (isWhole) return;
    setScan(root, SCAN_DUE);
    core.reopen(root);
}

void TaskBook::Step::putIn(Step& made) {
    // `made` has the tasks from the rows, this book only the few that were added since clear(). If both have a task,
    // this book's record is newer and stays.
    for (const auto& [lsid, known] : core.entries) {
        if (Entry* const row = made.core.find(lsid)) made.core.erase(*row);
        Entry& e = made.core.insert(known->record);
        e.isMade = known->isMade;
        e.isPausedFolder = known->isPausedFolder;
        e.isWanted = known->isWanted;
        e.isAsleep = known->isAsleep;
        e.isLeftOut = known->isLeftOut;
        made.core.count(e);
        if (known->isParked) made.core.park(e);
    }
    made.core.askedScans.unite(core.askedScans);
    core.swapTasks(made.core);
    m_roots.swap(made.m_roots);
}

void TaskBook::Step::keepRowsOf(const Core& book) {
    const auto isUnknown = [&book](const CloudFileBasePtr& task) {
        const Entry* e = book.find(task->getlsid());
        return !e || e->record != task;
    };
    m_notes.erase(std::remove_if(m_notes.begin(), m_notes.end(), [&](const auto& row) { return isUnknown(row.task); }),
                  m_notes.end());
    m_now.erase(std::remove_if(m_now.begin(), m_now.end(), isUnknown), m_now.end());
}

// ---- queueing what is ready ----

void TaskBook::Step::queueWhenReady(Entry& e) {
    core.noteWanted(e);
    const TaskScanPtr scan = core.scans.value(e.lsid);
    const bool isScanned = e.isScanned() || (scan && !scan->isRevoked());
    if (!isScanned && !e.isOver()) askScan(e);
    const Entry* above = core.parentOf(e);
    // An upload whose folder doesn't exist yet is queued later.
    const bool isReady = e.direction == Direction::Down || !above || above->isMade;
    if (isReady) queue(e);
}

void TaskBook::Step::askScan(Entry& folder) {
    core.askedScans.insert(folder.lsid);
    setScan(folder, SCAN_DUE);
}

void TaskBook::Step::queue(Entry& e) {
    if (e.queuedIn == m_number) return;
    e.queuedIn = m_number;
    core.unpark(e);
    if (!e.isScanned()) m_ready.scans << e.lsid;
    if (rules.makesFoldersBeforeScan ? e.isRoot() && e.isMade : !e.isScanned() && e.direction == Direction::Up) return;
    if (!e.folder)
        (e.direction == Direction::Up ? m_ready.uploads : m_ready.downloads) << e.lsid;
    else
        (e.direction == Direction::Up ? m_ready.uploadFolders : m_ready.downloadFolders) << e.lsid;
}

void TaskBook::Step::queueBelow(const Entry& folder) {
    for (Entry* e = folder.own ? folder.own->first : nullptr; e; e = e->next) {
        if (core.waits(*e) && !core.runs.contains(e->lsid)) queueWhenReady(*e);
        if (e->folder && e->isMade) queueBelow(*e);
    }
}

void TaskBook::Step::queueWanted(Direction direction) {
    for (const auto& [lsid, e] : core.entries) {
        const bool isWanted = e->direction == direction && e->isWanted && !core.topOf(*e).isAsleep;
        if (isWanted && core.waits(*e) && !core.isBusy(lsid)) queueWhenReady(*e);
    }
}

TaskBook::Way TaskBook::Step::wayOf(Entry& e, qint64& code) {
    code = e.record->error;
    if (task::isFinalOwnError(code)) return Way::Closed;
    code = task::Ok;
    if (!e.record->getpsid().isEmpty()) return Way::Open;
    const Entry* above = core.find(e.record->getplsid());
    if (!above) return Way::Waits;
    const QString sid = above->record->getsid(), path = above->record->getserverFilePath();
    if (sid.isEmpty()) {
        code = core.errorBelow(e, above->record->error);
        return code == task::Ok ? Way::Waits : Way::Closed;
    }
    const int space = e.record->businessType;
    if (path.isEmpty() && (space == GroupSpace || space == FamilySpace)) return Way::Waits;
    e.record->setpsid(sid);
    if (!path.isEmpty()) e.record->setserverParentPath(path);
    const TaskRows::Due row{e.record, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}};
    // A file's row can be written later: after a restart, the file's task gets the folder's id again.
    e.folder ? due(e, row.fields, false) : core.store.rows().withNextWrite(row);
    return Way::Open;
}

void TaskBook::Step::park(Entry& e) {
    qint64 code;
    if (e.state() != State::Waiting) return;
    e.isWanted = true;
    wayOf(e, code) == Way::Waits ? core.park(e) : queue(e);  // if the folder was made meanwhile, e needn't wait
}

void TaskBook::Step::queueParked(const QString& folder) {
    const auto waiting = core.parked.constFind(folder);
    if (waiting == core.parked.constEnd()) return;
    for (Entry* e : waiting->inOrder()) {
        qint64 code;
        if (e->state() != State::Waiting)
            core.unpark(*e);
        else if (wayOf(*e, code) == Way::Waits)
            return;  // the others have to wait, too: they are in the same folder
        else
            queue(*e);
    }
}

// ---- how tasks end or begin again ----

void TaskBook::Step::letGo(Entry& e) {
    if (!e.isRoot()) {
        if (e.state() == State::Pausing) set(e, State::Held, e.record->error);
        if (e.state() == State::Running || e.state() == State::Sent) backToWaiting(e);
    }
    changed(e);
    if (core.waits(e)) queueWhenReady(e);
}

void TaskBook::Step::finish(Entry& e, TaskStage stage) {
    if (!e.isRoot() && !e.isUnread()) {
        set(e, State::Finished, 0, stage);
    } else if (e.isRoot() && (e.direction == Direction::Down || e.record->status2 <= STAGE_BEGUN)) {
        e.record->status2 = STAGE_DONE;  // the folder itself is done; its files may still be on their way
        core.count(e);
        due(e, {CloudDiskDb::status2}, false);
    }
    changed(e);
    for (Entry* above = core.parentOf(e); above && e.direction == Direction::Down; above = core.parentOf(*above)) {
        above->isMade = true;  // when something has arrived, the folders above it exist as well
        if (!above->isRoot() && above->hasFailed() && !above->isUnread()) set(*above, State::Finished, 0, STAGE_DONE);
    }
    showEnded(e);
}

void TaskBook::Step::fail(Entry& e, qint64 code, int stage) {
    const qint64 error = code == task::StopRequested ? 0 : code;
    set(e, State::Held, error, stage);
    e.isWanted = false;
    if (!e.folder || e.direction != Direction::Up) return;
    // The next login starts everything that has a login error, so paused tasks don't get this error.
    const bool waitsForLogin = task::isOfLogin(error);
    for (Entry* child : core.below(e)) {
        const bool isHeldAlone =
            (rules.keepsTasksPaused || waitsForLogin) && task::isPaused(child->record->status) && !child->record->error;
        if (child->isOver() || isHeldAlone) continue;
        revoke(child->lsid);
        set(*child, State::Held, core.errorBelow(*child, error));
    }
    queueParked(e.lsid);
}

void TaskBook::Step::uploadAgainBelow(Entry& folder, bool isMoved) {
    const auto hadArrived = [this](const Entry& e) {
        // If the user clears a file from the list after its upload, its state may become "stopped". Its stage still
        // shows that it had arrived.
        const bool isCleared = rules.sendsClearedAgain && !e.folder && task::hasArrived(e.record->status2);
        if (e.state() == State::Stopped) return isCleared;
        return e.folder ? e.isMade : e.state() == State::Finished || task::hasArrived(e.record->status2);
    };
    for (Entry* e : core.below(folder)) {
        const bool wouldFollow = isMoved && !e->isOver() && !e->record->getpsid().isEmpty();
        if (TaskRun* run = core.runs.value(e->lsid)) {  // the end of this run decides whether e is uploaded again
            run->m_isGone = run->m_isGone || !e->folder;
            run->m_isMoved = run->m_isMoved || isMoved;
        } else if (wouldFollow || hadArrived(*e)) {
            uploadAgain(*e);
        }
    }
}

void TaskBook::Step::uploadAgain(Entry& e) {
    // Change the stage first: if another thread sees STAGE_DONE without an id, recoverServerId() restores the old id.
    if (e.folder) e.record->status2 = STAGE_BEGUN;
    e.record->setpsid({});
    e.record->setsid({});
    e.record->askedAt = 0;  // the service hasn't been asked yet to create it again
    e.isMade = false;
    transferFromStart(e);
}

bool TaskBook::Step::isFolderGone(const Entry& e) const {
    if (e.folder) return e.record->getsid().isEmpty();
    const Entry* above = core.find(e.record->getplsid());
    return above && above->record->getsid() != e.record->getpsid();
}

void TaskBook::Step::uploadAgainIfMoved(Entry& e) {
    const QString folder = e.record->getpsid();
    const Entry* above = core.find(e.record->getplsid());
    if (folder.isEmpty() || !above || above->record->getsid() == folder) return;
    if (e.state() == State::Stopped || core.topOf(e).isOver()) return;
    uploadAgain(e);  // before uploadAgainBelow(), or the uploads in this folder would get its old id again
    if (e.folder) uploadAgainBelow(e, true);
}

void TaskBook::Step::transferFromStart(Entry& e) {
    e.record->status2 = e.folder ? int(STAGE_BEGUN) : int(STAGE_NONE);
    e.record->currentSize = 0;
    if (const auto file = e.record.dynamicCast<CloudFile>()) {
        file->settaskId({});
        file->settransferUrl({});
    }
    if (e.isOver()) backToWaiting(e);
    core.count(e);
    // Written at once: if the row still said that the file has arrived, nobody would transfer it again after a restart.
    due(e, e.folder ? LostFolderColumns : LostColumns, true);
    if (e.direction == Direction::Up)
        park(e);
    else if (e.state() == State::Waiting)
        queueWhenReady(e);
}

void TaskBook::Step::transferAgain(Entry& e) {
    const auto download = e.direction == Direction::Down ? e.record.dynamicCast<CloudFile>() : nullptr;
    if (download) download->askAgain();
    if (TaskRun* run = e.folder || download ? nullptr : core.runs.value(e.lsid)) run->m_isUploadAskedAgain = true;
    if (!e.isOver() || core.runs.contains(e.lsid)) return;
    const Entry* root = core.rootOf(e);
    // Don't let the task wait again below a stopped folder or a top folder that is over: nobody would transfer it.
    if (core.isStopped(core.parentOf(e)) || (root && root->isOver())) return;
    e.pending = Pending::None;  // an older command that is still under way no longer applies to it
    e.commandedIn = m_number;
    e.isLeftOut = false;
    e.isWanted = true;
    const bool isUpload = !e.folder && e.direction == Direction::Up;
    const bool wasThere = isUpload && task::hasArrived(e.record->status2);
    // If the folder's creation time is unknown, the path may lead to a new file now. Memory cards don't keep this time,
    // and the user may have emptied the card and filled it again. A new file mustn't replace the uploaded one in the
    // cloud: askedAt = 0 prevents that (remote::State::NotOurs).
    if (isUpload && !same::isFolderKnown(*e.record)) e.record->askedAt = 0;
    // transferFromStart() queues the file when it is ready. A folder is queued by the scan that follows.
    if (!e.folder)
        transferFromStart(e);
    else if (e.state() == State::Stopped)
        e.isMade ? set(e, State::Finished) : backToWaiting(e);
    if (wasThere) e.record->status2 = STAGE_DONE;  // so its run sends the file only if it has changed
    changed(e);
}

void TaskBook::Step::revoke(const QString& lsid) {
    if (TaskRun* run = core.runs.value(lsid)) run->m_revoked = 1;
    if (const TaskScanPtr scan = core.scans.value(lsid)) scan->m_revoked = 1;
}

void TaskBook::Step::revokeAll(Direction direction) {
    const auto isMeant = [direction](const CloudFileBasePtr& task) { return directionOf(*task) == direction; };
    for (TaskRun* run : qAsConst(core.runs))
        if (isMeant(run->task())) run->m_revoked = 1;
    for (const TaskScanPtr& scan : qAsConst(core.scans))
        if (isMeant(scan->folder())) scan->m_revoked = 1;
}

// ---- commands ----

void TaskBook::Step::letOthersIn(const Tasks& toWrite) {
    if (!std::exchange(m_isLongCommand, true)) core.longCommands++;
    core.store.rows().note(std::exchange(m_notes, {}));
    // If clear() waits for this command, the rows are written later. Writing them now could take long: another program
    // may have locked the database.
    const bool isAwaited = core.waitingClears > 0;
    m_lock.unlock();
    if (!toWrite.isEmpty() && !isAwaited) core.store.rows().nowNoted(toWrite);
    m_lock.lock();
}

bool TaskBook::Step::claim(Entry& e) {
    if (e.pending > m_command || e.pending == Pending::Stop) return false;
    e.commandedIn = m_number;
    e.pending = m_command;
    e.isStartedBelow = false;
    return true;
}

template <class Work>
void TaskBook::Step::withNews(Entry& e, Work work) {
    e.pending = Pending::None;
    work(e);
    for (Entry* child = e.own ? e.own->first : nullptr; child; child = child->next)
        if (child->commandedIn < m_number && claim(*child)) withNews(*child, work);
}

template <class Work>
TaskBook::Entry* TaskBook::Step::eachFrom(Entry& folder, Work work) {
    const QString lsid = folder.lsid;
    const QVector<Entry*> below = core.below(folder);
    work(folder);
    for (Entry* e : below) claim(*e);
    if (below.size() < EntriesAtOnce) {
        for (Entry* e : below) {
            if (e->commandedIn == m_number) e->pending = Pending::None;
            work(*e);
        }
        return &folder;
    }
    const Keys keys = mapped<Keys>(below, &Entry::lsid);
    core.commanded.insert(lsid);
    // Writes the folders' rows before the other tasks are changed. If the process is killed then, load() stops or
    // (only on the disk) pauses these tasks, too.
    if (m_isByUser) {
        Tasks folders;
        for (const Entry* e = &folder; e; e = core.parentOf(*e)) folders.append(e->record);
        letOthersIn(folders);
    }
    eachClaimed(keys, [&](Entry& e) { withNews(e, work); });
    core.commanded.remove(lsid);
    return core.find(lsid);
}

void TaskBook::Step::hold(Entry& named, qint64 reason) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    setPausedFolder(named, true);
    if (!named.folder || rules.pausesFolders) {
        core.askedScans.remove(named.lsid);
        revoke(named.lsid);
    }
    changed(named);
    eachFrom(named, [this, reason, lsid = named.lsid](Entry& e) {
        // The next login starts all tasks that have a login error. So a task loses this error when the user pauses it.
        const bool hasWaitedForLogin = m_isByUser && task::isOfLogin(e.record->error);
        if (e.folder && !rules.pausesFolders) {
            // A row can't show both the login error and the pause, so the error is removed.
            if (hasWaitedForLogin && !e.isOver()) set(e, State::Waiting);
            return setPausedFolder(e, e.state() != State::Stopped);
        }
        if (e.isOver() || (e.state() == State::Held && !hasWaitedForLogin)) return;
        // `reason` is a login error. A task that is already pausing doesn't get it: the next login would start it.
        if (reason && e.state() == State::Pausing) return;
        // Below the named folder, two things stay as they are: an upload that only waits for its report to the service,
        // and a folder in which the user has started something since this command began.
        if (e.lsid != lsid && (e.state() == State::Sent || e.isStartedBelow)) return;
        const bool isBusy = core.isBusy(e.lsid);
        revoke(e.lsid);
        set(e, isBusy && rules.showsPausingAndSent ? State::Pausing : State::Held,
            reason || hasWaitedForLogin ? reason : e.record->error.loadAcquire());
    });
}

void TaskBook::Step::wake(Entry& e, bool isMeant) {
    // The status of a top folder only sums up what lies below it, so it doesn't tell whether the user has paused it.
    const bool isPaused = !e.isRoot() && task::isPaused(e.record->status) && !e.record->error;
    const bool isHeld = (!e.folder || rules.pausesFolders) && (e.isPausedFolder || isPaused);
    const Entry* const above = core.blocker(e);
    const bool isLasting = !rules.retriesFinalErrors && e.hasFailed() && task::isFinalOwnError(e.record->error);
    if (!m_isByUser && (isHeld || isLasting || above)) return;
    // This command has already started the folder above, but the folder has failed again. The task can't go on, either.
    if (above && above->commandedIn == m_number) return;
    if (isMeant) setPausedFolder(e, false);
    if (e.isOver()) return;
    if (e.root && allowRescan(e)) m_rescans.insert(e.root->lsid);
    const bool isUnderWay = e.state() == State::Running || e.state() == State::Sent;
    // No thread works on it: a host may have written "running" into the record.
    const bool isWithoutWorker = isUnderWay && !e.isRoot() && !core.isBusy(e.lsid);
    if (e.state() == State::Held || e.state() == State::Pausing || isWithoutWorker) set(e, State::Waiting);
    if (e.state() == State::Waiting || (e.isRoot() && (!e.isMade || !e.isScanned()))) queueWhenReady(e);
}

void TaskBook::Step::start(Entry& named) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    changed(named);
    // Start the folders above before eachFrom(), which may release the mutex in between. Otherwise tasks that are
    // added meanwhile would be paused, and a pause that the user clicks meanwhile would be undone.
    for (Entry* above = core.parentOf(named); above; above = core.parentOf(*above)) {
        if (m_isByUser) {
            // On the mounted drive isPausedFolder stays true, so that files which a scan still finds are paused.
            if (rules.pausesFolders) setPausedFolder(*above, false);
            above->isStartedBelow = true;
        }
        above->isWanted = true;
        const bool isUnfinished =
            above->isRoot() ? !above->isMade || !above->isScanned() : !above->isMade || above->state() == State::Held;
        if (isUnfinished)
            wake(*above, false);
        else if (above->isRoot() && above->hasFailed())
            set(*above, State::Waiting);  // removes its error
    }
    eachFrom(named, [this](Entry& e) { wake(e, m_isByUser); });
}

void TaskBook::Step::cancel(Entry& named) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    named.isLeftOut = !named.folder && named.direction == Direction::Up;
    const Entry* top = core.rootOf(named);
    // If the scan may still find files in a finished folder, stop the folder, too. Otherwise these files would be
    // transferred.
    const bool isToBeScanned =
        top && !top->isScanned() && (named.direction == Direction::Down || rules.makesFoldersBeforeScan);
    const Entry* const now = eachFrom(named, [this, isToBeScanned](Entry& e) {
        if (e.isOver() && !(isToBeScanned && e.folder)) return;
        set(e, State::Stopped);
        setPausedFolder(e, false);
        core.askedScans.remove(e.lsid);
        revoke(e.lsid);
    });
    // If nothing unfinished is left in a scanned top folder, it is stopped, too. Two kinds are left to rollUp(), which
    // finishes them: a download's folder in which files have arrived, and on the mounted drive each folder that exists.
    Entry* root = now ? core.rootOf(*now) : nullptr;
    if (!root || root->isOver() || !root->isScanned()) return;
    const bool hasArrived = root->direction == Direction::Down && root->own->tally.files[Kind::Finished] > 0;
    const bool endsByItself = root->isMade && (rules.finishesEmptiedFolders || hasArrived);
    if (!root->own->tally.unfinished() && !endsByItself) cancel(*root);
}

bool TaskBook::Step::isCommandable(const Entry& e) const {
    const Entry* root = core.rootOf(e);
    return !(e.isOver() && (e.isRoot() || !e.folder)) && !(root && root->isOver());
}

// ---- top folders ----

rootstate::Verdict TaskBook::Step::judge(const Entry& root) const {
    const Tally& tally = root.own->tally;
    rootstate::Facts f;
    f.direction = root.direction;
    f.state = root.state();
    f.error = root.record->error;
    f.scanFinished = root.record->scanFinished;
    f.isScanDue = core.askedScans.contains(root.lsid) || core.scans.contains(root.lsid);
    f.isBusy = core.isBusy(root.lsid);
    f.isMade = root.isMade;
    f.isPausedFolder = root.isPausedFolder;
    f.files = int(Tally::sum(tally.files));
    f.finishedFiles = tally.files[Kind::Finished] + tally.files[Counted::Stopped];
    f.failedFiles = tally.files[Kind::Failed];
    f.failedFolders = tally.folders[Kind::Failed];
    f.paused = tally.of(Kind::Paused);
    f.running = tally.of(Kind::Uploading) + tally.of(Kind::Downloading);
    f.rest = tally.of(Kind::Waiting) + f.paused + f.running;
    f.expectedFiles = root.folder->totalFileCount;
    // The service's total includes stopped folders. So if there are any, the expected size is unknown, which is 0.
    const bool isTotalKnown = rules.trustsFolderSizes && !tally.folders[Counted::Stopped];
    f.expectedBytes = isTotalKnown ? root.record->fixedTotalSize.loadAcquire() : 0;
    f.bytes = Tally::sum(tally.bytes);
    return rootstate::judge(f);
}

void TaskBook::Step::rollUp(Entry& root) {
    if (!root.isRoot() || root.isOver()) return;
    // A long command is still changing tasks in this folder. It rolls the folder up at its end.
    if (core.commanded.contains(root.lsid)) return;
    const rootstate::Verdict verdict = judge(root);
    const bool isFinished = verdict.state == State::Finished;
    if (root.direction == Direction::Down && (isFinished || verdict.foundNothing))
        m_downloadEnds.append({root.record.staticCast<CloudFolder>(), root.record->status, root.record->status2,
                               root.record->scanFinished, isFinished});
    if (isFinished) {
        root.isPausedFolder = false;
        root.record->showInFinishList = 1;
        root.record->scanFinished = SCAN_COMPLETE;
        root.record->status = task::status(State::Finished, root.direction);
        root.record->status2 = STAGE_DONE;
        root.record->error = 0;
        core.count(root);
        due(root, FinishedRootColumns, true);
    } else if (verdict.failure != rootstate::Failure::None) {
        failRoot(root, verdict.failure);
    } else {
        if (verdict.foundNothing) setScan(root, SCAN_INCOMPLETE);
        // Files are uploaded again, so the folder no longer shows that the last attempt has failed.
        const int stage = root.record->status2;
        const bool isNewRound = root.direction == Direction::Up && (stage == STAGE_PARTLY || stage == STAGE_FAILED) &&
                                (verdict.state == State::Running || verdict.state == State::Waiting);
        set(root, verdict.state, verdict.foundNothing ? task::FolderNotDownloaded : root.record->error.loadAcquire(),
            isNewRound ? int(STAGE_DATA) : TaskRun::StageUnchanged);
    }
}

// If every file has failed, a folder without an error gets that of the first one (not on the mounted drive).
void TaskBook::Step::failRoot(Entry& root, rootstate::Failure failure) {
    // On the mounted drive, a folder that has failed itself keeps its own error, which lists show.
    if (!rules.foldersTakeFileErrors && root.hasFailed()) return;
    const bool isTotal = failure == rootstate::Failure::EveryFile && rules.foldersTakeFileErrors;
    qint64 error = isTotal ? root.record->error.loadAcquire() : 0;
    if (isTotal && !root.hasFailed()) {
        const QVector<Entry*> all = core.below(root);
        const auto failed =
            std::find_if(all.begin(), all.end(), [](const Entry* e) { return !e->folder && e->hasFailed(); });
        error = failed == all.end() ? task::Failed : (*failed)->record->error.loadAcquire();
    }
    set(root, State::Held, error, isTotal ? STAGE_FAILED : STAGE_PARTLY);
}
