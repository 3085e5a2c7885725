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
        Entry* const root = s.find(lsid);
        if (!root || root->isOver()) continue;
        askScan(*root);
        root->calledIn = 0;  // it may have been called as one that was scanned
        call(*root);
    }
    for (const QString& lsid : qAsConst(m_roots))
        if (Entry* root = s.find(lsid)) {
            rollUp(*root);
            s.list(*root);
        }
    TaskStore& store = s.store;
    store.rows().note(m_notes);  // before others get at the book: a flush may come at once
    if (m_hasNoted && --s.longCommands == 0) s.commandEnded.notify_all();
    m_lock.unlock();
    // Of a long list that a person changes the folders come first: after a kill in the middle they tell what was to become
    // of the rest. One that has come to its end follows what is in it, of which nobody would look after the rest.
    const auto isFolder = [](const CloudFileBasePtr& task) { return task->nodeType == NodeFolder; };
    if (m_isByPerson) std::stable_partition(m_now.begin(), m_now.end(), isFolder);
    if (!m_now.isEmpty()) store.rows().nowNoted(m_now);
    if (m_hasNoted || !m_notes.isEmpty()) store.rows().deliver();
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
    if (oldScan == 2)
        line(level::warning, " fallback finish stopped download folder after all children settled");
    else if (root->totalChildCount < root->totalFileCount || root->currentSize < root->fixedTotalSize)
        line(level::info,
             " mark download folder finish although statsDir is not reached because all children are settled");
    line(level::info, " mark download folder finish after all children finished");
}

void TaskBook::Step::due(const Entry& e, const QVector<int>& fields, bool atOnce) {
    m_notes.append({e.record, fields});
    // That somebody works on a task is worth no write of its own: a restart makes nothing else of one that waits. A kill
    // must not take a click back.
    if (atOnce || m_isByPerson || (!s.hasFolders() && e.state() != State::Running)) m_now.append(e.record);
}

void TaskBook::Step::changed(const Entry& e) {
    if (const Family* family = e.isRoot() ? e.own : e.root) m_roots.insert(family->lsid);
}

static bool isOnItsWay(State state) {
    return state == State::Waiting || state == State::Running || state == State::Sent;
}

void TaskBook::Step::set(Entry& e, State state, qint64 error, int stage) {
    if (state != State::Waiting) s.unpark(e);
    const int status = task::status(state, e.direction);
    const bool isSameStage = stage == TaskRun::StageUnchanged || e.record->status2 == stage;
    const bool isSameButState = e.record->error == error && isSameStage;
    if (e.record->status == status && isSameButState) return;
    // Whether somebody works on a file is worth no write at all: a restart makes nothing else of one that waits.
    const bool isKnown = !e.folder && s.hasFolders() && isSameButState && isOnItsWay(e.state()) && isOnItsWay(state);
    e.record->status = status;
    e.record->error = error;
    if (stage != TaskRun::StageUnchanged) e.record->status2 = stage;
    if (e.folder && state == State::Finished) {
        e.record->showInFinishList = 1;
        due(e, {CloudDiskDb::showInFinishList}, false);
    }
    s.count(e);
    changed(e);
    // An upload's address, which is signed, goes together with its end, in one write.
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

// Of what a scan has left out, for the next one.
bool TaskBook::Step::takeInAgain(Entry& e) {
    if (!e.folder || e.isRoot() || e.record->scanFinished != 2) return false;
    setScan(e, s.hidesFolders() ? 1 : 0);
    return true;
}

// The row of a held folder says so whatever the record shows meanwhile, see rowStatus().
void TaskBook::Step::setHeldByPerson(Entry& e, bool isHeld) {
    if (!e.folder || e.isHeldByPerson == isHeld) return;
    e.isHeldByPerson = isHeld;
    due(e, StateColumns, false);
}

void TaskBook::Step::backToWaiting(Entry& e) {
    const Entry* above = s.blocker(e);
    const bool isHeld = (above && above->isHeldByPerson) || (e.isOver() && !e.folder && s.comesHeld(e));
    // After a scan that found no login the next login starts the folder, and in it whatever has the same error.
    const bool waitsForLogin = above && s.isHeldWhole(*above) && task::isOfLogin(above->record->error);
    set(e, isHeld ? State::Held : State::Waiting, waitsForLogin ? above->record->error.loadAcquire() : 0);
}

void TaskBook::Step::showEnded(Entry& e) {
    Entry* const root = e.isRoot() ? &e : s.rootOf(e);
    if (!root || root->record->showInFinishList == 1) return;
    root->record->showInFinishList = 1;
    s.list(*root);
    due(*root, {CloudDiskDb::showInFinishList}, false);
}

// ---- coming ----

bool TaskBook::Step::add(const CloudFileBasePtr& task, Era era) {
    const QString lsid = task->getlsid();
    const Direction direction = directionOf(*task);
    if (era.number && era.number != s.way(direction).era) return false;
    const Entry* parent = nullptr;
    if (const QString folder = s.parentKey(*task); !folder.isEmpty()) {
        parent = s.find(folder);
        if (!parent && era.number) return false;
        if (s.isStopped(parent)) return false;
    }
    Entry* const known = s.find(lsid);
    // A host makes its tasks by itself, and the scan of a folder knows what it has found.
    const bool isAskedFor = direction == Direction::Down || (era.number && task->getplsid().isEmpty());
    if (!known && isAskedFor && s.onItsWay(*task)) return false;
    if (known) s.erase(*known);
    Entry& e = s.insert(task);
    e.isCalled = parent;
    if (s.isHidden(e))  // a host makes its folders, and what lies in them, by itself
        e.record->scanFinished = e.isRoot() && era.number ? 0 : 1;
    else if (e.isRoot() && e.state() == State::Waiting)
        e.record->scanFinished = 0;
    // A click on all may have come in the middle of a request; what is found in a folder follows that.
    const bool isAskedBefore = !parent && era.number && era.click != s.way(direction).click;
    if (s.comesHeld(e) || (isAskedBefore && s.way(direction).isAllPaused)) {
        setHeldByPerson(e, true);
        if (!e.folder && e.state() == State::Waiting) set(e, State::Held);
    }
    const Entry* above = s.blocker(e);
    // One that was paused with all in it, before a start of something else let the folders above it go.
    if (!above && parent && !parent->isRoot() && parent->state() == State::Held) above = parent;
    if (above && e.state() == State::Waiting) {
        e.record->status = task::status(State::Held, direction);
        e.record->error = s.errorBelow(e, above->record->error);
        s.count(e);
    }
    changed(e);
    return true;
}

// ---- loading ----

void TaskBook::Step::load(const Tasks& tasks) {
    QVector<Entry*> loaded;
    loaded.reserve(tasks.size());
    for (const CloudFileBasePtr& task : tasks)
        if (!s.find(task->getlsid())) loaded.append(&s.insert(task, Core::Show::Later));
    for (Entry* e : qAsConst(loaded)) {
        if (e->state() == task::State::Pausing) set(*e, task::State::Held, e->record->error);
        if (e->record->status == STATUS_NONE) set(*e, task::State::Waiting, e->record->error);  // loops ask for 3 or 8
        const bool hasFailedInPart = e->isRoot() && e->record->status2 == STAGE_PARTLY;  // without an error of its own
        e->isHeldByPerson = e->folder && e->state() == task::State::Held && !e->record->error && !hasFailedInPart;
        const bool isThere = e->isMade && !e->isAtTop;
        if (e->isHeldByPerson && (isThere || s.hidesFolders())) {  // what is still found for it is held
            e->record->status = task::status(isThere ? State::Finished : State::Waiting, e->direction);
            s.count(*e);
        }
        if (s.hidesFolders() && e->isRoot()) readNotes(*e);
        e->isCalled = e->state() != task::State::Held;
        e->isAsleep = e->isAtTop && !e->isOver();
    }
    for (Entry* e : qAsConst(loaded)) {
        Entry* const root = s.rootOf(*e);
        // A person's pause leaves nothing that waits for a login: the folder only shows that the rest is paused.
        if (root && !s.hidesFolders() && e->hasFailed() && task::isOfLogin(e->record->error))
            root->isHeldByPerson = false;
        if (!e->folder && e->direction == Direction::Up && root && root->state() != task::State::Stopped &&
            e->state() == task::State::Stopped) {
            e->isLeftOut = true;
            s.count(*e);
        }
        // Made, but its row has no id: nobody else would call what waits below it.
        const bool isLost = e->folder && e->direction == Direction::Up && !e->isMade && root && !root->isOver() &&
                            e->state() == task::State::Finished;
        if (isLost || e->state() == task::State::Running || e->state() == task::State::Sent) backToWaiting(*e);
    }
    // The rows below a folder may not have been written yet when the process ended.
    for (const Entry* folder : qAsConst(loaded)) {
        const bool isStopped = folder->folder && folder->state() == task::State::Stopped;
        const bool isHeld = folder->isHeldByPerson || (folder->isRoot() && folder->state() == task::State::Held);
        if (!isStopped && (!isHeld || s.hidesFolders())) continue;
        for (Entry* e : s.below(*folder))
            if (!e->isOver() && (isStopped || e->state() != task::State::Held))
                set(*e, isStopped ? State::Stopped : State::Held, folder->record->error);  // it may be there itself
    }
    if (!s.hidesFolders()) return;  // else somebody asks for the counters
    for (const auto& [lsid, root] : s.roots) {
        root->own->isShown = true;
        s.show(*root->own);
        changed(*root);
    }
}

// Their rows tell whether that has been done.
void TaskBook::Step::readNotes(Entry& root) {
    if (root.state() == State::Stopped) return;
    bool isWhole = root.isScanned();
    for (const Family* family : s.familiesFrom(root)) {
        Entry& folder = *family->folder;
        if (&folder == &root || folder.record->scanFinished != 0 || folder.state() == State::Stopped) continue;
        isWhole = false;
        setScan(folder, 1);
    }
    if (isWhole) return;
    setScan(root, 0);
    s.reopen(root);
}

void TaskBook::Step::putIn(Step& made) {
    for (const auto& [lsid, known] :
         s.entries) {  // few: they have come since the book was cleared, and stay as they are
        if (Entry* const row = made.s.find(lsid)) made.s.erase(*row);
        Entry& e = made.s.insert(known->record);
        e.isMade = known->isMade;
        e.isHeldByPerson = known->isHeldByPerson;
        e.isCalled = known->isCalled;
        e.isAsleep = known->isAsleep;
        e.isLeftOut = known->isLeftOut;
        made.s.count(e);
        if (known->isParked) made.s.park(e);
    }
    made.s.askedScans.unite(s.askedScans);
    s.swapTasks(made.s);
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

// ---- calling ----

void TaskBook::Step::call(Entry& e) {
    s.noteCall(e);
    const TaskScanPtr scan = s.scans.value(e.lsid);
    const bool isScanned = e.isScanned() || (scan && !scan->isRevoked());
    if (!isScanned && !e.isOver()) askScan(e);
    const Entry* above = s.parentOf(e);
    const bool isReady = e.direction == Direction::Down || !above || above->isMade;  // else its folder will call it
    if (isReady) queue(e);
}

void TaskBook::Step::askScan(Entry& folder) {
    s.askedScans.insert(folder.lsid);
    setScan(folder, 0);
}

void TaskBook::Step::queue(Entry& e) {
    if (e.calledIn == m_number) return;
    e.calledIn = m_number;
    s.unpark(e);
    if (!e.isScanned()) m_ready.scans << e.lsid;
    // Elsewhere an upload's folder is made when it has been scanned.
    if (s.hidesFolders() ? e.isRoot() && e.isMade : !e.isScanned() && e.direction == Direction::Up) return;
    if (!e.folder)
        (e.direction == Direction::Up ? m_ready.uploads : m_ready.downloads) << e.lsid;
    else
        (e.direction == Direction::Up ? m_ready.uploadFolders : m_ready.downloadFolders) << e.lsid;
}

void TaskBook::Step::callBelow(const Entry& folder) {
    for (Entry* e = folder.own ? folder.own->first : nullptr; e; e = e->next) {
        if (s.waits(*e) && !s.runs.contains(e->lsid)) call(*e);
        if (e->folder && e->isMade) callBelow(*e);
    }
}

void TaskBook::Step::callAgain(Direction direction) {
    for (const auto& [lsid, e] : s.entries) {
        const bool isWanted = e->direction == direction && e->isCalled && !s.topOf(*e).isAsleep;
        if (isWanted && s.waits(*e) && !s.isBusy(lsid)) call(*e);
    }
}

TaskBook::Way TaskBook::Step::wayOf(Entry& e, qint64& code) {
    code = e.record->error;
    if (task::isFinalOwnError(code)) return Way::Closed;
    code = task::Ok;
    if (!e.record->getpsid().isEmpty()) return Way::Open;
    const Entry* above = s.find(e.record->getplsid());
    if (!above) return Way::Waits;
    const QString sid = above->record->getsid(), path = above->record->getserverFilePath();
    if (sid.isEmpty()) {
        code = s.errorBelow(e, above->record->error);
        return code == task::Ok ? Way::Waits : Way::Closed;
    }
    const int space = e.record->businessType;
    if (path.isEmpty() && (space == GroupSpace || space == FamilySpace)) return Way::Waits;
    e.record->setpsid(sid);
    if (!path.isEmpty()) e.record->setserverParentPath(path);
    const TaskRows::Due row{e.record, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}};
    e.folder ? due(e, row.fields, false) : s.store.rows().withNext(row);  // a restart looks at the folder again
    return Way::Open;
}

void TaskBook::Step::park(Entry& e) {
    qint64 code;
    if (e.state() != State::Waiting) return;
    e.isCalled = true;
    wayOf(e, code) == Way::Waits ? s.park(e) : queue(e);  // the folder may have come in between
}

void TaskBook::Step::callParked(const QString& folder) {
    const auto waiting = s.parked.constFind(folder);
    if (waiting == s.parked.constEnd()) return;
    for (Entry* e : waiting->inOrder()) {
        qint64 code;
        if (e->state() != State::Waiting)
            s.unpark(*e);
        else if (wayOf(*e, code) == Way::Waits)
            return;  // so do the others
        else
            queue(*e);
    }
}

// ---- ends ----

void TaskBook::Step::letGo(Entry& e) {
    if (!e.isRoot()) {
        if (e.state() == State::Pausing) set(e, State::Held, e.record->error);
        if (e.state() == State::Running || e.state() == State::Sent) backToWaiting(e);
    }
    changed(e);
    if (s.waits(e)) call(e);
}

void TaskBook::Step::fail(Entry& e, qint64 code, int stage) {
    const qint64 error = code == task::StopRequested ? 0 : code;
    set(e, State::Held, error, stage);
    e.isCalled = false;
    if (!e.folder || e.direction != Direction::Up) return;
    const bool waitsForLogin = task::isOfLogin(error);  // which goes on with all that it had failed for
    for (Entry* child : s.below(e)) {
        // Paused by itself, maybe while its worker still lets go of it.
        const bool isHeldAlone =
            (s.hidesFolders() || waitsForLogin) && task::isPaused(child->record->status) && !child->record->error;
        if (child->isOver() || isHeldAlone) continue;
        revoke(child->lsid);
        set(*child, State::Held, s.errorBelow(*child, error));
    }
    callParked(e.lsid);
}

void TaskBook::Step::loseBelow(Entry& folder, bool isMoved) {
    const auto hadArrived = [this](const Entry& e) {
        // On the mounted drive that is how a file stays known that a person has cleared from the list.
        const bool isCleared = s.hidesFolders() && !e.folder && task::hasArrived(e.record->status2);
        if (e.state() == State::Stopped) return isCleared;
        return e.folder ? e.isMade : e.state() == State::Finished || task::hasArrived(e.record->status2);
    };
    for (Entry* e : s.below(folder)) {
        const bool wouldFollow = isMoved && !e->isOver() && !e->record->getpsid().isEmpty();
        if (TaskRun* run = s.runs.value(e->lsid)) {  // its end tells
            run->m_isGone = run->m_isGone || !e->folder;
            run->m_isMoved = run->m_isMoved || isMoved;
        } else if (wouldFollow || hadArrived(*e)) {
            lose(*e);
        }
    }
}

void TaskBook::Step::lose(Entry& e) {
    if (e.folder) e.record->status2 = STAGE_BEGUN;  // first: others would take its old id from its row
    e.record->setpsid({});
    e.record->setsid({});
    e.record->askedAt = 0;  // it will be asked for anew
    e.isMade = false;
    beginAnew(e);
}

bool TaskBook::Step::isLost(const Entry& e) const {
    if (e.folder) return e.record->getsid().isEmpty();
    const Entry* above = s.find(e.record->getplsid());
    return above && above->record->getsid() != e.record->getpsid();
}

void TaskBook::Step::loseElsewhere(Entry& e) {
    const QString folder = e.record->getpsid();
    const Entry* above = s.find(e.record->getplsid());
    if (folder.isEmpty() || !above || above->record->getsid() == folder) return;
    if (e.state() == State::Stopped || s.topOf(e).isOver()) return;
    lose(e);  // first: what is below would take its old id
    if (e.folder) loseBelow(e, true);
}

void TaskBook::Step::beginAnew(Entry& e) {
    e.record->status2 = e.folder ? int(STAGE_BEGUN) : int(STAGE_NONE);
    e.record->currentSize = 0;
    if (const auto file = e.record.dynamicCast<CloudFile>()) {
        file->settaskId({});
        file->settransferUrl({});
    }
    if (e.isOver()) backToWaiting(e);
    s.count(e);
    due(e, e.folder ? LostFolderColumns : LostColumns, true);  // a row that says it has arrived would leave it out
    if (e.direction == Direction::Up)
        park(e);
    else if (e.state() == State::Waiting)
        call(e);
}

void TaskBook::Step::bringAnew(Entry& e) {
    const auto download = e.direction == Direction::Down ? e.record.dynamicCast<CloudFile>() : nullptr;
    if (download) download->askAgain();
    if (TaskRun* run = e.folder || download ? nullptr : s.runs.value(e.lsid)) run->m_isAskedAgain = true;
    if (!e.isOver() || s.runs.contains(e.lsid)) return;
    const Entry* root = s.rootOf(e);
    if (s.isStopped(s.parentOf(e)) || (root && root->isOver())) return;  // since: it would wait there for ever
    e.pending = Pending::None;  // an older command that is still at its list doesn't mean it any more
    e.commandedIn = m_number;
    e.isLeftOut = false;
    e.isCalled = true;  // a folder by the scan that follows
    const bool isUpload = !e.folder && e.direction == Direction::Up;
    const bool wasThere = isUpload && task::hasArrived(e.record->status2);
    // What lies there now may be of another memory card: then it replaces nothing.
    if (isUpload && !same::isFolderKnown(*e.record)) e.record->askedAt = 0;
    if (!e.folder)
        beginAnew(e);
    else if (e.state() == State::Stopped)
        e.isMade ? set(e, State::Finished) : backToWaiting(e);
    if (wasThere) e.record->status2 = STAGE_DONE;  // its run looks whether there is anything to send
    changed(e);
}

void TaskBook::Step::revoke(const QString& lsid) {
    if (TaskRun* run = s.runs.value(lsid)) run->m_revoked = 1;
    if (const TaskScanPtr scan = s.scans.value(lsid)) scan->m_revoked = 1;
}

void TaskBook::Step::revokeAll(Direction direction) {
    const auto isMeant = [direction](const CloudFileBasePtr& task) { return directionOf(*task) == direction; };
    for (TaskRun* run : qAsConst(s.runs))
        if (isMeant(run->task())) run->m_revoked = 1;
    for (const TaskScanPtr& scan : qAsConst(s.scans))
        if (isMeant(scan->folder())) scan->m_revoked = 1;
}

// ---- commands ----

void TaskBook::Step::letOthersIn(const Tasks& toWrite) {
    if (!std::exchange(m_hasNoted, true)) s.longCommands++;
    s.store.rows().note(std::exchange(m_notes, {}));
    const bool isAwaited = s.waitingClears > 0;  // who mustn't wait for a database that another program has locked
    m_lock.unlock();
    if (!toWrite.isEmpty() && !isAwaited) s.store.rows().nowNoted(toWrite);
    m_lock.lock();
}

bool TaskBook::Step::claim(Entry& e) {
    if (e.pending > m_command || e.pending == Pending::Stop) return false;
    e.commandedIn = m_number;
    e.pending = m_command;
    e.isStartedBelow = false;
    return true;
}

// What has come into a folder since the command began shares its fate.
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
    const QVector<Entry*> below = s.below(folder);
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
    s.commanded.insert(lsid);
    if (m_isByPerson) {  // after a kill in the middle these rows tell what was to become of the rest
        Tasks folders;
        for (const Entry* e = &folder; e; e = s.parentOf(*e)) folders.append(e->record);
        letOthersIn(folders);
    }
    eachClaimed(keys, [&](Entry& e) { withNews(e, work); });
    s.commanded.remove(lsid);
    return s.find(lsid);
}

void TaskBook::Step::hold(Entry& named, qint64 reason) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    setHeldByPerson(named, true);
    if (!s.isHidden(named)) {
        s.askedScans.remove(named.lsid);
        revoke(named.lsid);
    }
    changed(named);
    eachFrom(named, [this, reason, lsid = named.lsid](Entry& e) {
        const bool hasWaitedForLogin = m_isByPerson && task::isOfLogin(e.record->error);  // and does so for him now
        if (s.isHidden(e)) {
            if (hasWaitedForLogin && !e.isOver()) set(e, State::Waiting);  // its row tells either that or the pause
            return setHeldByPerson(e, e.state() != State::Stopped);
        }
        if (e.isOver() || (e.state() == State::Held && !hasWaitedForLogin)) return;
        if (reason && e.state() == State::Pausing) return;  // by a person
        // Its report goes out, or a newer click has started what is in it.
        if (e.lsid != lsid && (e.state() == State::Sent || e.isStartedBelow)) return;
        const bool isBusy = s.isBusy(e.lsid);
        revoke(e.lsid);
        set(e, isBusy && !s.listsFiles() ? State::Pausing : State::Held,
            reason || hasWaitedForLogin ? reason : e.record->error.loadAcquire());
    });
}

void TaskBook::Step::wake(Entry& e, bool isMeant) {
    const bool isPaused =
        !e.isRoot() && task::isPaused(e.record->status) && !e.record->error;  // a root only shows what is in it
    const bool isHeld = !s.isHidden(e) && (e.isHeldByPerson || isPaused);
    const Entry* const above = s.blocker(e);
    // In a list of files each of them has failed by itself, and not because of its folder.
    const bool isLasting = s.hidesFolders() && e.hasFailed() && task::isFinalOwnError(e.record->error);
    if (!m_isByPerson && (isHeld || isLasting || above)) return;
    if (above && above->commandedIn == m_number) return;  // it has been woken before, and has failed since
    if (isMeant) setHeldByPerson(e, false);
    if (e.isOver()) return;
    if (e.root && takeInAgain(e)) m_rescans.insert(e.root->lsid);
    const bool isUnderWay = e.state() == State::Running || e.state() == State::Sent;
    const bool isForsaken = isUnderWay && !e.isRoot() && !s.isBusy(e.lsid);  // somebody has only written that it runs
    if (e.state() == State::Held || e.state() == State::Pausing || isForsaken) set(e, State::Waiting);
    if (e.state() == State::Waiting || (e.isRoot() && (!e.isMade || !e.isScanned()))) call(e);
}

void TaskBook::Step::start(Entry& named) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    changed(named);
    // Those above first: what comes into the folder meanwhile isn't held by them, and a newer pause of them stays.
    for (Entry* above = s.parentOf(named); above; above = s.parentOf(*above)) {
        if (m_isByPerson) {
            if (!s.hidesFolders()) setHeldByPerson(*above, false);  // there he doesn't see what he would let go
            above->isStartedBelow = true;
        }
        above->isCalled = true;
        const bool isUnfinished =
            above->isRoot() ? !above->isMade || !above->isScanned() : !above->isMade || above->state() == State::Held;
        if (isUnfinished)
            wake(*above, false);
        else if (above->isRoot() && above->hasFailed())
            set(*above, State::Waiting);  // else it would keep its error
    }
    eachFrom(named, [this](Entry& e) { wake(e, m_isByPerson); });
}

void TaskBook::Step::cancel(Entry& named) {
    if (m_commanded.contains(named.lsid)) return;
    if (named.folder) m_commanded.insert(named.lsid);
    named.isLeftOut = !named.folder && named.direction == Direction::Up;
    const Entry* top = s.rootOf(named);
    // A folder that has been made on this disk is finished, but a scan may still find files for it.
    const bool isToBeScanned = top && !top->isScanned() && (named.direction == Direction::Down || s.hidesFolders());
    const Entry* const now = eachFrom(named, [this, isToBeScanned](Entry& e) {
        if (e.isOver() && !(isToBeScanned && e.folder)) return;
        set(e, State::Stopped);
        setHeldByPerson(e, false);
        s.askedScans.remove(e.lsid);
        revoke(e.lsid);
    });
    Entry* root = now ? s.rootOf(*now) : nullptr;  // a root of which nothing remains is closed, too
    if (!root || root->isOver() || !root->isScanned()) return;
    const bool hasArrived = root->direction == Direction::Down && root->own->tally.files[Kind::Finished] > 0;
    const bool endsByItself = root->isMade && (s.hidesFolders() || hasArrived);  // with what has arrived
    if (!root->own->tally.unfinished() && !endsByItself) cancel(*root);
}

bool TaskBook::Step::isCommandable(const Entry& e) const {
    const Entry* root = s.rootOf(e);
    return !(e.isOver() && (e.isRoot() || !e.folder)) && !(root && root->isOver());
}

// ---- roots ----

rootstate::Verdict TaskBook::Step::judge(const Entry& root) const {
    const Tally& tally = root.own->tally;
    rootstate::Facts f;
    f.direction = root.direction;
    f.state = root.state();
    f.error = root.record->error;
    f.scanFinished = root.record->scanFinished;
    f.isScanDue = s.askedScans.contains(root.lsid) || s.scans.contains(root.lsid);
    f.isBusy = s.isBusy(root.lsid);
    f.isMade = root.isMade;
    f.isHeldByPerson = root.isHeldByPerson;
    f.files = int(Tally::sum(tally.files));
    f.finishedFiles = tally.files[Kind::Finished] + tally.files[Counted::Stopped];
    f.failedFiles = tally.files[Kind::Failed];
    f.failedFolders = tally.folders[Kind::Failed];
    f.paused = tally.of(Kind::Paused);
    f.running = tally.of(Kind::Uploading) + tally.of(Kind::Downloading);
    f.rest = tally.of(Kind::Waiting) + f.paused + f.running;
    f.expectedFiles = root.folder->totalFileCount;
    // The service also counts what was stopped, of which the folders are left.
    f.expectedBytes =
        tally.folders[Counted::Stopped] || s.hidesFolders() ? 0 : root.record->fixedTotalSize.loadAcquire();
    f.bytes = Tally::sum(tally.bytes);
    return rootstate::judge(f);
}

void TaskBook::Step::rollUp(Entry& root) {
    if (!root.isRoot() || root.isOver()) return;
    if (s.commanded.contains(root.lsid)) return;  // half of it tells nothing, and the command's end does this
    const rootstate::Verdict verdict = judge(root);
    const bool isFinished = verdict.state == State::Finished;
    if (root.direction == Direction::Down && (isFinished || verdict.foundNothing))
        m_downloadEnds.append({root.record.staticCast<CloudFolder>(), root.record->status, root.record->status2,
                               root.record->scanFinished, isFinished});
    if (isFinished) {
        root.isHeldByPerson = false;
        root.record->showInFinishList = 1;
        root.record->scanFinished = 1;
        root.record->status = task::status(State::Finished, root.direction);
        root.record->status2 = STAGE_DONE;
        root.record->error = 0;
        s.count(root);
        due(root, FinishedRootColumns, true);
    } else if (verdict.failure != rootstate::Failure::None) {
        failRoot(root, verdict.failure);
    } else {
        if (verdict.foundNothing) setScan(root, 2);
        // What the last round has come to doesn't hold any more when files go up again.
        const int stage = root.record->status2;
        const bool isNewRound = root.direction == Direction::Up && (stage == STAGE_PARTLY || stage == STAGE_FAILED) &&
                                (verdict.state == State::Running || verdict.state == State::Waiting);
        set(root, verdict.state,
            verdict.foundNothing ? qint64(task::FolderNotDownloaded) : root.record->error.loadAcquire(),
            isNewRound ? int(STAGE_DATA) : TaskRun::StageUnchanged);
    }
}

// Without a file that came through, the folder shows the first one's code.
void TaskBook::Step::failRoot(Entry& root, rootstate::Failure failure) {
    if (s.hidesFolders() && root.hasFailed()) return;  // by itself, which is all that a list shows of it
    const bool isTotal = failure == rootstate::Failure::EveryFile && !s.hidesFolders();
    qint64 error = isTotal ? root.record->error.loadAcquire() : 0;
    if (isTotal && !root.hasFailed()) {
        const QVector<Entry*> all = s.below(root);
        const auto failed =
            std::find_if(all.begin(), all.end(), [](const Entry* e) { return !e->folder && e->hasFailed(); });
        error = failed == all.end() ? qint64(task::Failed) : (*failed)->record->error.loadAcquire();
    }
    set(root, State::Held, error, isTotal ? STAGE_FAILED : STAGE_PARTLY);
}
