/*
 * Holds transfer tasks as entries and keeps indexes, a folder tree and running sums over them up
 * to date. insert() enters a task into the indexes and link() gives it its place in the tree;
 * unlink() and erase() undo this. An entry remembers what was last added for it, in `counted` and
 * `standing`, so that exactly this can be subtracted after its record has changed. count() and
 * list() replace these old values by new ones, and show() passes the sums of a top folder on to
 * its record. No lock is taken here, so the caller has to keep other threads out.
 */
#include "bookcore.h"

#include <algorithm>

#include "base/steadyms.h"
#include "cache/sameness.h"

using Kind = FolderStatsCounter::Kind;

// Returns what identifies the task's content: a download's id at the service, or an upload's local path. If it is
// empty, nobody can tell whether the same is requested again.
static QString contentOf(const CloudFileBase& task) {
    return directionOf(task) == Direction::Down ? task.getsid() : task.getlocalPath();
}

// ---- adding and removing ----

// A large table takes long to grow. So the tables grow at different times: otherwise other threads would have to wait
// for all of them at once.
void TaskBook::Core::growInTurn() {
    // With room for 800 tasks, the other tables grow at 500, 600 and 700 tasks. Asking for one
    // place more than the present capacity is enough to force the next larger table. The exact
    // comparisons work because insert() adds one task at a time and calls this before each.
    const int size = byLsid.size(), room = byLsid.capacity(), part = room / 8;  // byLsid itself grows when it is full
    if (size == 5 * part) byId.reserve(room + 1);
    if (size == 6 * part) byPath.reserve(room + 1);
    if (size == 7 * part) byContent.reserve(room + 1);
}

// The family has to be joined before link(), which uses it to chain folders and to detect loops.
// It may exist already, if tasks of this folder came first. Those were linked without their
// parent, so linkBelow() links them again at the end.
TaskBook::Entry& TaskBook::Core::insert(const CloudFileBasePtr& task, Show show) {
    auto entry = std::make_unique<Entry>();
    Entry& e = *entry;
    e.record = task;
    e.folder = dynamic_cast<CloudFolder*>(task.data());
    e.lsid = task->getlsid();
    e.direction = directionOf(*task);
    // An upload folder is made once it has an id at the service, a download folder once its stage
    // is done.
    e.isMade = e.folder && (e.direction == Direction::Up ? !task->getsid().isEmpty() : task->status2 == STAGE_DONE);
    growInTurn();
    byLsid[e.lsid] = &e;
    entries[e.lsid] = std::move(entry);
    setId(e, task->id);
    e.startTime = startTimeOf(*task);
    e.pathKey = keyOf(task->getlocalPath(), task->getseqNo());
    byPath.insert(e.pathKey, &e);
    e.contentKey = qHash(contentOf(*task));
    byContent.insert(e.contentKey, &e);
    if (e.folder && rules.tasksLieInFolders) {
        e.own = join(e.lsid);
        e.own->folder = &e;
        e.own->isShown = show == Show::Now;
    }
    link(e);
    linkBelow(e);
    return e;
}

// Different contents can have the same hash, so the key only narrows the search and
// same::isAskedFor() compares the records themselves.
TaskBook::Entry* TaskBook::Core::onItsWay(const CloudFileBase& asked) const {
    const QString content = contentOf(asked);
    if (content.isEmpty()) return nullptr;
    const uint key = qHash(content);
    for (auto it = byContent.constFind(key); it != byContent.constEnd() && it.key() == key; ++it)
        if ((*it)->record->status != STATUS_UP_COMMIT &&  // a sent upload doesn't count: its file may have changed
            same::isAskedFor(*(*it)->record, asked))
            return *it;
    return nullptr;
}

// An empty `parent` matches tasks in any folder. Since the key is only a hash, path and sequence
// number are compared again.
const TaskBook::Entry* TaskBook::Core::newest(int accountId, const QString& localPath, const QString& seqNo,
                                              const QString& parent) const {
    const uint key = keyOf(localPath, seqNo);
    const Entry* found = nullptr;
    for (auto it = byPath.constFind(key); it != byPath.constEnd() && it.key() == key; ++it) {
        const CloudFileBase& task = *(*it)->record;
        const bool isMeant = task.accountId == accountId && task.getlocalPath() == localPath &&
                             task.getseqNo() == seqNo && (parent.isEmpty() || task.getplsid() == parent);
        // A task without a row has the id -1. As uint that is the highest id, so the task counts as the newest.
        if (isMeant && (!found || uint((*it)->id) > uint(found->id))) found = *it;
    }
    return found;
}

void TaskBook::Core::erase(Entry& e) {
    unpark(e);
    unlink(e);
    // The entries below are linked again after the folder has left this index, so that they no
    // longer find it as their parent. `e.own` is still needed for that, because linkBelow()
    // reaches them through it.
    byLsid.remove(e.lsid);
    linkBelow(e);
    if (e.own) {
        // The family outlives the folder as long as tasks below are members, so it must not keep a
        // pointer to the deleted entry.
        e.own->folder = nullptr;
        leave(e.own);
    }
    byPath.remove(e.pathKey, &e);
    byContent.remove(e.contentKey, &e);
    // Another entry may have taken over this id in the meantime; its index entry has to stay.
    if (byId.value(e.id) == &e) byId.remove(e.id);
    askedScans.remove(e.lsid);
    entries.erase(entries.find(e.lsid));
}

// Swaps whole containers. Entries and families stay where they are in memory, so the pointers
// between them remain valid. The rules aren't swapped, and only this side counts the exchange.
void TaskBook::Core::swapTasks(Core& other) {
    exchanges++;
    families.swap(other.families);
    byLsid.swap(other.byLsid);
    byId.swap(other.byId);
    byPath.swap(other.byPath);
    byContent.swap(other.byContent);
    std::swap(tops, other.tops);
    lists.swap(other.lists);
    roots.swap(other.roots);
    std::swap(openDownloads, other.openDownloads);
    askedScans.swap(other.askedScans);
    parked.swap(other.parked);
    entries.swap(other.entries);
}

void TaskBook::Core::setId(Entry& e, int id) {
    if (byId.value(e.id) == &e) byId.remove(e.id);
    // `tops` and `lists` have sets that are sorted by id, so e is taken out of them before its id changes.
    auto& top = tops[int(e.direction)];
    const bool isListed = top.erase(&e);
    sumUpList(e, -1);
    e.id = id;
    if (isListed) top.insert(&e);
    sumUpList(e, 1);
    // The standing can depend on the id: with namesTasksByRowId, a task with the id -1 is in no
    // list. When it gets its row, say 7, it appears here.
    if (isListed) list(e);
    if (id > 0) byId[id] = &e;
}

// Call this after the path, content, parent or start time in the record has changed. The old keys
// are kept in the entry, because the record can no longer supply them for the removal.
void TaskBook::Core::indexAgain(Entry& e) {
    const auto move = [&e](QMultiHash<uint, Entry*>& table, uint& key, uint now) {
        if (key == now) return;
        table.remove(key, &e);
        table.insert(key = now, &e);
    };
    move(byPath, e.pathKey, keyOf(e.record->getlocalPath(), e.record->getseqNo()));
    move(byContent, e.contentKey, qHash(contentOf(*e.record)));
    const QString parent = parentKey(*e.record), root = rootKey(*e.record);
    const bool hasMoved =
        parent != (e.parent ? e.parent->lsid : QString()) || root != (e.root ? e.root->lsid : QString());
    const uint startTime = startTimeOf(*e.record);
    if (!hasMoved && startTime == e.startTime) return;
    unlink(e);
    // Changed only between unlink() and link(), so that the entry is taken out with the same start
    // time with which it was put in.
    e.startTime = startTime;
    link(e);
    if (hasMoved) linkBelow(e);
}

void TaskBook::Core::park(Entry& e) {
    unpark(e);
    e.isParked = true;
    // Keeps a copy of the parent's key, because unpark() must find the same group even if the
    // record names another parent by then.
    e.parkedBelow = e.record->getplsid();
    parked[e.parkedBelow].tasks.insert(&e);
}

void TaskBook::Core::unpark(Entry& e) {
    if (!e.isParked) return;
    e.isParked = false;
    const auto waiting = parked.find(e.parkedBelow);
    waiting->tasks.remove(&e);
    if (waiting->tasks.isEmpty()) parked.erase(waiting);
}

QVector<TaskBook::Entry*> TaskBook::Core::Parked::inOrder() const {
    QVector<Entry*> all(tasks.begin(), tasks.end());
    std::sort(all.begin(), all.end(), ById());
    return all;
}

// Returns the family of this folder and counts one more member. The folder itself needn't be known
// yet. Each join() needs one leave(), since the last member to leave deletes the family.
TaskBook::Family* TaskBook::Core::join(const QString& lsid) {
    Family*& family = families[lsid];
    if (!family) {
        family = new Family;
        family->lsid = lsid;
    }
    family->members++;
    return family;
}

void TaskBook::Core::leave(Family*& family) {
    if (--family->members == 0) {
        families.remove(family->lsid);
        delete family;
    }
    family = nullptr;
}

// A damaged row may name a parent that lies below the folder itself. Then walks through the tree would never end.
bool TaskBook::Core::isBelowItself(const Entry& folder, const Family& parent) const {
    // If A names B as its parent while B lies in A, the walk goes from B's family to A's own and
    // returns true. It ends there, before it could go round the loop.
    for (const Family* above = &parent; above; above = above->folder ? above->folder->parent : nullptr)
        if (above == folder.own) return true;
    return false;
}

// Returns the key of the top folder that the task lies in, or an empty text if it lies in none.
QString TaskBook::Core::rootKey(const CloudFileBase& task) const {
    if (rules.tasksNameTopFolder) return task.getsourceLsid();
    // One step up is enough, because the parent already knows its top folder. For a file in B,
    // which lies in A, B's root gives A. This requires that a parent is linked before its
    // children.
    const Entry* above = rules.tasksLieInFolders ? find(task.getplsid()) : nullptr;
    return !above ? QString() : above->root ? above->root->lsid : above->lsid;
}

void TaskBook::Core::linkBelow(const Entry& folder) {
    if (rules.tasksNameTopFolder || !folder.own) return;
    // below() returns a folder before its contents, so each entry finds its parent already linked
    // anew. The list is complete before the loop starts, because unlink() and link() change the
    // chains it was read from.
    for (Entry* e : below(folder)) {
        unlink(*e);
        link(*e);
    }
}

void TaskBook::Core::link(Entry& e) {
    const QString parent = parentKey(*e.record), root = rootKey(*e.record);
    // A task whose parent is unknown counts as being at the top until that parent is inserted,
    // unless the tasks name their top folder themselves.
    e.isAtTop = parent.isEmpty() || (!rules.tasksNameTopFolder && !find(parent));
    if (e.isAtTop || rules.listsFiles) tops[int(e.direction)].insert(&e);
    if (e.isRoot()) roots[e.lsid] = &e;
    if (!parent.isEmpty()) {
        e.parent = join(parent);
        if (e.own && isBelowItself(e, *e.parent)) {
            e.record->setplsid({});  // for walks from record to record
            leave(e.parent);
        }
    }
    if (e.parent) append(e, *e.parent);
    // A top folder may name itself as its top folder. It gets no root then, and so isn't counted
    // in its own tally.
    if (!root.isEmpty() && root != e.lsid) e.root = join(root);
    e.counted = measure(e);
    sumUp(e, 1);
    if (e.root) show(*e.root);
    list(e);
}

// Subtracts before it detaches: sumUp() still needs the parent, the stretch and the root.
// `standing` is emptied so that the next list() doesn't subtract it a second time.
void TaskBook::Core::unlink(Entry& e) {
    if (e.isAtTop || rules.listsFiles) tops[int(e.direction)].erase(&e);
    sumUpList(e, -1);
    e.standing = {};
    if (e.isRoot()) roots.erase(e.lsid);
    sumUp(e, -1);
    if (e.root) show(*e.root);
    if (e.root) leave(e.root);
    if (!e.parent) return;
    takeOut(e, *e.parent);
    leave(e.parent);
}

void TaskBook::Core::append(Entry& e, Family& parent) {
    e.previous = parent.last;
    (e.previous ? e.previous->next : parent.first) = &e;
    parent.last = &e;
    // A stretch covers neighbouring entries of the chain and counts them by place. Only the last
    // one is filled up; gaps that takeOut() leaves in earlier ones stay.
    if (parent.stretches.empty() || parent.stretches.back().size == Stretch::MostEntries) {
        parent.stretches.emplace_back();
        parent.stretches.back().first = &e;
    }
    e.stretch = &parent.stretches.back();
    e.stretch->size++;
    if (!e.own) return;
    // Folders have a second chain of their own, so that familiesFrom() can go down the tree
    // without passing every file.
    e.own->previousFolder = parent.lastFolder;
    (parent.lastFolder ? parent.lastFolder->nextFolder : parent.firstFolder) = e.own;
    parent.lastFolder = e.own;
}

void TaskBook::Core::takeOut(Entry& e, Family& parent) {
    // If the entry was alone in its stretch, `next` belongs to the following stretch. That does no
    // harm, because the stretch is then removed.
    if (e.stretch->first == &e) e.stretch->first = e.next;
    if (--e.stretch->size == 0)
        parent.stretches.remove_if([&e](const Stretch& stretch) { return &stretch == e.stretch; });
    e.stretch = nullptr;
    (e.previous ? e.previous->next : parent.first) = e.next;
    (e.next ? e.next->previous : parent.last) = e.previous;
    e.previous = e.next = nullptr;
    if (!e.own) return;
    Family& own = *e.own;
    (own.previousFolder ? own.previousFolder->nextFolder : parent.firstFolder) = own.nextFolder;
    (own.nextFolder ? own.nextFolder->previousFolder : parent.lastFolder) = own.previousFolder;
    own.previousFolder = own.nextFolder = nullptr;
}

TaskBook::Tasks TaskBook::Core::recordsOf(Direction direction) const {
    Tasks found;
    found.reserve(int(tops[int(direction)].size()));
    for (const Entry* e : tops[int(direction)]) found.append(e->record);
    return found;
}

// ---- counting ----

Counted TaskBook::Core::measure(const Entry& e) const {
    Counted counted;
    const int status = e.record->status;
    const qint64 error = e.record->error;
    const bool isStopped = status == STATUS_UP_STOP || status == STATUS_DOWN_STOP;
    counted.part = isStopped ? Counted::Stopped : FolderStatsCounter::classifyStatus(status, error);
    counted.isPausing = status == STATUS_UP_PAUSING || status == STATUS_DOWN_PAUSING;
    counted.isOpenDownload =
        (!e.folder || rules.foldersCountForLimit) && pages::isOpenDownload(*e.record, e.isFolder());
    counted.place = Counted::placeOf(pages::rankOf(*e.record, e.isFolder()), error);
    counted.isListed = counted.part == Kind::Finished && (!e.folder || e.record->showInFinishList == 1);
    counted.isMadeFolder = e.folder && e.direction == Direction::Up && e.isMade && !isStopped;
    // Sizes and bytes are counted for files only. A folder's size is itself calculated from them
    // and would count twice.
    if (e.isFolder()) return counted;
    counted.isStray = error && counted.part == Kind::Waiting && e.direction == Direction::Up;
    counted.isLimited = pages::countsForUploadLimit(*e.record, false);
    // A stopped file that is left out still counts as a file, but with no size and no bytes.
    if (e.isLeftOut && isStopped) return counted;
    counted.size = qMax<qint64>(e.record->size, 0);
    counted.done = FolderStatsCounter::taskFinishedBytes(e.record);
    return counted;
}

// `sign` is 1 to add and -1 to subtract. `e.counted` must not change between the two, or the sums
// would drift.
void TaskBook::Core::sumUp(const Entry& e, int sign) {
    openDownloads += e.counted.isOpenDownload ? sign : 0;
    if (e.parent) {
        e.parent->places[size_t(e.counted.place)] += sign;
        e.stretch->places[size_t(e.counted.place)] += sign;
    }
    if (!e.root) return;
    e.root->tally.add(e.counted, e.isFolder(), sign);
    // An unfinished task that is added to a finished top folder sets that folder back to waiting.
    if (sign > 0 && rules.reopensFinishedFolders && e.root->folder && !e.isOver()) reopen(*e.root->folder);
    if (!e.counted.isListed) return;
    if (sign > 0)
        e.root->finished.insert(&e);
    else
        e.root->finished.erase(&e);
}

// The row needs no change: if it still says "finished" after a restart, load() opens the folder again.
void TaskBook::Core::reopen(Entry& root) {
    if (root.state() != task::State::Finished) return;
    root.record->status = task::status(task::State::Waiting, root.direction);
    count(root);
}

// Call this after a record's status, error or bytes have changed. The lists are updated in any
// case, because a standing can change while the counters stay equal; the return value speaks only
// of the counters.
bool TaskBook::Core::count(Entry& e) {
    list(e);
    const Counted now = measure(e);
    if (now == e.counted) return false;
    // Has to come before `e.counted` is replaced, because the speed is calculated from the
    // difference to the old bytes.
    if (now.done > e.counted.done) measureSpeed(e, now.done);
    sumUp(e, -1);
    e.counted = now;
    sumUp(e, 1);
    if (e.root) show(*e.root);
    return true;
}

// Adds to the speeds what has just been transferred of a file. Bytes that were there before don't count: the transfer may
// continue an earlier one, or the service may have the content already.
void TaskBook::Core::measureSpeed(const Entry& e, qint64 done) {
    const int stage = e.record->status2;
    if (stage != STAGE_DATA && stage != STAGE_PLACING) return;
    const auto* const file = dynamic_cast<const CloudFile*>(e.record.data());
    if (!file) return;
    // With 100 bytes counted before, a transfer that started at 300 and 500 done now, only 200 are
    // new.
    const qint64 transferred = done - std::max<qint64>(e.counted.done, file->transferStartSize);
    if (transferred <= 0) return;
    const qint64 now = steadyMs();
    if (e.root) e.root->speed.add(transferred, now);
    lists[e.record->accountId].speeds[int(e.direction)].add(transferred, now);
}

void TaskBook::Core::sumUpList(Entry& e, int sign) {
    const pages::Standing& standing = e.standing;
    if (!standing.isShown && !standing.isEnded) return;
    Lists& of = lists[standing.accountId];
    const auto put = [&](auto& set) { sign > 0 ? void(set.insert(&e)) : void(set.erase(&e)); };
    if (standing.isEnded) put(of.ended);
    if (!standing.isShown) return;
    put(of.shown[int(e.direction)]);
    if (standing.isBusy) put(of.running[int(e.direction)]);
    TopSums& sums = of.sums[int(e.direction)];
    sums.tasks += sign;
    sums.busy += standing.isBusy * sign;
    sums.pausing += standing.isPausing * sign;
    sums.startable += standing.canStart * sign;
    sums.pausable += standing.canPause * sign;
    sums.limited += standing.limited * sign;
    sums.total += standing.total * sign;
    sums.left += standing.left * sign;
}

bool TaskBook::Core::list(Entry& e) {
    if (!e.isAtTop && !rules.listsFiles) return false;
    pages::Standing now;
    // Where files are listed, a folder appears only if it has failed itself. Otherwise its
    // standing stays empty, which takes it out of the lists.
    if (!rules.listsFiles || !e.folder) {
        now = pages::standingOf(*e.record, e.folder, e.own && e.own->tally.pausing > 0);
        now.limited = e.own ? e.own->tally.limited : int(pages::countsForUploadLimit(*e.record, e.isFolder()));
    } else if (e.hasFailed()) {
        now = pages::standingOfFailed(*e.record);
    }
    if (rules.namesTasksByRowId && e.id == -1) now = {};  // the task has no row yet
    if (now.all() == e.standing.all()) return false;
    sumUpList(e, -1);
    e.standing = now;
    sumUpList(e, 1);
    return true;
}

void TaskBook::Core::show(const Family& root) {
    // The record is filled first, because list() derives the folder's standing from it.
    if (root.folder && root.isShown) showIn(*root.folder->folder, root);
    if (root.folder) list(*root.folder);
}

void TaskBook::Core::showIn(CloudFolder& folder, const Family& root) {
    const Tally& tally = root.tally;
    folder.totalChildCount = int(Tally::sum(tally.files));
    // Stopped files count as finished here: of 10 files with 6 finished and 1 stopped, 7 are
    // reported. Stopped folders are instead taken out of the total below.
    folder.finishedChildCount = tally.files[Kind::Finished] + tally.files[Counted::Stopped];
    folder.errorChildCount = tally.files[Kind::Failed];
    folder.pausedChildCount = tally.files[Kind::Paused];
    folder.downloadingChildCount = tally.files[Kind::Downloading];
    folder.uploadingChildCount = tally.files[Kind::Uploading];
    if (root.folder->direction == Direction::Up) {
        folder.dirCreateTotal = int(Tally::sum(tally.folders)) - tally.folders[Counted::Stopped];
        folder.dirCreateDone = tally.madeFolders;
    }
    if (root.folder->state() == task::State::Stopped) return;  // a stopped folder keeps its sizes
    // A total that was fixed beforehand isn't replaced by the sum of the files known so far.
    if (folder.fixedTotalSize <= 0) folder.size = Tally::sum(tally.sizes);
    folder.currentSize = Tally::sum(tally.bytes);
}

// ---- the folders above and below ----

QVector<const TaskBook::Family*> TaskBook::Core::familiesFrom(const Entry& folder) {
    // The list grows while the loop reads it, level by level, hence the index: append() may move
    // the elements, which would invalidate an iterator.
    QVector<const Family*> found;
    if (folder.own) found.append(folder.own);
    for (int i = 0; i < found.size(); i++)
        for (const Family* below = found[i]->firstFolder; below; below = below->nextFolder) found.append(below);
    return found;
}

QVector<TaskBook::Entry*> TaskBook::Core::below(const Entry& folder) {
    QVector<Entry*> found;
    for (const Family* family : familiesFrom(folder))
        for (Entry* e = family->first; e; e = e->next) found.append(e);
    return found;
}

// Checks the given folder itself and all folders above it. Null, for a task without a parent,
// gives false.
bool TaskBook::Core::isStopped(const Entry* folder) {
    while (folder && folder->state() != task::State::Stopped) folder = parentOf(*folder);
    return folder;
}

// Returns the nearest folder above that holds this task up: one that is paused as a whole, or an
// upload folder that failed before it was made at the service.
TaskBook::Entry* TaskBook::Core::blocker(const Entry& e) const {
    for (Entry* p = parentOf(e); p; p = parentOf(*p))
        if (isPausedWhole(*p) || (p->direction == Direction::Up && !p->isMade && p->hasFailed())) return p;
    return nullptr;
}

bool TaskBook::Core::beginsPaused(const Entry& e) const {
    const Entry* parent = parentOf(e);
    return !rules.pausesFolders && parent && parent->isPausedFolder;
}

// A task without a top folder gives false, as does one whose top folder is over or that has a
// stopped folder above it.
bool TaskBook::Core::isNeeded(const Entry& e) {
    const Entry* top = rootOf(e);
    return top && !top->isOver() && !isStopped(parentOf(e));
}
