/*
 * Gives each test a fake disk, a scan and threads for real loops, while the book and the queues
 * are singletons that outlive the test. Small builders make tasks in a waiting state, and a test
 * adds them to the book and queues them, before or after startLoops(). Because the singletons
 * stay, TearDown() first ends everything that runs and then empties them for the next test.
 */
#pragma once
// Base of tests in which the transfer loops and their threads run. A FakeDisk plays the transfers, and a scan finds as
// many files as the folder's name says.
//
//     startLoops();
//     book().add(folder("a", "3"));
//     book().queueWhenReady({"a"});                     // scanned, made, and its three files go up
//     EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 3; }));
#include <QFile>
#include <QThread>
#include <QThreadPool>

#include "cache/taskidsets.h"
#include "fakedisk.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"
#include "tests/base/testkit.h"
#include "tests/db/diskdbtest.h"

inline TaskBook& book() { return CloudDiskCache::instance()->book(); }
inline TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

class TransferLoopsTest : public DiskDbTest {
protected:
    struct Scanner : TransferFacade {
        explicit Scanner(TransferLoopsTest& test) : m_test(test) { TransferFacade::setCurrent(this); }
        static Scanner& make(TransferLoopsTest& test) {
            static std::vector<std::unique_ptr<Scanner>> all;  // kept, as late reports still call them after the test
            all.push_back(std::make_unique<Scanner>(test));
            return *all.back();
        }
        // Stands in for the real scan: it adds as many files as the folder's name says, with keys
        // such as "a-0" and "a-1", and looks before each one whether the scan has been revoked.
        // The folder must have a scan in the book when this is called.
        int uploadCreateDirEx(QSharedPointer<CloudFileBase> folder, int, int, const QString&,
                              QSharedPointer<CloudFolder>) override {
            const TaskScanPtr scan = book().scanOf(folder->getlsid());
            while (failsWhenRevoked && !scan->isRevoked()) QThread::msleep(1);
            if (failsWhenRevoked) return 28;
            for (int i = 0; i < folder->getname().toInt(); i++) {
                if (scan->isRevoked()) return task::ScanBrokenOff;
                if (whenFound) whenFound(i);
                const QString lsid = QString("%1-%2").arg(folder->getlsid()).arg(i);
                // A repeated scan meets files that an earlier one added. Skipping them keeps their
                // tasks and their status.
                if (!CloudDiskCache::instance()->at(lsid))
                    book().add(m_test.file(lsid, folder->getlsid()), scan->era());
            }
            return 0;
        }
        TransferLoopsTest& m_test;
        std::atomic<bool> failsWhenRevoked{false};
        // Called with a file's number before the file is added; set it before the scan.
        std::function<void(int)> whenFound;
    };

    void SetUp() override {
        DiskDbTest::SetUp();
        TaskQueueManager::installPorts();
        // An empty file that the tasks from file() share as their local path.
        QFile local(dir.filePath("local"));
        ASSERT_TRUE(local.open(QIODevice::WriteOnly));
        // A loop keeps its thread until it is stopped, so there must be at least as many threads
        // as loops. startLoops() needs seven.
        threads.setMaxThreadCount(10);
    }
    // The order matters. Loops stop first, as they feed the pools, and then the pools run dry.
    // Only then are the queues and the book emptied, so no thread can still put something into
    // them.
    void TearDown() override {
        for (auto& loop : loops) loop->setStopRequested(true);
        EXPECT_TRUE(threads.waitForDone(10'000));
        EXPECT_TRUE(queues().awaitPools(std::chrono::seconds(20)));
        queues().clearUploadPools();
        queues().clearFolderQueues();  // the next test's folders may have the same keys
        book().clear();
        TransferFacade::setCurrent(nullptr);
        DiskDbTest::TearDown();
    }
    void startLoops() {
        for (int type : {TaskProcessThread::Uploads, TaskProcessThread::Downloads, TaskProcessThread::OtherTasks,
                         TaskProcessThread::OtherTasks, TaskProcessThread::FolderRepairs, TaskProcessThread::Scans,
                         TaskProcessThread::Scans}) {
            loops.push_back(std::make_unique<TaskProcessThread>(type));
            loops.back()->setPaused(false);
            threads.start(loops.back().get());
        }
    }
    CloudFileBasePtr file(const QString& lsid, const QString& folder = {}) const {
        const auto record = task<CloudFile>(lsid);
        record->setplsid(folder);
        record->setsourceLsid(folder);
        record->setlocalPath(dir.filePath("local"));
        record->status = STATUS_UP_WAIT;
        // A file outside any folder of the test lies directly in "top". One in a folder gets no
        // parent id here, because its folder may not be made yet.
        if (folder.isEmpty()) record->setpsid("top");
        return record;
    }
    QSharedPointer<CloudFolder> folder(const QString& lsid, const QString& name) const {
        const auto record = task<CloudFolder>(lsid);
        record->nodeType = NodeFolder;
        record->setname(name);
        record->setpsid("top");
        record->setlocalPath(dir.path());
        record->status = STATUS_UP_WAIT;
        return record;
    }
    QSharedPointer<CloudFolder> madeFolder(const QString& lsid) const {  // the service has it already
        const auto record = folder(lsid, lsid);
        record->setsid(lsid);
        record->status2 = STAGE_DONE;
        return record;
    }
    void addFolderWithFiles(const QString& lsid, int files, qint64 size = 0) const {  // "a-0", "a-1" and so on
        const auto root = madeFolder(lsid);
        // The id comes from the first letter, 97 for "a" and 98 for "b". So the key mustn't be
        // empty, and folders in one test need different first letters.
        root->id = lsid[0].unicode();
        book().add(root);
        for (int i = 0; i < files; i++) {
            const auto child = file(QString("%1-%2").arg(lsid).arg(i), lsid);
            child->size = size;
            book().add(child);
        }
        root->scanFinished = SCAN_COMPLETE;
        root->totalChildCount = files;
    }
    // Skips the transfer: each run is taken, begun and marked as sent here, and the whole batch is
    // then handled in the calling thread, so callers can read the errors at once.
    void reportSent(int files, int space) const {  // reports "0", "1" and so on together, after their last bytes
        const auto batch = std::make_shared<std::vector<UploadCompletePtr>>();
        for (int i = 0; i < files; ++i) {
            const auto record = file(QString::number(i));
            record->businessType = space;
            book().add(record);
            const TaskRunPtr run = TaskRun::take(record->getlsid());
            ASSERT_TRUE(run && run->begin() && run->sent());
            batch->push_back(std::make_shared<UploadCompleteParams>(UploadCompleteParams{record, {}, {}, {}, run}));
        }
        queues().handleBatchUploadComplete(batch);
    }
    CloudFileBasePtr download(const QString& lsid) const {
        const auto record = task<CloudFile>(lsid);
        record->operType = OperDownload;
        // Each download gets a path of its own, while uploads can share "local" because they only
        // read it.
        record->setlocalPath(dir.filePath(lsid));
        record->status = STATUS_DOWN_WAIT;
        record->id = 1;  // the row's id: without a row, a download doesn't begin
        return record;
    }
    static int count(int status) {
        int found = 0;
        // Folders are left out, so the numbers in the tests are those of files alone.
        for (const auto& task : book().all()) found += task->nodeType == NodeFile && task->status == status;
        return found;
    }

    FakeDisk disk;
    Scanner& scanner = Scanner::make(*this);
    std::vector<std::unique_ptr<TaskProcessThread>> loops;
    // Declared after the loops and so destroyed before them. The destructor of QThreadPool waits
    // for its threads, so no loop is deleted while it still runs.
    QThreadPool threads;
};
