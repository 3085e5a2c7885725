#include "bookcore.h"

using Kind = FolderStatsCounter::Kind;

// ---- coming and going ----

TaskBook::Entry& TaskBook::Core::insert(const CloudFileBasePtr& task, Show show) {
    auto entry = std::make_unique<Entry>();
    Entry& e = *entry;
    e.record = task;
    e.folder = dynamic_cast<CloudFolder*>(task.data());
    e.lsid = task->getlsid();
    e.direction = task->operType == OperDownload ? Direction::Down : Direction::Up;
    e.isMade =
        e.folder && (e.direction == Direction::Up ? !task->getsid().isEmpty() : task->status2 == STAGE_DONE);
    byLsid[e.lsid] = &e;
    entries[e.lsid] = std::move(entry);
    setId(e, task->id);
    e.pathKey = pathKey(*task);
    byPath[e.pathKey] = &e;
    if (e.folder) {
        e.own = join(e.lsid);
        e.own->folder = &e;
        e.own->isShown = show == Show::Now;
    }
    link(e);
    return e;
}

void TaskBook::Core::erase(Entry& e) {
    unlink(e);
    if (e.own) {
        e.own->folder = nullptr;
        leave(e.own);
    }
    if (byPath.value(e.pathKey) == &e) byPath.remove(e.pathKey);
    if (byId.value(e.id) == &e) byId.remove(e.id);
    askedScans.remove(e.lsid);
    byLsid.remove(e.lsid);
    entries.erase(entries.find(e.lsid));
}

void TaskBook::Core::clear() {
    qDeleteAll(families);
    for (auto* table : {&byLsid, &byPath}) table->clear();
    families.clear();
    byId.clear();
    roots.clear();
    askedScans.clear();
    entries.clear();
}

void TaskBook::Core::setId(Entry& e, int id) {
    if (byId.value(e.id) == &e) byId.remove(e.id);
    e.id = id;
    if (id > 0) byId[id] = &e;
}

void TaskBook::Core::indexAgain(Entry& e) {
    if (const QString key = pathKey(*e.record); key != e.pathKey) {
        if (byPath.value(e.pathKey) == &e) byPath.remove(e.pathKey);
        e.pathKey = key;
        byPath[key] = &e;
    }
    const QString parent = e.record->getplsid(), root = e.record->getsourceLsid();
    if (parent == (e.parent ? e.parent->lsid : QString()) && root == (e.root ? e.root->lsid : QString())) return;
    unlink(e);
    link(e);
}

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

// A damaged row may name a folder from below it; walks would never end.
bool TaskBook::Core::isBelowItself(const Entry& folder, const Family& parent) const {
    for (const Family* above = &parent; above; above = above->folder ? above->folder->parent : nullptr)
        if (above == folder.own) return true;
    return false;
}

void TaskBook::Core::link(Entry& e) {
    const QString parent = e.record->getplsid(), root = e.record->getsourceLsid();
    e.isAtTop = parent.isEmpty();
    if (e.isRoot()) roots[e.lsid] = &e;
    if (!parent.isEmpty()) {
        e.parent = join(parent);
        if (e.own && isBelowItself(e, *e.parent)) leave(e.parent);
    }
    if (e.parent) {
        e.previous = e.parent->last;
        (e.previous ? e.previous->next : e.parent->first) = &e;
        e.parent->last = &e;
    }
    e.counted = measure(e);
    if (root.isEmpty() || root == e.lsid) return;
    e.root = join(root);
    e.root->tally.add(e.counted, e.isFolder(), 1);
    show(*e.root);
}

void TaskBook::Core::unlink(Entry& e) {
    if (e.isRoot()) roots.erase(e.lsid);
    if (e.root) {
        e.root->tally.add(e.counted, e.isFolder(), -1);
        show(*e.root);
        leave(e.root);
    }
    if (!e.parent) return;
    (e.previous ? e.previous->next : e.parent->first) = e.next;
    (e.next ? e.next->previous : e.parent->last) = e.previous;
    e.previous = e.next = nullptr;
    leave(e.parent);
}

// ---- counting ----

Counted TaskBook::Core::measure(const Entry& e) {
    Counted counted;
    const int status = e.record->status;
    const qint64 error = e.record->error;
    const bool isStopped = status == STATUS_UP_STOP || status == STATUS_DOWN_STOP;
    counted.part = isStopped ? Counted::Stopped : FolderStatsCounter::classifyStatus(status, error);
    if (e.isFolder()) return counted;
    counted.isStray = error && counted.part == Kind::Waiting && e.direction == Direction::Up;
    counted.size = qMax<qint64>(e.record->size, 0);
    counted.done = FolderStatsCounter::taskFinishedBytes(e.record);
    return counted;
}

bool TaskBook::Core::count(Entry& e) {
    const Counted now = measure(e);
    if (now == e.counted) return false;
    if (e.root) {
        e.root->tally.add(e.counted, e.isFolder(), -1);
        e.root->tally.add(now, e.isFolder(), 1);
        show(*e.root);
    }
    e.counted = now;
    return true;
}

void TaskBook::Core::show(const Family& root) {
    if (!root.folder || !root.isShown) return;
    CloudFolder& folder = *root.folder->folder;
    const Tally& tally = root.tally;
    folder.totalChildCount = int(Tally::sum(tally.files));
    folder.finishedChildCount = tally.files[Kind::Finished] + tally.files[Counted::Stopped];
    folder.errorChildCount = tally.files[Kind::Failed];
    folder.pausedChildCount = tally.files[Kind::Paused];
    folder.downloadingChildCount = tally.files[Kind::Downloading];
    folder.uploadingChildCount = tally.files[Kind::Uploading];
    if (folder.fixedTotalSize <= 0) folder.size = Tally::sum(tally.sizes);
    folder.currentSize = Tally::sum(tally.bytes);
}

// ---- walks ----

QVector<TaskBook::Entry*> TaskBook::Core::below(const Entry& folder) const {
    QVector<Entry*> found;
    if (!folder.own) return found;
    const auto take = [&found](const Family& family) {
        for (Entry* e = family.first; e; e = e->next) found.append(e);
    };
    take(*folder.own);
    for (int i = 0; i < found.size(); i++)
        if (found[i]->own) take(*found[i]->own);
    return found;
}

TaskBook::Entry* TaskBook::Core::blocker(const Entry& e) const {
    for (Entry* p = parentOf(e); p; p = parentOf(*p))
        if (p->isHeldByPerson || (p->direction == Direction::Up && !p->isMade && p->hasFailed())) return p;
    return nullptr;
}
