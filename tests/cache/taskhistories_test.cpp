// Plays random clicks, runs, scans, failures and restarts on the task book of each kind of drive. In the end everything
// is started: then no task may stay unfinished.
#include <random>

#include "cache/clouddiskcache.h"
#include "cache/taskqueues.h"
#include "tests/cache/booktasks.h"
#include "tests/cache/flatstore.h"
#include "tests/db/diskdbtest.h"

namespace {

// While it lives, this is the current TaskQueues, so what the book hands out lands in these lists
// and waits until work() draws it. Uploads, downloads, files and folders share one list of keys,
// since take() treats them alike.
struct Queue : TaskQueues {
    Queue() { TaskQueues::setCurrent(this); }
    ~Queue() override { TaskQueues::setCurrent(nullptr); }
    void queue(const Ready& ready) override {
        scans += ready.scans;
        keys += ready.uploads + ready.downloads + ready.uploadFolders + ready.downloadFolders;
    }
    QStringList scans, keys;
};

class History {
public:
    History(unsigned seed, TaskStore& tasks)
        : m_chance(seed), m_store(tasks), m_flat(dynamic_cast<FlatStore*>(&tasks)) {}

    // Takes 20 to 99 steps. About three in four are work and the rest are clicks, so clicks mostly
    // meet runs and scans that are under way.
    void play() {
        for (int i = 20 + dice(80); i > 0; i--) {
            if (dice(4))
                work();
            else
                click();
            check();
        }
    }
    // play() may leave these gates shut. Gate::Loading isn't among them because reload() opens it
    // again itself.
    void openGates() {
        for (const Gate gate : {Gate::StopUploads, Gate::StopDownloads, Gate::PauseUploads}) book().open(gate);
    }
    // Scans go on after the pause and still add tasks below the paused roots. If one of those
    // files weren't held, rest() would finish it and the count would rise.
    void pauseEverything() {
        book().pause(allRoots(book()));
        const int before = arrived();
        rest();
        EXPECT_EQ(arrived(), before) << "of what a scan has still found, something isn't held";
    }
    // Files that are held without an error must still be held after a reload. Those with an error
    // are left out of the comparison. A held file must also survive the reload, as its task is
    // looked up again by key.
    void logInAgain() {
        TaskBook::Keys held;
        for (const auto& task : book().all())
            if (task->nodeType == NodeFile && task::state(task->status) == task::State::Held && !task->error)
                held.append(task->getlsid());
        reload();
        rest();
        for (const QString& key : held)
            EXPECT_EQ(task::state(book().at(key)->status), task::State::Held) << key.toStdString() << " has gone on";
    }
    // Needs several rounds even without faults: goOn() can still end a revoked run with 506,
    // whatever m_faults says. The faults stay off from here on.
    void startEverything() {
        m_faults = false;
        for (int i = 0; i < 3; i++) {  // the next round starts what has failed in this one
            book().start(allRoots(book()));
            rest();
        }
    }
    // The limit counts draws, not finished tasks: work() does nothing when it draws an empty list.
    // The assertion leaves only this method, so the caller goes on after a failure.
    void rest() {
        for (int i = 0; hasWork(); i++) {
            ASSERT_LT(i, 100000) << "never comes to rest";
            work();
            check();
        }
    }
    // More than a query: when the lists are empty it repairs parked uploads, which can fill the
    // queue again. That is why the lists are looked at a second time. Tasks that stay parked don't
    // count as work.
    bool hasWork() {
        const auto areEmpty = [this] {
            return m_queue.keys.isEmpty() && m_queue.scans.isEmpty() && m_runs.empty() && m_scans.empty();
        };
        if (!areEmpty()) return true;
        // Gives a folder's id to parked uploads whose folder task was deleted or is over, so that they can go on.
        for (const TaskBook::Keys& orphans : book().lookAfterParked()) {
            for (const QString& key : orphans) book().at(key)->setpsid("repaired");
            // One call serves the whole group, with the parent of its first key, so the keys of a
            // group must share their parent.
            book().queueParked(book().at(orphans.first())->getplsid());
        }
        return !areEmpty();
    }
    // Climbs from parent to parent. If file F lies in folder B, B in folder A, and A is paused,
    // then F and B are both parked: F asks about B, B asks about A, and A is held, so the answer
    // is true. A parent that already has an id ends the climb with false, as does a missing one.
    bool isHeldUp(const CloudFileBase& task) {  // True: the task is parked below a folder that is paused or has failed.
        const auto above = book().at(task.getplsid());
        return book().isParked(task.getlsid()) && above && above->getsid().isEmpty() &&
               (task::state(above->status) == task::State::Held || isHeldUp(*above));
    }
    TaskBook& book() { return m_store.book(); }

private:
    struct Scan {
        TaskScanPtr scan;
        // The scanned folder comes first, then the folders this scan has added. New tasks get
        // their parent from this list.
        QStringList folders;
        // Tasks still to be added before the scan ends with success: 0 ends it on its next turn, 4
        // lets it add four first.
        int left;
    };
    // Counts finished files only. Folders are left out, so a folder that finishes during a pause
    // doesn't disturb the comparison.
    int arrived() {
        const auto all = book().all();
        return int(std::count_if(all.begin(), all.end(), [](const auto& task) {
            return task->nodeType == NodeFile && task::state(task->status) == task::State::Finished;
        }));
    }
    // Gives 0 to sides - 1, and sides must be above 0. Each random choice of a history draws from
    // this one generator, so an added or removed call changes all that follows for the same seed.
    int dice(int sides) { return int(m_chance() % unsigned(sides)); }
    template <class List>
    auto takeAny(List& list) {
        const auto place = list.begin() + dice(int(list.size()));
        auto taken = *place;
        list.erase(place);
        return taken;
    }
    // Returns an empty key if the task wasn't added, which callers must expect. The number is used
    // up even then, so a key up to m_last may have no task in the book.
    QString add(bool isFolder, int operType, const QString& parent, const QString& root, Era era) {
        const CloudFileBasePtr task = newTask(QString::number(++m_last), isFolder, operType, parent, root);
        if (m_flat) return m_flat->add(task, era);
        return book().add(task, era) ? task->getlsid() : QString();
    }
    void check() { m_flat ? m_flat->check() : book().check(); }

    // Draws one of four kinds of work and does at most one step of it. Whatever is drawn leaves
    // its list first; a run or scan that isn't finished has to be put back.
    void work() {
        switch (dice(4)) {
            case 0:
                if (!m_queue.scans.isEmpty())
                    if (const TaskScanPtr scan = book().beginScan(takeAny(m_queue.scans)))
                        m_scans.push_back({scan, {scan->folder()->getlsid()}, dice(5)});
                break;
            case 1:
                if (!m_queue.keys.isEmpty()) take(takeAny(m_queue.keys));
                break;
            case 2:
                if (!m_runs.empty()) goOn(takeAny(m_runs));
                break;
            case 3:
                if (!m_scans.empty()) goOn(takeAny(m_scans));
                break;
        }
    }
    void take(const QString& key) {
        if (book().hasRun(key)) return;  // on the thread that has the run, take() would return it again
        if (const TaskRunPtr run = TaskRun::take(m_store, key)) m_runs.push_back(run);
    }
    // The run has already left m_runs, so each path must hand it on by parking, ending or giving
    // it back.
    void goOn(const TaskRunPtr& run) {
        const CloudFileBasePtr task = run->task();
        qint64 code = 0;
        // Only an upload with a parent depends on its folder, so other tasks skip the question and
        // count as open. This comes before begin(), so that a run that has to wait is parked
        // without having begun.
        const bool isBelow = task->operType == OperUpload && !task->getplsid().isEmpty();
        const auto way = isBelow ? book().wayOf(task->getlsid(), code) : TaskBook::Way::Open;
        if (way == TaskBook::Way::Waits) return run->park();
        // wayOf() has put the reason into code, and the run ends with it.
        if (way == TaskBook::Way::Closed) return void(run->end(code));
        // A revoked run never reaches begin(). Ending with 506 and giving back are equally likely,
        // so the book has to cope with both.
        if (run->isRevoked() || !run->begin()) {
            dice(2) ? void(run->end(506)) : run->giveBack();
        } else if (m_faults && !dice(6)) {
            run->end(7001);
        } else {
            // The folder's id is reported before its run ends: the task with key 12 gets "s12".
            if (task->nodeType == NodeFolder) book().folderExists(task->getlsid(), "s" + task->getlsid());
            // A download can't finish while this flag is set. A real one clears it, and then looks for changes.
            if (const auto file = task.dynamicCast<CloudFile>()) file->isAskedAgain = 0;
            run->end(0);
        }
    }
    // The scan is held by value and is in no list meanwhile. Each early return ends it, and only
    // the last line puts it back for another turn.
    void goOn(Scan scan) {
        const CloudFileBasePtr root = scan.scan->folder();
        if (scan.scan->isRevoked()) return book().endScan(scan.scan, 8);
        if (m_faults && !dice(15)) return book().endScan(scan.scan, 7007);
        if (!scan.left--) return book().endScan(scan.scan, 0);
        // Index 0 is the scanned folder and is spared. With three folders the index is 1 or 2; the
        // size check keeps dice() from getting 0.
        if (m_faults && scan.folders.size() > 1 && !dice(8))
            book().failListing(scan.folders[1 + dice(scan.folders.size() - 1)], 7007);
        const bool isFolder = !dice(3);
        // Passes the era in which the scan began, not the present one: stopEverything() may have
        // closed it since, and the book has to judge such a late find.
        const QString made =
            add(isFolder, root->operType, scan.folders[dice(scan.folders.size())], root->getlsid(), scan.scan->era());
        if (isFolder && !made.isEmpty()) scan.folders << made;
        // An upload found in the tree isn't queued from here. The key may be empty if the task
        // wasn't added.
        if (m_flat || root->operType == OperDownload) book().queueWhenReady({made});
        m_scans.push_back(scan);
    }
    // Pausing and starting get two of the thirteen sides each, as does adding a task. Reloading
    // and stopping everything are thinned out by a second roll, since they interrupt so much at
    // once.
    void click() {
        const auto all = book().all();
        // Holds one random key, or none if the book is empty. The cases that look up some[0] must
        // therefore check for that first.
        const TaskBook::Keys some = all.isEmpty() ? TaskBook::Keys{} : TaskBook::Keys{all[dice(all.size())]->getlsid()};
        const Gate gate = std::array{Gate::StopUploads, Gate::StopDownloads, Gate::PauseUploads}[size_t(dice(3))];
        if (m_flat && m_flat->hasFolders && !dice(5)) return ofFiles();
        switch (dice(13)) {
            case 12:
                if (!some.isEmpty() && book().at(some[0])->getplsid().isEmpty()) askAgain(some[0]);
                return;
            case 10:
                if (!dice(4)) stopEverything(dice(2) ? Direction::Up : Direction::Down);
                return;
            case 11:
                if (!some.isEmpty() && task::isOver(book().at(some[0])->status)) clear(some[0]);
                return;
            case 0:
            case 1: return book().pause(some);
            case 2:
            case 3: return book().start(some);
            case 4: return book().stop(some);
            case 5: return book().shut(gate);
            case 6: return book().open(gate);
            case 7:
                if (!dice(4)) reload();
                return;
            default: {
                // In the tree this stays empty, so clicks there add only roots. Without the check
                // of m_last, the first click would roll dice(0).
                const QString any = m_flat && m_last ? QString::number(1 + dice(m_last)) : QString();
                // With Shape::Flat, the book must ignore that a task names a parent folder.
                const CloudFileBasePtr above = book().at(any);
                const bool isFolder = above && above->nodeType == NodeFolder && above->operType == OperUpload;
                const QString parent = isFolder ? any : QString();
                const bool isBelow = isFolder && m_flat->hasFolders;
                // The condition reads as (dice(2) || isBelow), so a task below an upload folder is
                // itself an upload. In a flat book without folders the direction stays random even
                // though a parent is named.
                const QString made = add(dice(2), dice(2) || isBelow ? OperUpload : OperDownload, parent, parent, {});
                book().queueWhenReady({made});
            }
        }
    }
    // Clicks for the mounted drive, whose book has Shape::Files.
    void ofFiles() {
        const Direction direction = dice(2) ? Direction::Up : Direction::Down;
        switch (dice(3)) {
            case 0: return request(direction);
            case 1: return clickAll(direction, dice(2));
            default: {  // the user clears a file from the list, but its folder still needs the task
                const auto all = book().all();
                const CloudFileBasePtr some = all.isEmpty() ? nullptr : all[dice(all.size())];
                if (some && some->nodeType == NodeFile && task::isOver(some->status) &&
                    book().isNeeded(some->getlsid()))
                    book().setStatus({some->getlsid()}, task::status(task::State::Stopped, directionOf(*some)));
            }
        }
    }
    // Requests a file or folder as on the mounted drive, where the same thread then scans the folder.
    void request(Direction direction) {
        const Era era = book().era(direction);
        if (!dice(3)) click();  // as if another page clicked in between
        const QString made = add(dice(3), direction == Direction::Up ? OperUpload : OperDownload, {}, {}, era);
        if (made.isEmpty()) return;
        const bool isFolder = book().at(made)->nodeType == NodeFolder;
        // If the book doesn't let the scan begin at once, the folder is asked for with askScan()
        // instead. A scan that did begin joins m_scans, where work() carries it on.
        const TaskScanPtr scan = isFolder ? book().beginScan(made, true) : nullptr;
        if (isFolder && !scan) book().askScan(made);
        book().queueWhenReady({made});
        if (scan) m_scans.push_back({scan, {made}, dice(5)});
    }
    void clickAll(Direction direction, bool isPause) {
        book().clickAll(direction, isPause);
        TaskBook::Keys keys;
        for (const auto& task : book().tops(direction)) keys.append(task->getlsid());
        isPause ? book().pause(keys) : book().start(keys);
    }
    // The keys are collected before the click and used after it, so by then their tasks may have
    // been started, changed or removed. The book has to bear such outdated keys.
    void askAgain(const QString& folder) {
        TaskBook::Keys ended;
        for (const auto& task : book().below(folder, true))
            if (task::isOver(task->status)) ended.append(task->getlsid());
        click();  // as if another page clicked in between
        book().transferAgain(ended);
        book().askScan(folder);
    }
    // Scans that are under way keep their old era, so what they find later reaches add() with an
    // era that is closed.
    void stopEverything(Direction direction) {
        TaskBook::Keys keys;
        for (const auto& task : book().closeEra(direction)) keys.append(task->getlsid());
        book().stop(keys);
    }
    // The keys below must be collected before remove(), which takes the tasks out of the book. The
    // rows are then deleted by number, which relies on a flat store's key being its row id in
    // decimal.
    void clear(const QString& lsid) {
        TaskBook::Keys keys{lsid};
        for (const auto& task : book().below(lsid, true)) keys.append(task->getlsid());
        book().remove(keys);
        if (!m_flat) return;
        EXPECT_TRUE(keys.size() == 1 || m_flat->hasFolders) << "something lies below a task of a flat book";
        for (const QString& key : keys) m_store.rows().removeNow({key.toInt()});
    }
    // Loads the tasks from their rows, as after a restart, and starts what waits.
    void reload() {
        const auto tasks = book().all();
        QVector<int> rows;
        // Read before letGo(), while the book still has the tasks. Ending the runs may change a
        // status, but the values noted here are what gets loaded.
        for (const auto& task : tasks) rows.append(book().rowStatus(*task));
        m_queue.keys.clear();
        m_queue.scans.clear();
        // Stays shut until the waiting tasks have been started again, so the book is emptied and
        // filled behind a closed gate.
        book().shut(Gate::Loading);
        if (dice(2)) letGo();  // else the runs and scans outlast the reload
        book().clear();
        for (int i = 0; i < tasks.size(); i++) tasks[i]->status = rows[i];
        book().load(tasks);
        if (m_flat && m_flat->hasFolders) forgetSpent();
        // Asks the book afresh instead of using tasks, because forgetSpent() may have removed some
        // of them.
        for (const auto& task : book().all()) {
            if (task::state(task->status) != task::State::Waiting) continue;
            if (m_flat && m_flat->hasFolders)
                book().goOn({task->getlsid()});  // unlike start(), leaves paused files in a folder paused
            else if (m_flat || task->getplsid().isEmpty())
                book().start({task->getlsid()});
        }
        book().open(Gate::Loading);
    }
    // Whatever the book offers for deletion must be over, or a restart would lose unfinished work.
    // Book and rows are cleared together.
    void forgetSpent() {
        for (const auto& task : book().deletableTasks()) {
            EXPECT_TRUE(task::isOver(task->status)) << task->getlsid().toStdString() << " isn't over";
            book().remove({task->getlsid()});
            m_store.rows().removeNow({task->id});
        }
    }
    // Uses the codes with which goOn() ends revoked runs and scans. std::exchange() empties the
    // members first, so the loops run over lists that nothing else can change.
    void letGo() {
        for (const TaskRunPtr& run : std::exchange(m_runs, {})) run->end(506);
        for (const Scan& scan : std::exchange(m_scans, {})) book().endScan(scan.scan, 8);
    }

    std::mt19937 m_chance;
    TaskStore& m_store;
    FlatStore* const m_flat;  // m_store as a FlatStore, or null if it is the disk's
    bool m_faults = true;
    int m_last = 0;
    // Declared before the runs and scans and so destroyed after them: it is still the current
    // queue while those that are left go away.
    Queue m_queue;
    std::vector<TaskRunPtr> m_runs;
    std::vector<Scan> m_scans;
};

}  // namespace

static void play(unsigned seed, TaskStore& store) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    History history(seed, store);
    // At rest means over, held, or parked below something held. A task that merely waits fails the
    // check.
    const auto expectRest = [&](const char* when) {
        for (const auto& task : store.book().all())
            EXPECT_TRUE(task::isOver(task->status) || task::state(task->status) == task::State::Held ||
                        history.isHeldUp(*task))
                << task->getlsid().toStdString() << " is under way " << when << ": " << task->status;
    };
    history.play();
    history.openGates();
    // Even seeds skip this, so their pause strikes while runs and scans are still under way.
    if (seed % 2) {  // after rest(), all queues are empty: a task that still waits was forgotten
        history.rest();
        expectRest("for ever");
    }
    history.pauseEverything();
    expectRest("after a pause");
    history.logInAgain();
    history.startEverything();
    // Stricter than expectRest(): after the last start, being held is no excuse either.
    for (const auto& task : store.book().all())
        EXPECT_TRUE(task::isOver(task->status))
            << task->getlsid().toStdString() << " is left behind: " << task->status << " " << task->error;
}

using TaskHistories = DiskDbTest;

TEST_F(TaskHistories, LeaveNothingBehindInATree) {
    CloudDiskCache& store = *CloudDiskCache::instance();
    // Stops at the first seed that fails, whose number is in the trace. The store is shared by all
    // seeds, so its book must be emptied after each one.
    for (unsigned seed = 1; seed <= 2000 && !HasFailure(); seed++) {
        play(seed, store);
        store.book().clear();
    }
}

TEST_F(TaskHistories, LeaveNothingBehindInAList) {
    for (const TaskBook::Shape shape : {TaskBook::Shape::Flat, TaskBook::Shape::Files})
        for (unsigned seed = 1; seed <= 2000 && !HasFailure(); seed++) {
            SCOPED_TRACE(int(shape));
            // Each seed gets a new store, declared outside play() so that it outlives the history
            // that refers to it.
            FlatStore store(shape);
            play(seed, store);
        }
}
