#include "cache/taskbook.h"

#include <QThread>
#include <algorithm>

#include "base/host/hooks.h"
#include "base/mapped.h"
#include "bookstep.h"

TaskBook::TaskBook(TaskStore& store, Shape shape) : m_core(std::make_unique<Core>(store, DriveRules(shape))) {}
TaskBook::~TaskBook() = default;

// ---- finding tasks ----

CloudFileBasePtr TaskBook::at(const QString& lsid) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(lsid);
    return e ? e->record : nullptr;
}

CloudFileBasePtr TaskBook::at(int id) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->byId.value(id);
    return e ? e->record : nullptr;
}

QString TaskBook::lsidById(int id) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->byId.value(id);
    return e ? e->lsid : QString();
}

CloudFileBasePtr TaskBook::byPath(int accountId, const QString& localPath, const QString& seqNo,
                                  const QString& parent) const {
    return byPaths(accountId, {localPath}, seqNo, parent).first();
}

TaskBook::Tasks TaskBook::byPaths(int accountId, const QStringList& localPaths, const QString& seqNo,
                                  const QString& parent) const {
    std::lock_guard lock(m_core->mutex);
    return mapped<Tasks>(localPaths, [&](const QString& path) {
        const Entry* e = m_core->newest(accountId, path, seqNo, parent);
        return e ? e->record : nullptr;
    });
}

CloudFileBasePtr TaskBook::shownByPath(int accountId, const QString& localPath, const QString& seqNo) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->newest(accountId, localPath, seqNo, {});
    return e && !e->isHiddenByPath ? e->record : CloudFileBasePtr();
}

void TaskBook::showByPath(const QString& lsid, bool isShown) {
    std::lock_guard lock(m_core->mutex);
    if (Entry* e = m_core->find(lsid)) e->isHiddenByPath = !isShown;
}

// Reads a part at a time, so that others can use the book in between. Starts again if all tasks were replaced
// meanwhile.
TaskBook::Tasks TaskBook::all() const {
    constexpr int AtOnce = 10'000;
    Tasks found;
    QString last;
    quint64 exchanges = 0;
    for (bool isWhole = false; !isWhole;) {
        std::lock_guard lock(m_core->mutex);
        if (exchanges != m_core->exchanges) found.clear();
        exchanges = m_core->exchanges;
        const auto& entries = m_core->entries;
        found.reserve(int(entries.size()));
        auto next = found.isEmpty() ? entries.begin() : entries.upper_bound(last);
        for (int i = 0; i < AtOnce && next != entries.end(); ++i, ++next) {
            found.append(next->second->record);
            last = next->first;
        }
        isWhole = next == entries.end();
    }
    return found;
}

TaskBook::Tasks TaskBook::listed(Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    return m_core->recordsOf(direction);
}

TaskBook::Tasks TaskBook::tops(Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    Tasks found;
    for (const Entry* e : m_core->tops[int(direction)])
        if (e->isAtTop) found.append(e->record);
    return found;
}

QVector<QSharedPointer<CloudFolder>> TaskBook::rootFolders() const {
    std::lock_guard lock(m_core->mutex);
    QVector<QSharedPointer<CloudFolder>> found;
    for (const auto& [lsid, e] : m_core->roots) found.append(e->record.staticCast<CloudFolder>());
    return found;
}

TaskBook::Tasks TaskBook::below(const QString& folder, bool withFolders) const {
    std::lock_guard lock(m_core->mutex);
    Tasks found;
    const Entry* above = m_core->find(folder);
    for (const Entry* e : above ? m_core->below(*above) : QVector<Entry*>())
        if (withFolders || !e->folder) found.append(e->record);
    return found;
}

TaskBook::Tasks TaskBook::foldersBelow(const QString& folder) const {
    std::lock_guard lock(m_core->mutex);
    Tasks found;
    const Entry* above = m_core->find(folder);
    for (const Family* family : above ? m_core->familiesFrom(*above) : QVector<const Family*>())
        if (family->folder != above) found.append(family->folder->record);
    return found;
}

TaskBook::Tasks TaskBook::children(const QString& folder) const {
    std::lock_guard lock(m_core->mutex);
    Tasks found;
    // `families` has the contents of each folder, even if the folder's own task will be added to the book later.
    const Family* family = m_core->families.value(folder);
    for (const Entry* e = family ? family->first : nullptr; e; e = e->next) found.append(e->record);
    return found;
}

bool TaskBook::hasRun(const QString& lsid) const {
    std::lock_guard lock(m_core->mutex);
    return m_core->runs.contains(lsid);
}

CloudFileBasePtr TaskBook::rootAbove(const QString& lsid) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(lsid);
    const Entry* root = e ? m_core->rootOf(*e) : nullptr;
    return root ? root->record : CloudFileBasePtr();
}

TaskBook::Tasks TaskBook::inWork(Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    Tasks tasks;
    for (const TaskRun* run : qAsConst(m_core->runs))
        if (directionOf(*run->task()) == direction) tasks << run->task();
    return tasks;
}

// ---- adding and removing ----

bool TaskBook::add(const CloudFileBasePtr& task, Era era) {
    Step step(*this);
    return step.add(task, era);
}

QVector<bool> TaskBook::add(const Tasks& tasks, Era era) {
    Step step(*this);
    return mapped<QVector<bool>>(tasks, [&](const CloudFileBasePtr& task) { return step.add(task, era); });
}

CloudFileBasePtr TaskBook::onItsWay(const CloudFileBase& asked) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* known = m_core->onItsWay(asked);
    return known ? known->record : nullptr;
}

CloudFileBasePtr TaskBook::askAgain(const CloudFileBase& file) {
    std::lock_guard lock(m_core->mutex);
    const Entry* known = m_core->onItsWay(file);
    if (!known) return {};
    known->record.staticCast<CloudFile>()->askAgain();
    return known->record;
}

void TaskBook::transferAgain(const Keys& keys) {
    Step step(*this, Step::By::User);
    for (const QString& lsid : keys)
        if (Entry* e = step.core.find(lsid)) step.transferAgain(*e);
}

void TaskBook::setRowId(const QString& lsid, int id) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (!e) return;
    step.core.setId(*e, id);
    // A download can't begin before it has a row. If a file at the top was queued earlier, it is queued again now. The
    // scan queues those in folders.
    const bool isFileAtTop = e->isAtTop && !e->folder && e->direction == Direction::Down;
    if ((isFileAtTop || step.rules.namesTasksByRowId) && e->isWanted && step.core.waits(*e) && !step.core.isBusy(lsid))
        step.queueWhenReady(*e);
}

void TaskBook::remove(const Keys& keys) {
    Step step(*this);
    // Begins at the end, as most lists name a folder before its contents. If the folder were removed first, the mounted
    // drive would have to find a new top folder for everything left in it.
    for (auto lsid = keys.crbegin(); lsid != keys.crend(); ++lsid) {
        step.revoke(*lsid);
        Entry* e = step.core.find(*lsid);
        if (!e) continue;
        step.changed(*e);
        step.core.erase(*e);
    }
}

std::shared_ptr<void> TaskBook::clear() {
    const auto old = std::make_shared<Core>(m_core->store, m_core->rules);
    std::unique_lock lock(m_core->mutex);
    m_core->waitingClears++;
    // First let long commands end. Otherwise tasks that a pause hasn't reached yet would go on after the next login.
    m_core->commandEnded.wait(lock, [this] { return !m_core->longCommands; });
    m_core->waitingClears--;
    // A folder's row may be written after the book has forgotten the folder. rowStatus() can't tell the status then, so
    // the record gets it now.
    for (const auto& [lsid, e] : m_core->entries)
        if (e->folder) e->record->status = rowStatus(*e->record);
    m_core->swapTasks(*old);
    for (Core::Side& way : m_core->sides) way.era++;
    return old;
}

void TaskBook::load(const Tasks& tasks) {
    if (!m_core->rules.tasksLieInFolders) {  // the tasks don't depend on each other, so they can be loaded in parts
        Step step(*this);
        return step.load(tasks);
    }
    // The tasks are loaded into a separate book, and its contents then replace those of this one. So nobody has to wait
    // meanwhile, and nobody sees half of the tasks.
    Core apart(m_core->store, m_core->rules);
    // Declared before `step`, so that `making` is destroyed after it: the destructor of `making` writes rows, and the
    // mutex of this book has to be free then.
    Step making(apart);
    making.load(tasks);
    Step step(*this);
    step.putIn(making);
    making.keepRowsOf(step.core);
}

void TaskBook::reserveMore(int tasks) {
    const auto grow = [&](auto& table) {
        std::lock_guard lock(m_core->mutex);
        if (const int all = int(m_core->entries.size()) + tasks; all > table.capacity()) table.reserve(all);
    };
    grow(m_core->byLsid);
    grow(m_core->byId);
    grow(m_core->byPath);
    grow(m_core->byContent);
}

// ---- commands ----

void TaskBook::start(const Keys& keys) {
    Step step(*this, Step::By::User);
    step.each(keys, [&step](Entry& e) { step.start(e); });
}

void TaskBook::goOn(const Keys& keys) {
    Step step(*this, Step::By::Nobody, Pending::GoOn);
    step.each(keys, [&step](Entry& e) { step.start(e); });
}

void TaskBook::hasLoggedIn(int accountId) {
    Step step(*this, Step::By::Nobody, Pending::GoOn);
    const auto isMeant = [accountId](const CloudFileBasePtr& task) {
        return accountId == Everybody || task->accountId == accountId;
    };
    for (TaskRun* run : qAsConst(step.core.runs)) run->m_hasNewLogin |= isMeant(run->task());
    for (const TaskScanPtr& scan : qAsConst(step.core.scans)) scan->m_hasNewLogin |= isMeant(scan->folder());
    Keys failed;
    // isPaused() is also true for tasks that are still pausing because no login was valid.
    for (const auto& [lsid, e] : step.core.entries)
        if (task::isPaused(e->record->status) && task::isOfLogin(e->record->error) && isMeant(e->record))
            failed << lsid;
    step.each(failed, [&step](Entry& e) {
        // A scan that has failed marks its folder as if the user had paused it (not on the mounted drive). Without this
        // loop, start() would leave the folder paused.
        for (Entry* each = &e; each; each = step.core.parentOf(*each))
            if (each->hasFailed() && step.rules.pausesFolders) step.setPausedFolder(*each, false);
        step.start(e);
    });
}

void TaskBook::pause(const Keys& keys) {
    Step step(*this, Step::By::User);
    step.each(keys, [&step](Entry& e) {
        if (step.isCommandable(e)) step.hold(e);
    });
}

void TaskBook::stop(const Keys& keys) {
    Step step(*this, Step::By::User, Pending::Stop);
    step.each(keys, [&step](Entry& e) {
        if (step.isCommandable(e)) step.cancel(e);
    });
}

void TaskBook::clickAll(Direction direction, bool isPause) {
    std::lock_guard lock(m_core->mutex);
    m_core->side(direction).click++;
    m_core->side(direction).isAllPaused = isPause;
}

void TaskBook::foundAgain(const QString& lsid) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (!e || e->isOver() || e->pending == Pending::Stop) return;
    step.allowRescan(*e);
    if (step.core.runs.contains(lsid) || step.core.blocker(*e)) return;
    if (e->state() == task::State::Held && !e->hasFailed()) return;  // the user has paused it
    step.set(*e, task::State::Waiting);
    e->isWanted = true;
    if (e->direction == Direction::Down) step.queueWhenReady(*e);
}

// ---- single facts ----

void TaskBook::setStatus(const Keys& keys, int status) {
    std::lock_guard lock(m_core->mutex);
    const task::State state = task::state(status);
    const bool letsRun = state == task::State::Waiting || state == task::State::Running || state == task::State::Sent ||
                         state == task::State::Finished;
    for (const QString& lsid : keys) {
        if (TaskRun* run = letsRun ? nullptr : m_core->runs.value(lsid)) run->m_revoked = 1;
        Entry* e = m_core->find(lsid);
        if (!e) continue;
        e->record->status = status;
        m_core->count(*e);
    }
}

void TaskBook::setError(const QString& lsid, qint64 error) {
    m_core->change(lsid, [error](Entry& e) { e.record->error = error; });
}
void TaskBook::setSize(const QString& lsid, qint64 size) {
    m_core->change(lsid, [size](Entry& e) { e.record->size = size; });
}
void TaskBook::setCurrentSize(const QString& lsid, qint64 size) {
    m_core->change(lsid, [size](Entry& e) { e.record->currentSize = size; });
}
void TaskBook::touched(const QString& lsid) {
    m_core->change(lsid, [this](Entry& e) { m_core->indexAgain(e); });
}
void TaskBook::recount(const QString& lsid) {
    m_core->change(lsid, [](Entry&) {});
}

void TaskBook::showCounters(const QString& root) {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(root);
    if (!e || !e->own) return;
    e->own->isShown = true;
    m_core->show(*e->own);
}

int TaskBook::rowStatus(const CloudFileBase& task) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(task.getlsid());
    if (!e || e->record.data() != &task || e->state() == task::State::Stopped || Core::isTopOver(*e))
        return task.status;
    if (e->isPausedFolder) return task::status(task::State::Held, e->direction);
    // On the mounted drive, a top folder can be shown as paused because of its files, although nobody has paused the
    // folder itself. Its row says "waiting": otherwise a restart would also pause files that are found in it later.
    const bool isShownAsHeld =
        e->isRoot() && !m_core->rules.pausesFolders && e->state() == task::State::Held && !task.error;
    return isShownAsHeld ? task::status(task::State::Waiting, e->direction) : task.status.loadAcquire();
}

void TaskBook::folderExists(const QString& lsid, const QString& sid) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (!e) return;
    const bool isUpload = e->direction == Direction::Up;
    if (isUpload && sid.isEmpty() && e->record->getsid().isEmpty()) return;
    e->isMade = true;
    step.core.count(*e);
    if (isUpload && !sid.isEmpty() && e->record->getsid() != sid) {
        e->record->setsid(sid);
        step.due(*e, {CloudDiskDb::sid}, true);
    }
    step.changed(*e);
    step.queueParked(lsid);  // queueBelow() would queue these uploads without the folder's id
    step.queueBelow(*e);
}

void TaskBook::folderIsGone(const QString& lsid, const QString& sid, bool isMoved) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (!e || !e->isMade || e->record->getsid() != sid) return;
    // The top folder has ended and no upload needs this folder, so it isn't made again. For example, a stopped upload
    // has noticed late that it is gone. The record keeps the old id. On the mounted drive, a host may add a file to the
    // folder later. Then that file's upload calls this function again.
    const Entry& top = step.core.topOf(*e);
    if (top.isOver() && !top.own->tally.unfinished()) return;
    if (TaskRun* run = step.core.runs.value(lsid)) run->m_isGone = true;
    e->isMade = false;
    // Change the stage first: if another thread sees STAGE_DONE without an id, recoverServerId() restores the old id.
    if (e->record->status2 == STAGE_DONE) e->record->status2 = STAGE_BEGUN;
    e->record->setsid({});
    e->record->askedAt = 0;  // nobody has asked the service for the new folder yet
    if (!e->isRoot() && e->state() == task::State::Finished) step.backToWaiting(*e);
    step.core.count(*e);
    if (!step.core.topOf(*e).isOver()) step.uploadAgainBelow(*e, isMoved);
    // Written after the folder's contents: if the process is killed before, the row keeps the old id. Then the next
    // upload to the folder finds out again that it is gone.
    step.due(*e, {CloudDiskDb::sid, CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::askedAt}, true);
    step.changed(*e);
}

bool TaskBook::rollUp(const QString& lsid) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (!e) return false;
    step.core.count(*e);
    step.changed(*e);
    const Entry* root = e->isRoot() ? e : step.core.rootOf(*e);
    return root && root->isRoot() && step.judge(*root).isUnclear;
}

int TaskBook::failStrays(const QString& root) {
    Step step(*this);
    const Entry* folder = step.core.find(root);
    if (!folder || !folder->own || !folder->isScanned() || !folder->own->tally.strays ||
        folder->own->tally.files[FolderStatsCounter::Uploading])
        return 0;
    int count = 0;
    for (Entry* e : step.core.below(*folder)) {
        if (!e->counted.isStray || step.core.isBusy(e->lsid)) continue;
        step.set(*e, task::State::Held, e->record->error);
        count++;
    }
    return count;
}

int TaskBook::pauseStrays(const QString& root) {
    Step step(*this);
    const Entry* folder = step.core.find(root);
    if (!folder || !folder->isPausedFolder || folder->state() != task::State::Pausing) return 0;
    // A long command for this folder isn't done yet. It will reach the waiting files itself.
    if (step.core.commanded.contains(root)) return 0;
    if (!folder->own->tally.files[FolderStatsCounter::Waiting]) return 0;
    int count = 0;
    for (Entry* e : step.core.below(*folder)) {
        if (e->folder || e->state() != task::State::Waiting || step.core.isBusy(e->lsid)) continue;
        step.set(*e, task::State::Held);
        count++;
    }
    return count;
}

void TaskBook::finishPausing(const QString& lsid) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (e && !e->folder && e->state() == task::State::Pausing && !step.core.isBusy(lsid))
        step.set(*e, task::State::Held, e->record->error);
}

// ---- uploads that wait for their folder ----

TaskBook::Way TaskBook::wayOf(const QString& lsid, qint64& code) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    code = task::Ok;
    return e ? step.wayOf(*e, code) : Way::Waits;
}

void TaskBook::park(const QString& lsid) {
    Step step(*this);
    Entry* e = step.core.find(lsid);
    if (e && !step.core.isBusy(lsid)) step.park(*e);
}

void TaskBook::unpark(const Keys& keys) {
    std::lock_guard lock(m_core->mutex);
    for (const QString& lsid : keys)
        if (Entry* e = m_core->find(lsid)) m_core->unpark(*e);
}

bool TaskBook::isParked(const QString& lsid) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(lsid);
    return e && e->isParked;
}

TaskBook::Keys TaskBook::parkedBelow(const QString& folder) const {
    std::lock_guard lock(m_core->mutex);
    return mapped<Keys>(m_core->parked.value(folder).tasks, &Entry::lsid);
}

void TaskBook::queueParked(const QString& folder) {
    Step step(*this);
    step.queueParked(folder);
}

bool TaskBook::hasParked() const {
    std::lock_guard lock(m_core->mutex);
    return !m_core->parked.isEmpty();
}

QVector<TaskBook::Keys> TaskBook::lookAfterParked() {
    Step step(*this);
    QVector<Keys> lost;
    for (const QString& folder : step.core.parked.keys()) {
        const Entry* above = step.core.find(folder);
        const bool isThere = above && !above->record->getsid().isEmpty();
        step.queueParked(folder);
        const auto waiting = step.core.parked.find(folder);
        if (waiting == step.core.parked.end()) continue;
        const QVector<Entry*> tasks = waiting->inOrder();
        if (!above || (above->isOver() && !isThere)) {
            lost.append(Keys());
            for (const Entry* e : tasks) lost.last().append(e->lsid);
        } else if (isThere && ++waiting->looksForPath == Core::Parked::MostLooks) {
            for (Entry* e : tasks) {
                step.fail(*e, task::StaleParent, TaskRun::StageUnchanged);
                step.showEnded(*e);
            }
        }
    }
    return lost;
}

bool TaskBook::isNeeded(const QString& lsid) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(lsid);
    return e && Core::isNeeded(*e);
}

TaskBook::Tasks TaskBook::deletableTasks() const {
    std::lock_guard lock(m_core->mutex);
    Tasks found;
    for (const auto& [lsid, e] : m_core->entries) {
        const bool isSpent =
            e->state() == task::State::Stopped ? !Core::isNeeded(*e) : e->folder && Core::topOf(*e).isOver();
        if (isSpent) found.append(e->record);
    }
    return found;
}

// ---- scans ----

void TaskBook::askScan(const QString& folder) {
    Step step(*this);
    Entry* e = step.core.find(folder);
    if (!e || e->isOver()) return;
    step.setScan(*e, SCAN_DUE);
    if (step.core.isPausedWhole(*e)) return;  // the folder is scanned when the pause is over
    step.askScan(*e);
    step.queueWhenReady(*e);
}

TaskScanPtr TaskBook::beginScan(const QString& folder, bool isAsked) {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(folder);
    if (!e || m_core->scans.contains(folder) || !(isAsked || m_core->askedScans.contains(folder)) || e->isOver() ||
        m_core->isPausedWhole(*e) || !m_core->isOpen(*e))
        return nullptr;
    m_core->askedScans.remove(folder);
    auto scan = std::make_shared<TaskScan>();
    scan->m_folder = e->record;
    scan->m_era = m_core->eraOf(e->direction);
    m_core->scans[folder] = scan;
    m_core->scanThreads[folder] = QThread::currentThreadId();
    return scan;
}

TaskScanPtr TaskBook::scanOf(const QString& folder) const {
    std::lock_guard lock(m_core->mutex);
    return m_core->scans.value(folder);
}

TaskScanPtr TaskBook::scanAbove(const QString& folder) const {
    std::lock_guard lock(m_core->mutex);
    const Entry* e = m_core->find(folder);
    return m_core->scans.value(e && e->root ? e->root->lsid : folder);
}

void TaskBook::failListing(const QString& folder, qint64 code) {
    Step step(*this);
    Entry* e = step.core.find(folder);
    if (!e || e->state() == task::State::Stopped) return;
    step.setScan(*e, SCAN_INCOMPLETE);
    step.revoke(folder);
    if (e->isMade) return step.set(*e, task::State::Held, code);  // the files that are known in it go on
    step.fail(*e, code, TaskRun::StageUnchanged);                 // for an upload, what waits in the folder fails, too
}

void TaskBook::endScan(const TaskScanPtr& scan, qint64 code) {
    const QString lsid = scan->folder()->getlsid();
    Step step(*this);
    step.core.scans.remove(lsid);
    step.core.scanThreads.remove(lsid);
    step.core.runEnded.notify_all();
    Entry* e = step.core.find(lsid);
    if (!e || e->isOver()) return;
    // If a new era has begun, the scan's result no longer counts. But the folder may have waited for the end of this
    // scan, so it is queued now.
    if (scan->era().number != step.core.side(e->direction).era) {
        step.changed(*e);
        if (step.core.waits(*e)) step.queueWhenReady(*e);
        return;
    }
    // If the user has paused the folder meanwhile, drop the login error, or the next login would start the folder.
    const bool waitsForLogin = task::isOfLogin(code) && !scan->m_hasNewLogin;
    if (task::isOfLogin(code) && (!waitsForLogin || e->isPausedFolder)) code = task::ScanBrokenOff;
    // If another scan was asked for meanwhile, this result doesn't count: the folder is queued for the next scan.
    if (step.core.askedScans.contains(lsid)) return step.queueWhenReady(*e);
    step.setScan(*e, code ? SCAN_INCOMPLETE : SCAN_COMPLETE);
    step.changed(*e);
    if (!step.rules.pausesFolders) {  // if the folder exists, its files go on even after a failed scan
        const bool isOut = code && code != task::ScanBrokenOff;
        if (isOut && e->isMade) step.set(*e, task::State::Held, code);
        if (isOut && !e->isMade) step.fail(*e, code, TaskRun::StageUnchanged);
        e->isWanted = !e->hasFailed() && !waitsForLogin;  // otherwise a failed scan would be repeated again and again
        if (e->isWanted && step.core.waits(*e)) step.queueWhenReady(*e);
        if (e->isMade) step.queueBelow(*e);
    } else if (code && code != task::ScanBrokenOff) {
        step.set(*e, task::State::Held, code);
        // Pauses what waits or runs in the folder. If a login was missing, these tasks get the same error, so that the
        // next login starts them.
        step.hold(*e, task::isOfLogin(code) ? code : task::Ok);
    } else if (e->isPausedFolder) {
        step.set(*e, task::State::Held, e->record->error);
    } else if (code || !e->isMade) {
        step.queueWhenReady(*e);
    } else {
        step.queueBelow(*e);
    }
}

void TaskBook::queueWhenReady(const Keys& keys) {
    Step step(*this);
    for (const QString& lsid : keys) {
        Entry* e = step.core.find(lsid);
        if (e && e->state() == task::State::Waiting) step.queueWhenReady(*e);
    }
}

void TaskBook::noteQueued(const Keys& keys) {
    std::lock_guard lock(m_core->mutex);
    for (const QString& lsid : keys)
        if (Entry* e = m_core->find(lsid)) Core::noteWanted(*e);
}

// ---- gates and eras ----

void TaskBook::shut(Gate gate) {
    Step step(*this);
    if (gate == Gate::PauseUploads) {
        step.core.uploadsArePaused = true;
        return;
    }
    if (gate == Gate::Loading) step.core.isLoading = true;
    for (const Direction direction : {Direction::Up, Direction::Down}) {
        const bool isMeant =
            gate == Gate::Loading || gate == (direction == Direction::Up ? Gate::StopUploads : Gate::StopDownloads);
        if (isMeant && gate != Gate::Loading) step.core.side(direction).isStopped = true;
        if (isMeant) step.revokeAll(direction);
    }
}

void TaskBook::open(Gate gate) {
    if (!isShut(gate)) return;
    Step step(*this);
    if (gate == Gate::PauseUploads) step.core.uploadsArePaused = false;
    if (gate == Gate::Loading) step.core.isLoading = false;
    if (gate == Gate::StopUploads) step.core.side(Direction::Up).isStopped = false;
    if (gate == Gate::StopDownloads) step.core.side(Direction::Down).isStopped = false;
    if (step.core.isLoading) return;
    if (gate != Gate::StopDownloads && !step.core.side(Direction::Up).isStopped) step.queueWanted(Direction::Up);
    if ((gate == Gate::StopDownloads || gate == Gate::Loading) && !step.core.side(Direction::Down).isStopped)
        step.queueWanted(Direction::Down);
}

bool TaskBook::isShut(Gate gate) const {
    std::lock_guard lock(m_core->mutex);
    switch (gate) {
        case Gate::StopUploads: return m_core->side(Direction::Up).isStopped;
        case Gate::StopDownloads: return m_core->side(Direction::Down).isStopped;
        case Gate::PauseUploads: return m_core->uploadsArePaused;
        case Gate::Loading: return m_core->isLoading;
    }
    return false;
}

Era TaskBook::era(Direction direction) const {
    std::lock_guard lock(m_core->mutex);
    return m_core->eraOf(direction);
}

TaskBook::Tasks TaskBook::closeEra(Direction direction) {
    std::lock_guard lock(m_core->mutex);
    m_core->side(direction).era++;
    return m_core->recordsOf(direction);
}

// After this time, awaitRuns() no longer waits for threads that are in a hook: the hook may itself be waiting for the
// thread that has called awaitRuns().
static constexpr std::chrono::milliseconds LongestHook{50};

bool TaskBook::awaitRuns(Direction direction, std::chrono::milliseconds limit) const {
    std::unique_lock lock(m_core->mutex);
    // If two threads that have runs call this function, neither waits for the other's run. Otherwise both would wait
    // until the time is up.
    QHash<Qt::HANDLE, int>& waiting = m_core->waitingThreads;
    const Qt::HANDLE self = QThread::currentThreadId();
    waiting[self]++;
    m_core->runEnded.notify_all();
    bool isLong = false;
    const auto isWaiting = [&](Qt::HANDLE thread) { return waiting.contains(thread) || (isLong && isInHook(thread)); };
    const auto haveEnded = [&] {
        for (const TaskRun* run : qAsConst(m_core->runs))
            if (directionOf(*run->task()) == direction && !isWaiting(run->m_thread)) return false;
        for (auto scan = m_core->scans.cbegin(); scan != m_core->scans.cend(); ++scan)
            if (directionOf(*(*scan)->folder()) == direction && !isWaiting(m_core->scanThreads.value(scan.key())))
                return false;
        return true;
    };
    const auto forHooks = std::min(limit, LongestHook);
    isLong = !m_core->runEnded.wait_for(lock, forHooks, haveEnded);
    const bool areOver = !isLong || m_core->runEnded.wait_for(lock, limit - forHooks, haveEnded);
    if (--waiting[self] == 0) waiting.remove(self);
    return areOver;
}

bool TaskBook::awaitRun(const QString& lsid, std::chrono::milliseconds limit) const {
    std::unique_lock lock(m_core->mutex);
    return m_core->runEnded.wait_for(lock, limit, [&] { return !m_core->runs.contains(lsid); });
}

void TaskBook::check() const {
    std::lock_guard lock(m_core->mutex);
    const auto require = [](bool holds, const Entry& e, const char* rule) {
        if (!holds) qFatal("task %s (status %d): %s", qPrintable(e.lsid), e.record->status.loadAcquire(), rule);
    };
    std::map<const Family*, Tally> tallies;
    std::map<const Stretch*, Places> places;
    std::map<std::pair<int, Direction>, qint64> shown;
    int openDownloads = 0;
    for (const auto& [lsid, e] : m_core->entries) {
        require(m_core->measure(*e) == e->counted, *e, "isn't counted as what it is");
        const pages::Standing standing = e->standing;
        m_core->list(*e);
        require(standing.all() == e->standing.all(), *e, "isn't listed as what it is");
        if (standing.isShown) shown[{standing.accountId, e->direction}] += standing.total + standing.canPause;
        if (e->root) tallies[e->root].add(e->counted, e->isFolder(), 1);
        if (e->stretch) places[e->stretch][size_t(e->counted.place)]++;
        openDownloads += e->counted.isOpenDownload;
        const Entry* above = Core::parentOf(*e);
        const bool isReady = !e->isAtTop && e->state() == task::State::Waiting;
        require(!isReady || e->isWanted || m_core->isBusy(lsid), *e, "waits and nobody has called it");
        require(!above || above->state() != task::State::Stopped || e->isOver(), *e, "goes on below a stopped folder");
    }
    for (const Family* family : m_core->families) {
        if (!family->folder) continue;
        const Entry& folder = *family->folder;
        require(tallies[family] == family->tally, folder, "has miscounted what lies below");
        require(int(family->finished.size()) == family->tally.listed, folder, "lists wrong tasks as finished");
        Places all{};
        const Entry* next = family->first;
        for (const Stretch& stretch : family->stretches) {
            require(stretch.first == next && places[&stretch] == stretch.places, folder,
                    "has miscounted a stretch of its list");
            for (int i = 0; i < stretch.size; i++) next = next->next;
            std::transform(all.begin(), all.end(), stretch.places.begin(), all.begin(), std::plus<>());
        }
        require(!next && all == family->places, folder, "has miscounted its list");
    }
    for (const auto& [list, sum] : shown) {
        const TopSums& sums = m_core->lists[list.first].sums[int(list.second)];
        if (sum != sums.total + sums.pausable)
            qFatal("the list at the top comes to %lld, not to %lld", sum, sums.total + sums.pausable);
    }
    if (openDownloads != m_core->openDownloads)
        qFatal("%d downloads are open, not %d", openDownloads, m_core->openDownloads);
}
