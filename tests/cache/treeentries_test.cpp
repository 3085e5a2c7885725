/*
 * Follows transfers of the classic tree from their listing to their end, through pauses, restarts,
 * failed writes and busy workers. upload() and download() list a node and offer its key to the
 * book, which puts ready ids into the queue of their direction. take() turns such an id into a
 * run, which is begun and then handed to entries().end(). Restarts are played by closing the tree
 * and calling load(), after which the lists must be as before. Many checks compare the record in
 * memory with the stored row, since the two may differ until a flush.
 */
#include "cache/treeentries.h"

#include <algorithm>
#include <thread>

#include "base/async/consumer.h"
#include "cache/clouddiskcache.h"
#include "net/businesstype.h"
#include "tests/base/testkit.h"
#include "treeinmemory.h"

namespace {

class TransfersOfTheTree : public TreeInMemory {
protected:
    static TreeEntries& entries() { return cache().entries(); }
    // Gives null for an id that has no task to run.
    static TaskRunPtr take(int id) { return TaskRun::take(entries(), TreeEntries::key(id)); }
    static TaskBook::Keys keys(int id) { return TreeEntries::keys({id}); }

    // The name also serves as the local path, so a later request with the same path means the same
    // upload.
    int upload(const QString& name) {
        const Node node = cache().makeUploadNode(drive, dir.path(), "");
        node->setlocalPath(name);
        node->setname(name);
        EXPECT_EQ(cache().addUploadNode({node}), 0);
        entries().book().queueWhenReady(keys(node->id));
        return node->id;
    }
    // Needs two records: the file in the drive, and the list entry that points to it through
    // realDownloadId.
    int download(const QString& path) {
        const Node entry = listed(path, drive);
        entry->realDownloadId = add(path, drive);
        entry->setlocalPath(path);
        EXPECT_EQ(cache().addDownloadList(entry), 0);
        entries().book().queueWhenReady(keys(entry->id));
        return entry->id;
    }
    // Empties the queue as it reads it, so the next call shows just what was queued since. The ids
    // are sorted because the tests don't depend on the queue's order.
    QList<int> queued(Direction direction) {
        QList<int> ids = entries().queueOf(direction)->getBufferList();
        std::sort(ids.begin(), ids.end());
        entries().queueOf(direction)->removeAll();
        return ids;
    }
};

}  // namespace

TEST_F(TransfersOfTheTree, AFinishedOneStandsInItsNewListAlsoAfterARestart) {
    for (const Direction direction : {Direction::Up, Direction::Down}) {
        const bool isUpload = direction == Direction::Up;
        const int id = isUpload ? upload("a") : download("a"), failed = isUpload ? upload("b") : download("b");
        EXPECT_EQ(queued(direction), QList<int>({id, failed}));
        const Node record = cache().at(id);
        TaskRunPtr run = take(id);
        ASSERT_TRUE(run && run->begin());
        EXPECT_FALSE(take(99'999));
        // Brings the running status to the disk, so that the next line can read it from the row.
        EXPECT_TRUE(entries().rows().flush());
        EXPECT_EQ(stored(id, CloudDb::status), isUpload ? STATUS_UP_RUN : STATUS_DOWN_RUN);
        // Both calls try to drop the record from the cache while its run is under way. at() must
        // still give the same object, or the run would write into one record while the lists show
        // another.
        cache().clearChildren(drive);
        cache().deleteCache(id);
        EXPECT_EQ(cache().at(id), record) << "a second record of one transfer";
        EXPECT_EQ(entries().end(run, 0), Ending::Finished);
        run.reset();  // a run must not outlast the tree, which is closed below
        // This run ends with an error without ever having begun, and must still count as failed.
        EXPECT_EQ(entries().end(take(failed), 650), Ending::Failed);

        // The first round checks the lists as the ends left them, the second what load() has read
        // back after a restart.
        for (int start = 0; start < 2; ++start) {
            EXPECT_EQ(cache().finishList(account).value(0), id);
            EXPECT_EQ(isUpload ? cache().uploadList(account) : cache().downloadList(account), QVector<int>{failed});
            EXPECT_EQ(cache().at(id)->status, isUpload ? STATUS_UP_FINISH : STATUS_DOWN_FINISH);
            EXPECT_EQ(cache().at(failed)->error, 650);
            closeTree();
            EXPECT_TRUE(entries().load(account));
        }
        EXPECT_TRUE(queued(direction).isEmpty()) << "what failed waits for a person";
    }
}

TEST_F(TransfersOfTheTree, APauseWorksAtOnceAndAStartRightAfterItGoesOn) {
    const int id = upload("a");
    const TaskRunPtr run = take(id);
    ASSERT_TRUE(run->begin());
    // Pauses by changing the status field instead of calling the book; the run must be revoked all
    // the same.
    cache().modify(id, CloudDb::status, STATUS_UP_PAUSE, true, true, true);
    EXPECT_TRUE(run->isRevoked()) << "a change by hand is a command, too";
    entries().book().start(keys(id));
    // Throws away whatever the start has queued, so the check after end() proves that the end
    // itself queues the id again.
    queued(Direction::Up);
    // The task was started again while its old run was still going, so this end just releases the
    // run and counts neither as a failure nor as a pause.
    EXPECT_EQ(entries().end(run, 506), Ending::Released);
    EXPECT_EQ(queued(Direction::Up), QList<int>{id});
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_WAIT);
    EXPECT_EQ(stored(id, CloudDb::status), STATUS_UP_WAIT);

    const TaskRunPtr second = take(id);
    ASSERT_TRUE(second->begin());
    cache().delUploadList(id);
    EXPECT_TRUE(second->isRevoked());
    // The upload was deleted during the run, so even an end without error must not put it into the
    // finished list.
    EXPECT_EQ(entries().end(second, 0), Ending::Over);
    EXPECT_TRUE(cache().finishList(account).isEmpty());
    EXPECT_TRUE(entries().book().all().isEmpty());
}

TEST_F(TransfersOfTheTree, ARestartGoesOnWithWhatWasUnderWay) {
    const int running = upload("running"), waiting = upload("waiting"), held = upload("held");
    const int lost = download("finished, but not listed so"), secret = download("the same, of the safe box");
    take(running)->begin();
    entries().book().pause(keys(held));
    // Changes just the status in the rows, past the cache, so both entries are finished but still
    // stand in the download list.
    for (const int id : {lost, secret}) tree().modify(id, CloudDb::status, STATUS_DOWN_FINISH);
    tree().modify(secret, CloudDb::businessType, SafeBoxSpace);
    ASSERT_TRUE(tree().modify(running, CloudDb::status, STATUS_UP_RUN));
    closeTree();
    // Set once more after the closing, so that load() surely finds a row that claims to be
    // running.
    ASSERT_TRUE(tree().modify(running, CloudDb::status, STATUS_UP_RUN)) << "as a kill leaves it";
    EXPECT_TRUE(entries().load(drive));
    EXPECT_TRUE(entries().load(account));
    // The interrupted upload waits again beside the one that was waiting before; the held one is
    // not queued.
    EXPECT_EQ(queued(Direction::Up), QList<int>({running, waiting}));
    EXPECT_TRUE(queued(Direction::Down).isEmpty());
    // The finished download moves to the finished list, while the one of the safe box disappears
    // altogether.
    EXPECT_EQ(cache().finishList(account), QVector<int>{lost});
    EXPECT_FALSE(cache().at(secret));
    EXPECT_EQ(cache().at(held)->status, STATUS_UP_PAUSE);

    // An upload that is paused goes on when it is requested again.
    const Node again = cache().makeUploadNode(drive, dir.path(), "");
    again->setlocalPath("held");
    // One request names the same path twice, through two separate objects. Both must get the id of
    // the held upload instead of new entries.
    const QVector<Node> twice{again, QSharedPointer<CloudFolder>::create(*again.staticCast<CloudFolder>())};
    EXPECT_EQ(cache().addUploadNode(twice), 0);
    EXPECT_EQ(twice[0]->id, held);
    EXPECT_EQ(twice[1]->id, held);
    EXPECT_TRUE(queued(Direction::Up).contains(held));
    EXPECT_EQ(cache().at(held)->status, STATUS_UP_WAIT);

    cache().clearAll();
    EXPECT_TRUE(entries().book().all().isEmpty());
    EXPECT_TRUE(queued(Direction::Up).isEmpty());
}

TEST_F(TransfersOfTheTree, WhatAnEndOnAFullDiskTakesBackIsWrittenWhenThereIsRoom) {
    const int id = download("a");
    TaskRunPtr run = take(id);
    ASSERT_TRUE(run && run->begin());
    // Plays a full disk for moves between lists, since just updates of pid fail. ROLLBACK undoes
    // the whole transaction, so other changes written in it are lost as well and have to be kept
    // for a later try.
    File().run("CREATE TRIGGER noRoom BEFORE UPDATE OF pid ON CloudFile BEGIN SELECT RAISE(ROLLBACK, 'full'); END");
    run->task()->setsid("learnt");
    entries().rows().later({{run->task(), {CloudDiskDb::sid}}});
    EXPECT_EQ(entries().end(run, 0), Ending::Finished);
    run.reset();
    // Reads the list again from rows that still place the entry among the downloads. The newer
    // state in memory has to win.
    cache().relist(cache().getDownloadList(account));
    EXPECT_EQ(cache().downloadNumber(account), 0) << "its row still says otherwise";
    cache().clearAll();
    EXPECT_EQ(cache().downloadNumber(account), 0) << "after a logout";
    EXPECT_EQ(cache().finishList(account), QVector<int>{id});
    EXPECT_EQ(cache().at(id)->getsid(), "learnt");
    // From here on writes succeed, and closing the tree must bring both the sid and the finished
    // status to the disk.
    File().run("DROP TRIGGER noRoom");
    closeTree();
    EXPECT_EQ(stored(id, CloudDb::sid), "learnt");
    EXPECT_EQ(stored(id, CloudDb::status), STATUS_DOWN_FINISH);
    EXPECT_EQ(cache().finishList(account), QVector<int>{id});
}

TEST_F(TransfersOfTheTree, APauseOnAFullDiskOutlivesALogin) {
    const int id = upload("a");
    // Here every update of a row fails, so the pause can exist in memory alone.
    File().run("CREATE TRIGGER noRoom BEFORE UPDATE ON CloudFile BEGIN SELECT RAISE(ROLLBACK, 'full'); END");
    entries().book().pause(keys(id));
    cache().clearAll();
    queued(Direction::Up);
    EXPECT_TRUE(entries().load(account)) << "there is nothing to note";
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_PAUSE);
    EXPECT_TRUE(queued(Direction::Up).isEmpty());
    File().run("DROP TRIGGER noRoom");
    // Writes what is still pending, now that updates succeed again.
    cache().refreshModifyCache();
    EXPECT_EQ(stored(id, CloudDb::status), STATUS_UP_PAUSE);
}

// Four consumers end uploads while this thread adds, pauses, deletes and starts them, and another
// keeps flushing rows. At the end each of the 300 files must be either finished or deleted, never
// both or neither.
TEST_F(TransfersOfTheTree, WorkersAndAnImpatientUserLeaveNothingBehind) {
    constexpr int files = 300, workers = 4;
    std::atomic<int> deleted{0}, done{0};
    const auto work = [&](int id) {
        const TaskRunPtr run = take(id);
        if (!run || !run->begin()) return;
        cache().modify(id, CloudDb::currentSize, id, id % 2, true, true);
        // Counts just real finishes. A revoked run ends with 506 and adds nothing; its file is
        // counted when a later run finishes it or when it is deleted.
        done += entries().end(run, run->isRevoked() ? 506 : 0) == Ending::Finished;
    };
    {
        std::vector<std::unique_ptr<Consumer>> consumers;
        for (int i = 0; i < workers; ++i) {
            consumers.push_back(std::make_unique<Consumer>(entries().queueOf(Direction::Up), work));
            consumers.back()->start();
        }
        std::thread flusher([&] {
            while (done + deleted < files) cache().refreshModifyCache();
        });
        for (int i = 0; i < files; ++i) {
            const int id = upload(QString::number(i));
            if (i % 3 == 0) entries().book().pause(keys(id));
            if (i % 7 == 0 && cache().uploadList(account).contains(id)) {
                entries().book().pause(keys(id));
                // Deletes the file only if the pause has won against a worker that was finishing
                // it, so no file is counted as both done and deleted.
                if (cache().at(id)->status == STATUS_UP_PAUSE) deleted += cache().delUploadList(id) == 0;
            }
            if (i % 3 == 0) entries().book().start(keys(id));
        }
        EXPECT_TRUE(eventually([&] { return done + deleted >= files; }));
        // Lets the flusher leave its loop even if the wait above has failed; otherwise join()
        // would hang.
        done = files;
        flusher.join();
    }
    EXPECT_TRUE(cache().uploadList(account).isEmpty());
    EXPECT_TRUE(entries().book().all().isEmpty());
    EXPECT_EQ(cache().finishList(account).size(), files - deleted);
    closeTree();
    EXPECT_EQ(cache().finishList(account).size(), files - deleted);
}

TEST_F(TransfersOfTheTree, TheDisksFacadeLeavesThemAlone) {
    // Lets the disk's facade refresh the same account that the tree uses.
    const auto import = [] { CloudDiskCache::instance()->refreshAccount(7, "13800001234"); };
    const QVector<int> lists{cache().getUploadList(account)};
    auto old = node(106, "from before", lists[0]);
    old->status = STATUS_UP_WAIT;
    // Written straight into the table, as an upload that stood in the list before the tree's
    // entries were loaded.
    ASSERT_GT(tree().add(old, false), 0);
    import();
    EXPECT_EQ(CloudDiskCache::instance()->book().all().size(), 1) << "nobody has taken the lists over yet";
    // The facade must keep its one task and not pick up the tree's new upload, neither now nor
    // after the tree was closed.
    const int id = upload("a");
    for (int start = 0; start < 2; ++start) {
        import();
        EXPECT_EQ(CloudDiskCache::instance()->book().all().size(), 1);
        EXPECT_EQ(cache().uploadList(account), QVector<int>{id});
        closeTree();
    }
    CloudDiskCache::destroy();
}
