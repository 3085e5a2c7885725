#pragma once
// What the task book is made of: entries, the tables to find them, and the step in which they change. Included by
// the sources of the book and of the runs only.
#include <QThread>
#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "cache/taskbook.h"
#include "cache/taskcodes.h"
#include "cache/taskqueues.h"
#include "cache/taskrows.h"

struct TaskBook::Entry {
    CloudFileBasePtr record;
    QString lsid, parent, root;  // the last two: lsids, empty for a task at the top
    int id = -1;
    Direction direction = Direction::Up;
    bool isFolder = false;
    bool isMade = false;  // a folder that is there: at the service, or on the disk
    bool isHeldByPerson = false;
    bool isCalled = false;  // somebody wants it: its key has been put on a queue

    bool isRoot() const { return isFolder && parent.isEmpty(); }
    task::State state() const { return task::state(record->status); }
    bool isOver() const { return task::isOver(state()); }
    bool hasFailed() const { return state() == task::State::Held && record->error != 0; }
    bool isScanned() const { return !isRoot() || record->scanFinished == 1; }
};

struct TaskBook::Core {
    struct Way {
        quint64 era = 1;
        bool isCleared = false;
    };
    Way& way(Direction direction) { return ways[int(direction)]; }

    std::mutex mutex;  // guards all of this, also what TaskRun keeps of a run
    std::condition_variable runEnded;
    std::map<QString, std::unique_ptr<Entry>> entries;
    QHash<int, QString> byId;
    QHash<QString, QVector<Entry*>> byParent;
    QHash<QString, Entry*> byPath;
    QHash<QString, TaskRun*> runs;  // they outlive the entries
    QHash<QString, TaskScanPtr> scans;
    QHash<QString, Qt::HANDLE> scanThreads;
    QSet<QString> askedScans;
    Way ways[2];
    bool uploadsArePaused = false;
    bool isLoading = false;

    Entry* find(const QString& lsid) const {
        const auto found = entries.find(lsid);
        return found == entries.end() ? nullptr : found->second.get();
    }
    Entry* parentOf(const Entry& e) const { return e.parent.isEmpty() ? nullptr : find(e.parent); }
    Entry* rootOf(const Entry& e) const { return e.root.isEmpty() ? nullptr : find(e.root); }
    static QString pathKey(int accountId, const QString& path, const QString& seqNo) {
        return QString::number(accountId) + ':' + path + ':' + seqNo;
    }
    static QString pathKey(const CloudFileBase& task) {
        return pathKey(task.accountId, task.getlocalPath(), task.getseqNo());
    }
    QVector<Entry*> below(const QString& folder) const {
        QVector<Entry*> found = byParent.value(folder);
        QSet<QString> seen{folder};
        for (int i = 0; i < found.size(); i++) {
            if (!found[i]->isFolder || seen.contains(found[i]->lsid)) continue;
            seen.insert(found[i]->lsid);
            found += byParent.value(found[i]->lsid);
        }
        return found;
    }
    // The folder above that a person holds, or that couldn't be made.
    Entry* blocker(const Entry& e) const {
        for (Entry* p = parentOf(e); p; p = parentOf(*p))
            if (p->isHeldByPerson || (p->direction == Direction::Up && !p->isMade && p->hasFailed())) return p;
        return nullptr;
    }
    bool isBusy(const QString& lsid) const { return runs.contains(lsid) || scans.contains(lsid); }
    bool isOpen(const Entry& e) { return !isLoading && !way(e.direction).isCleared; }

    // Is anything left to do for the task itself? A root's status is a summary of what lies below, so it isn't
    // asked.
    bool waits(const Entry& e) const {
        if (!e.isRoot()) return e.state() == task::State::Waiting;
        return e.isCalled && !e.isHeldByPerson && !e.isOver() && (!e.isMade || !e.isScanned());
    }
};

// One hold of the mutex, and what it has made due.
class TaskBook::Step {
public:
    explicit Step(TaskBook& book) : s(*book.m_core), m_lock(s.mutex) {}
    ~Step() {
        for (const QString& root : qAsConst(m_roots))
            if (Entry* e = s.find(root)) rollUp(*e);
        m_lock.unlock();
        deliver();
    }

    void due(const Entry& e, std::initializer_list<int> fields, bool atOnce) {
        (atOnce ? m_now : m_later).append({e.record, fields});
    }
    void changed(const Entry& e) {
        if (e.isRoot()) m_roots.insert(e.lsid);
        else if (!e.root.isEmpty()) m_roots.insert(e.root);
    }

    void set(Entry& e, task::State state, qint64 error = 0, int stage = TaskRun::StageUnchanged) {
        const int status = task::status(state, e.direction);
        if (e.record->status == status && e.record->error == error) return;
        e.record->status = status;
        e.record->error = error;
        if (stage != TaskRun::StageUnchanged) e.record->status2 = stage;
        changed(e);
        const bool atOnce = state == task::State::Finished || e.hasFailed();
        due(e, {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::showInFinishList},
            atOnce);
    }
    void setScan(Entry& e, int scan) {
        if (e.record->scanFinished == scan) return;
        e.record->scanFinished = scan;
        changed(e);
        due(e, {CloudDiskDb::scanFinished}, false);
    }
    void backToWaiting(Entry& e) {  // without anybody's wish
        const Entry* above = s.blocker(e);
        set(e, above && above->isHeldByPerson ? task::State::Held : task::State::Waiting);
    }

    // ---- calling: the keys of what is ready ----
    void call(Entry& e) {
        e.isCalled = true;
        if (!e.isScanned() && !e.isOver()) {
            s.askedScans.insert(e.lsid);
            setScan(e, 0);
        }
        const Entry* above = s.parentOf(e);
        if (e.direction == Direction::Down || !above || above->isMade) queue(e);  // else its folder will call it
    }
    void callBelow(const Entry& folder) {
        for (Entry* e : s.byParent.value(folder.lsid)) {
            if (s.waits(*e) && !s.runs.contains(e->lsid)) call(*e);
            if (e->isFolder && e->isMade) callBelow(*e);
        }
    }
    void callAgain(Direction direction) {
        for (const auto& [lsid, e] : s.entries)
            if (e->direction == direction && e->isCalled && s.waits(*e) && !s.isBusy(lsid)) call(*e);
    }

    // ---- ends ----
    void letGo(Entry& e) {  // its revoked run has ended: what the command or the gate wanted remains
        if (!e.isRoot()) {
            if (e.state() == task::State::Pausing) set(e, task::State::Held, e.record->error);
            if (e.state() == task::State::Running || e.state() == task::State::Sent) backToWaiting(e);
        }
        changed(e);
        if (s.waits(e)) call(e);
    }
    void fail(Entry& e, qint64 code, int stage) {
        set(e, task::State::Held, code == task::StopRequested ? 0 : code, stage);
        e.isCalled = false;
        if (!e.isFolder || e.direction != Direction::Up) return;
        for (Entry* child : s.below(e.lsid)) {
            if (child->isOver()) continue;
            revoke(child->lsid);
            set(*child, task::State::Held, code);
        }
    }
    void revoke(const QString& lsid) {
        if (TaskRun* run = s.runs.value(lsid)) run->m_revoked = 1;
        if (const TaskScanPtr scan = s.scans.value(lsid)) scan->m_revoked = 1;
    }
    void revokeAll(Direction direction) {
        for (TaskRun* run : qAsConst(s.runs))
            if ((run->task()->operType == OperDownload) == (direction == Direction::Down)) run->m_revoked = 1;
        for (const TaskScanPtr& scan : qAsConst(s.scans))
            if ((scan->folder()->operType == OperDownload) == (direction == Direction::Down)) scan->m_revoked = 1;
    }

    // ---- commands ----
    void hold(Entry& folder) {
        if (folder.isFolder) folder.isHeldByPerson = true;
        s.askedScans.remove(folder.lsid);
        QVector<Entry*> all = s.below(folder.lsid);
        all.append(&folder);
        for (Entry* e : all) {
            if (e->isOver() || e->state() == task::State::Held) continue;
            if (e->state() == task::State::Sent && e != &folder) continue;
            const bool busy = s.isBusy(e->lsid);
            revoke(e->lsid);
            set(*e, busy ? task::State::Pausing : task::State::Held, e->record->error);
        }
        revoke(folder.lsid);
        changed(folder);
    }
    void wake(Entry& e) {
        if (e.isOver()) return;
        if (e.state() == task::State::Held || e.state() == task::State::Pausing) set(e, task::State::Waiting);
        if (e.state() == task::State::Waiting || (e.isRoot() && (!e.isMade || !e.isScanned()))) call(e);
    }
    void wakeAll(Entry& e) {
        e.isHeldByPerson = false;
        wake(e);
        for (Entry* child : e.isFolder ? s.below(e.lsid) : QVector<Entry*>()) {
            child->isHeldByPerson = false;
            wake(*child);
        }
        for (Entry* above = s.parentOf(e); above; above = s.parentOf(*above)) {
            above->isHeldByPerson = false;
            above->isCalled = true;
            if (above->isRoot() && !above->isScanned() && e.direction == Direction::Up) return wakeAll(*above);
            const bool unfinished = above->isRoot() ? !above->isMade || !above->isScanned()
                                                    : !above->isMade && e.direction == Direction::Up;
            if (unfinished) wake(*above);
        }
        changed(e);
    }
    void cancel(Entry& folder) {
        QVector<Entry*> all = s.below(folder.lsid);
        all.append(&folder);
        for (Entry* e : all) {
            if (e->isOver()) continue;
            set(*e, task::State::Stopped);
            e->isHeldByPerson = false;
            s.askedScans.remove(e->lsid);
            revoke(e->lsid);
        }
        Entry* root = s.rootOf(folder);  // a root of which nothing remains is closed, too
        if (!root || root->isOver() || !root->isScanned()) return;
        for (const Entry* e : s.below(root->lsid))
            if (!e->isOver()) return;
        cancel(*root);
    }
    // Finished roots and files are left alone; below a finished folder there may be work.
    Entry* commandable(const QString& lsid) const {
        Entry* e = s.find(lsid);
        if (!e || (e->isOver() && (e->isRoot() || !e->isFolder))) return nullptr;
        const Entry* root = s.rootOf(*e);
        return root && root->isOver() ? nullptr : e;
    }

    void rollUp(Entry& root) {
        if (!root.isRoot() || root.isOver()) return;
        int files = 0, failed = 0, rest = 0, paused = 0, running = 0;
        qint64 code = 0;
        for (const Entry* e : s.below(root.lsid)) {
            if (!e->isFolder) files++, failed += e->hasFailed();
            if (e->hasFailed() && !code) code = e->record->error;
            if (e->isOver() || e->hasFailed()) continue;
            rest++;
            const task::State state = e->state();
            paused += state == task::State::Pausing || state == task::State::Held;
            running += state == task::State::Running || state == task::State::Sent;
        }
        const bool busy = s.isBusy(root.lsid);
        if (root.state() == task::State::Pausing && !busy && (rest == paused || !running))
            set(root, task::State::Held, root.record->error);
        if (s.askedScans.contains(root.lsid) || s.scans.contains(root.lsid)) return;
        const bool complete = root.isScanned();
        if (rest == 0 && complete && failed)
            set(root, task::State::Held, failed == files ? code : 0, failed == files ? STAGE_FAILED : STAGE_PARTLY);
        else if (rest == 0 && complete && root.isMade) {
            root.record->showInFinishList = 1;
            root.isHeldByPerson = false;
            set(root, task::State::Finished, 0, STAGE_DONE);
        } else if (rest == 0 && root.isHeldByPerson && !busy)
            set(root, task::State::Held, root.record->error);
        else if (rest && rest == paused)
            set(root, task::State::Held, root.record->error);
        else if (rest && !root.record->error)
            set(root, running ? task::State::Running : task::State::Waiting);
    }

    Core& s;

private:
    void queue(const Entry& e) {
        if (!e.isScanned()) m_ready.scans << e.lsid;
        if (!e.isScanned() && e.direction == Direction::Up) return;  // it is made when it has been scanned
        if (!e.isFolder) (e.direction == Direction::Up ? m_ready.uploads : m_ready.downloads) << e.lsid;
        else (e.direction == Direction::Up ? m_ready.uploadFolders : m_ready.downloadFolders) << e.lsid;
    }
    void deliver() {
        if (!m_now.isEmpty() || !m_later.isEmpty()) {
            TaskRows rows;
            rows.now(m_now);
            rows.later(m_later);
        }
        if (!m_ready.isEmpty()) TaskQueues::current().queue(m_ready);
    }

    std::unique_lock<std::mutex> m_lock;
    QVector<TaskRows::Due> m_now, m_later;
    TaskQueues::Ready m_ready;
    QSet<QString> m_roots;
};
