// Many threads use the task book at once: workers, scans, clicks, pages, and a host that writes into records. After a
// pause of everything nothing may move, and after a start of everything no task may stay unfinished.
#include <condition_variable>
#include <random>
#include <thread>

#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskqueues.h"
#include "tests/cache/booktasks.h"
#include "tests/db/diskdbtest.h"

namespace {

using namespace std::chrono_literals;

CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
TaskBook& book() { return cache().book(); }

// Describes a task for a failure message, followed by its root if the book finds one under the
// source id.
std::string tell(const CloudFileBasePtr& task) {
    const CloudFileBasePtr root = book().at(task->getsourceLsid());
    const auto line = [](const CloudFileBase& t) {
        // The last two strings go into one arg() call, so a "%7" inside the sid would not be taken
        // for the marker of the parent.
        return QString("%1 type %2 status %3 error %4 scan %5 sid %6 parent %7; ")
            .arg(t.getlsid())
            .arg(t.nodeType)
            .arg(t.status)
            .arg(t.error)
            .arg(t.scanFinished)
            .arg(t.getsid(), t.getplsid());
    };
    return (line(*task) + (root ? line(*root) : QString())).toStdString();
}

// The queue of the workers, who wait here for keys.
class Work : public TaskQueues {
public:
    // One piece of work: a folder to scan, a file or folder to transfer, or a sent upload whose
    // run still has to be ended.
    struct Item {
        QString key;
        bool isScan = false;
        TaskRunPtr sent;  // set if the file is sent: then its run is passed on, and the next worker ends it
    };

    // Becomes the current TaskQueues for as long as it lives, so the book's ready keys arrive in
    // queue().
    Work() { TaskQueues::setCurrent(this); }
    ~Work() override { TaskQueues::setCurrent(nullptr); }

    // Locks once per key, not once per batch, so a worker may already take the first key while the
    // rest are still being added.
    void queue(const Ready& ready) override {
        for (const QString& key : ready.scans) put({key, true, nullptr});
        for (const QStringList& keys : {ready.uploads, ready.downloads, ready.uploadFolders, ready.downloadFolders})
            for (const QString& key : keys) put({key, false, nullptr});
    }
    // Workers and awaitRest() wait on the same condition variable. With notify_one() the signal
    // could go to the wrong one of them and be lost, so all are woken.
    void put(const Item& item) {
        std::lock_guard lock(m_mutex);
        m_items.push_back(item);
        m_changed.notify_all();
    }
    // Hands out a random item, so that tasks run in an order the book did not choose. The item
    // counts as in hand before the lock is released; otherwise awaitRest() could see an empty
    // queue while work is on its way to a worker. Each true must be followed by one done().
    bool take(std::mt19937& chance, Item& item) {  // false: the queue is closed and empty
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_isClosed || !m_items.empty(); });
        if (m_items.empty()) return false;
        // Moves the chosen item to the end, where removal is cheap: with A, B, C and a draw of 4,
        // 4 % 3 = 1 picks B, and A, C remain.
        std::swap(m_items[chance() % m_items.size()], m_items.back());
        item = m_items.back();
        m_items.pop_back();
        m_inHand++;
        return true;
    }
    // Call this after the item's work has put its follow-up items into the queue, or awaitRest()
    // could report rest too early.
    void done() {
        std::lock_guard lock(m_mutex);
        m_inHand--;
        m_changed.notify_all();
    }
    // An empty queue alone is no rest, since an item in hand may still queue more. Gives false if
    // rest does not come within 60 seconds.
    bool awaitRest() {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, 60s, [this] { return m_items.empty() && !m_inHand; });
    }
    // Items that are still queued are handed out first; after that take() gives false and the
    // workers leave.
    void close() {
        std::lock_guard lock(m_mutex);
        m_isClosed = true;
        m_changed.notify_all();
    }

private:
    // Guards the items, the count in hand and the closed flag.
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<Item> m_items;
    int m_inHand = 0;
    bool m_isClosed = false;
};

// Four workers that live as long as the object, and, during play(), two clicking people and one
// reader. All of them work on the one shared book. The seed fixes the random numbers of each
// thread, but not how the threads interleave.
class Crowd {
public:
    explicit Crowd(unsigned seed) : m_seed(seed) {
        for (unsigned i = 0; i < 4; i++) m_workers.emplace_back([this, i] { work(i); });
    }
    // The queue must be closed before the joins, because a worker with nothing to do would
    // otherwise wait in take() for ever.
    ~Crowd() {
        m_work.close();
        for (std::thread& worker : m_workers) worker.join();
    }

    // Returns when both people have finished clicking; the workers may still be busy then. The
    // reader runs until after the last click, and is joined here because it refers to the local
    // isOver.
    void play() {
        std::atomic<bool> isOver{false};
        std::thread reader([&] {
            for (unsigned i = 0; !isOver; i++) look(i);
        });
        std::vector<std::thread> people;
        for (unsigned i = 0; i < 2; i++) people.emplace_back([this, i] { click(std::mt19937(m_seed * 10 + i)); });
        for (std::thread& person : people) person.join();
        isOver = true;
        reader.join();
    }
    // The clicks may leave any gate shut, and tasks behind a shut gate could not be expected to
    // finish.
    static void openGates() {
        for (const Gate gate : {Gate::StopUploads, Gate::StopDownloads, Gate::PauseUploads}) book().open(gate);
    }
    bool awaitRest() { return m_work.awaitRest(); }
    // Pausing revokes runs that workers still hold, so the wait lets them notice it and give their
    // runs up.
    bool pauseEverything() {
        book().pause(allRoots());
        return m_work.awaitRest();
    }
    // Faults are switched off first, so that from here on transfers and scans draw no errors and
    // every task has a chance to finish.
    bool startEverything() {
        m_hasFaults = false;
        for (int i = 0; i < 3; i++) {  // the next round starts what has failed in this one
            book().start(allRoots());
            if (!m_work.awaitRest()) return false;
        }
        return true;
    }

private:
    // The atomic counter gives each task its own number as key, whichever thread adds it. click()
    // relies on this to hit tasks by drawing a number.
    QString add(bool isFolder, int operType, const QString& parent, const QString& root, Era era) {
        return addTask(QString::number(++m_last), isFolder, operType, parent, root, era);
    }

    // done() stands in the loop's step, so it follows each item whichever branch was taken, also
    // when TaskRun::take() gives no run because the key is out of date.
    void work(unsigned number) {
        std::mt19937 chance(m_seed * 100 + number);
        for (Work::Item item; m_work.take(chance, item); m_work.done()) {
            if (item.isScan)
                scan(item.key, chance);
            else if (item.sent)
                report(*item.sent, chance);
            else if (const TaskRunPtr run = TaskRun::take(item.key))
                transfer(run, chance);
            item = {};  // releases the run before done() is called
        }
    }
    // Plays one transfer: begin, report progress, then fail, finish or pass the run on. Each path
    // must end the run, give it back or hand it over exactly once.
    void transfer(const TaskRunPtr& run, std::mt19937& chance) {
        const CloudFileBasePtr task = run->task();
        // A run that was revoked early or can't begin is ended or given back at random, so both
        // ways out get used.
        if (run->isRevoked() || !run->begin()) return chance() % 2 ? void(run->end(506)) : run->giveBack();
        // Reports the sizes 1, 4 and 7, and looks for a revocation before each of them.
        for (int done = 1; done < 10 && !run->isRevoked(); done += 3) book().setCurrentSize(task->getlsid(), done);
        if (run->isRevoked()) return void(run->end(506));
        if (m_hasFaults && chance() % 8 == 0) return void(run->end(7001));
        if (task->nodeType == NodeFolder) {
            book().folderExists(task->getlsid(), "s" + task->getlsid());
        } else if (task->operType == OperUpload && chance() % 2 && run->sent()) {
            // The handover comes before put(), since another worker can take the item and adopt
            // the run at once. This worker must not touch the run afterwards.
            run->handOver();
            return m_work.put({task->getlsid(), false, run});
        }
        run->end(0);
    }
    // The second half of a sent upload, usually on another thread: adopt() answers the handOver()
    // in transfer(), and then the run is ended here.
    void report(TaskRun& run, std::mt19937& chance) {
        run.adopt();
        run.end(m_hasFaults && chance() % 8 == 0 ? 7002 : 0);
    }
    // Invents up to 19 entries below the folder and stops early if the scan is revoked. A scan
    // that has begun is always closed by endScan(), also after a revocation.
    void scan(const QString& key, std::mt19937& chance) {
        const TaskScanPtr scan = book().beginScan(key);
        if (!scan) return;
        QStringList folders{key};
        for (unsigned left = chance() % 20; left > 0 && !scan->isRevoked(); left--) {
            const bool isFolder = chance() % 4 == 0;
            // The parent is drawn from the scanned folder and the folders made so far, so the tree
            // can grow several levels deep.
            const QString made = add(isFolder, scan->folder()->operType,
                                     folders[int(chance() % unsigned(folders.size()))], key, scan->era());
            // An empty key means that nothing was added, so it must not become a parent.
            if (isFolder && !made.isEmpty()) folders << made;
            // Entries of a download are offered while the scan is still running, so transfers
            // overlap with the scan of their own root.
            if (scan->folder()->operType == OperDownload) book().queueWhenReady({made});
        }
        book().endScan(scan, scan->isRevoked() ? 8 : m_hasFaults && chance() % 15 == 0 ? 7007 : 0);
    }

    void click(std::mt19937 chance) {
        for (int i = 0; i < 60; i++) {
            // Draws from 1 to m_last + 1. With 9 tasks that is 1 to 10, so a click can also name a
            // task that does not exist yet; the + 1 also avoids a division by zero before the
            // first task.
            const QString some = QString::number(1 + chance() % unsigned(m_last + 1));
            const Gate gate = std::array{Gate::StopUploads, Gate::StopDownloads, Gate::PauseUploads}[chance() % 3];
            switch (chance() % 10) {
                case 0:
                case 1: book().pause({some}); break;
                case 2:
                case 3: book().start({some}); break;
                case 4: book().stop({some}); break;
                case 5: book().shut(gate); break;
                case 6: book().open(gate); break;
                // Three clicks in ten add a new root task, of which about three in four are
                // folders and two in three are uploads.
                default:
                    book().queueWhenReady({add(chance() % 4, chance() % 3 ? OperUpload : OperDownload, {}, {}, {})});
            }
            if (chance() % 4 == 0) std::this_thread::yield();
        }
    }
    // Asks for what a page shows, and writes into records as a host may do.
    static void look(unsigned i) {
        const auto folders = cache().statsRootFolders();
        if (folders.isEmpty()) return;
        const auto folder = folders[int(i % unsigned(folders.size()))];
        const QString lsid = folder->getlsid();
        int total = 0;
        cache().uploadListPageNew(1, lsid, 1, 5, total);
        cache().downloadListPageNew(1, lsid, 3, 5, total);
        cache().finishListNew(1, lsid);
        cache().activeUploadFileCountForLimit(1);
        // Writes straight into the shared records, past the book, while workers use the same ones.
        for (const auto& file : book().children(lsid)) file->speed = i;
        cache().updateUploadStatus(folder);
    }

    const unsigned m_seed;
    std::atomic<int> m_last{0};
    // Stays true through play() and the pause, until startEverything() clears it.
    std::atomic<bool> m_hasFaults{true};
    Work m_work;
    std::vector<std::thread> m_workers;
};

}  // namespace

using TaskThreads = DiskDbTest;

// Each seed gets a new crowd and an emptied book, and the loop stops at the first seed that fails.
TEST_F(TaskThreads, LeaveNothingBehind) {
    // Hides the warnings that come when look() asks for the list of an empty folder.
    SpdlogBridge::getInstance().logToConsole(level::off);
    for (unsigned seed = 1; seed <= 40 && !HasFailure(); seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        {
            // Checks the book's own consistency first, then that each task is either over or held.
            const auto expectRest = [](const char* when) {
                book().check();
                for (const auto& task : book().all())
                    EXPECT_TRUE(task::isOver(task->status) || task::state(task->status) == task::State::Held)
                        << "is under way " << when << ": " << tell(task);
            };
            Crowd crowd(seed);
            crowd.play();
            crowd.openGates();
            // Just the odd seeds come to rest first. For the even ones the pause hits workers that
            // may be in the middle of their runs.
            if (seed % 2) {  // after awaitRest(), the queue is empty: a task that still waits was forgotten
                ASSERT_TRUE(crowd.awaitRest()) << "never comes to rest";
                expectRest("for ever");
            }
            ASSERT_TRUE(crowd.pauseEverything()) << "never comes to rest";
            expectRest("after a pause");
            ASSERT_TRUE(crowd.startEverything()) << "never comes to rest";
            book().check();
            for (const auto& task : book().all())
                EXPECT_TRUE(task::isOver(task->status)) << "is left behind: " << tell(task);
        }
        // The block above has ended, so the workers are joined and hold no runs when the book is
        // emptied.
        book().clear();
    }
    SpdlogBridge::getInstance().logToConsole(level::warning);
}
