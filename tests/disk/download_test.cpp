/*
 * Checks downloads of the PDS disk manager, from empty files to one of 101 MiB that arrives in
 * slices. A test puts content at the service, books a task with want() and then either calls
 * download() with the task's lsid, which returns when the work is over, or hands the task to a
 * worker object. Workers leave the end of small files to others, so awaitRuns has to come before
 * the results are checked. Status, error and sizes are read from the shared task, and the bytes
 * from the folder "down". A task that was paused has to be started again in the book before the
 * next try.
 */
#include <future>
#include <thread>

#include "cache/sameness.h"
#include "disktest.h"
#include "schedule/taskprocessthread.h"
#include "tests/platform/lockedfile.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

namespace {

class DownloadTest : public DiskTest {
protected:
    // Runs before the destructor of the base class, which waits for uploads but not for downloads.
    // The gate keeps new runs from beginning, then the running ones are awaited, and then the
    // tasks can go. It is opened again because the next test uses the same cache.
    ~DownloadTest() override {
        cache().book().shut(Gate::StopDownloads);
        EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
        cache().clearAll();
        cache().book().open(Gate::StopDownloads);
    }

    // The sid is looked up now, so a later put under the same path doesn't change which sid the
    // task holds. `name` is for tests that want another local name than the service's.
    QSharedPointer<CloudFile> want(const QString& path, const QString& name = {}) {
        const auto task = newDownload(service.drive().id(path), name.isEmpty() ? QFileInfo(path).fileName() : name);
        EXPECT_EQ(cache().add(task, true, true), 0);
        return task;
    }
    QByteArray local(const QString& name) const { return readFile(dir.filePath("down/" + name)); }
    // Hidden files are included, so that partial files count whatever their names look like.
    QStringList names() const { return QDir(dir.filePath("down")).entryList(QDir::Files | QDir::Hidden, QDir::Name); }
};

TEST_F(DownloadTest, FilesComeToTheirPlace) {
    service.put("a.txt", "text");
    service.put("empty", QByteArray());
    for (const char* name : {"a.txt", "empty"}) {
        const auto task = want(name);
        EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
        EXPECT_EQ(task->status, STATUS_DOWN_FINISH);
        // The path was that of the partial file until now. It must change to the final one when
        // the download ends.
        EXPECT_EQ(task->getlocalPath(), dir.filePath(QString("down/") + name));
        EXPECT_EQ(disk().download(task->getlsid(), {}), 1) << "it is over";
    }
    EXPECT_EQ(local("a.txt"), "text");
    EXPECT_EQ(names(), QStringList({"a.txt", "empty"}));
}

// The service has ended the login. It refuses the first request, and the second one must already have a new login.
TEST_F(DownloadTest, AnEndedLoginIsRenewedOnTheWay) {
    service.put("a.txt", "text");
    const auto task = want("a.txt");
    service.endLogins();
    service.forgetRequests();
    EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
    EXPECT_EQ(local("a.txt"), "text");
    // One request with the old login, which is refused, and one with the new login. A third would
    // mean that the renewal was noticed too late.
    EXPECT_EQ(service.requests("/file/getDownloadUrl"), 2);
}

// Workers don't wait until their small files are written to the local disk. Many files are written together.
TEST_F(DownloadTest, SmallFilesOfWorkersEndTogether) {
    QVector<QSharedPointer<CloudFile>> tasks;
    for (int i = 0; i < 40; i++) {
        // File i has i bytes, so the size alone tells the files apart, and file 0 covers the empty
        // case.
        service.put(QString::number(i), QByteArray(i, 'x'));
        tasks.append(want(QString::number(i)));
    }
    const QString old = dir.filePath("down/7");
    QDir().mkpath(dir.filePath("down"));
    writeFile(old, "old");
    // Task 7 meets a file that already has its name. The stamp ties the task to this very file,
    // which the download replaces in the end. While the lock holds, the move to this name fails.
    same::noteTarget(*tasks[7], fileStamp(old));
    auto locked = std::make_unique<LockedFile>(old);
    for (const auto& task : qAsConst(tasks)) TaskProcessThread(TaskProcessThread::Downloads).excDownHandle(task);
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
    for (int i = 0; i < 40; i++) {
        EXPECT_EQ(tasks[i]->status, i == 7 ? STATUS_DOWN_PAUSE : STATUS_DOWN_FINISH);
        EXPECT_EQ(local(QString::number(i)), i == 7 ? QByteArray("old") : QByteArray(i, 'x'));
    }
    EXPECT_EQ(tasks[7]->error, TransferResult::MoveFailed);
    // 39 finished files, the old file "7" and the bytes that came for task 7 make 41.
    EXPECT_EQ(names().size(), 41) << "what has come stays, for another try";
    locked.reset();
    EXPECT_TRUE(eventually([&] { return !isLockKnown(old); }));
    startAgain(tasks[7]);
    TaskProcessThread(TaskProcessThread::Downloads).excDownHandle(tasks[7]);
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
    EXPECT_EQ(local("7"), QByteArray(7, 'x'));
    EXPECT_EQ(service.requests("/download/7"), 1) << "its bytes were there";
}

// A host can have the progress updated more often than once a second. That must not change the speed in the lists.
TEST_F(DownloadTest, TheSpeedIsRightHoweverOftenItIsTaken) {
    const SliceTiming usual = SliceTiming::current();
    // The timing holds for the whole process, so the usual one is kept and put back at the end.
    SliceTiming often = usual;
    often.speedMs = 100;
    SliceTiming::set(often);
    constexpr int Size = 40_MiB;  // both are transferred in slices
    service.put("there", Size);
    const auto sent = addUpload(put("here", QByteArray(Size, 'x')));
    for (const bool isUpload : {true, false}) {
        SCOPED_TRACE(isUpload);
        service.clearFaults();
        service.slow(isUpload ? 4_MiB : 20_MiB);  // an upload has more connections
        const CloudFileBasePtr task = isUpload ? sent : want("there").staticCast<CloudFileBase>();
        QElapsedTimer clock;
        clock.start();
        // The transfer runs in another thread, so that this one can read the task's speed every
        // ten milliseconds.
        auto end = std::async(std::launch::async, [&] {
            return isUpload ? disk().uploadEx(task->getlsid(), {}) : disk().download(task->getlsid(), {});
        });
        qint64 fastest = 0;
        while (end.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready)
            fastest = qMax(fastest, task->speed.loadAcquire());
        // The highest speed seen must be more than half of the average. If 40 MiB take 4000 ms,
        // the average is 10 MiB a second and the limit 5. Bytes of a tenth of a second shown as
        // those of a whole one would give about 1 and fail. The qint64 is needed because
        // 41,943,040 * 1000 doesn't fit into 32 bits.
        EXPECT_GT(fastest, Size * qint64(1000) / clock.elapsed() / 2);
        EXPECT_EQ(end.get(), 0);
    }
    SliceTiming::set(usual);
}

TEST_F(DownloadTest, AWorkersSmallFileWithAWrongByteIsFetchedAgain) {
    service.put("a.txt", "text");
    const auto task = want("a.txt");
    service.damage();
    TaskProcessThread(TaskProcessThread::Downloads).excDownHandle(task);
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
    EXPECT_EQ(task->status, STATUS_DOWN_FINISH) << task->error;
    EXPECT_EQ(local("a.txt"), "text");
}

TEST_F(DownloadTest, AWrongByteIsNoticedThoughTheAddressCameWithMany) {
    service.put("a.txt", "text");
    service.put("b.txt", "text");
    const QVector<CloudFileBasePtr> tasks{want("a.txt"), want("b.txt")};
    QVector<CloudFileBasePtr> found, refused;
    // Fetches both addresses in one request, so download() begins with an address that it didn't
    // ask for itself. The digest must be checked on this way too.
    EXPECT_EQ(disk().getBatchDownloadFileUrls(tasks, found, refused), 0);
    EXPECT_EQ(found.size(), 2);
    service.damage();
    EXPECT_EQ(disk().download(tasks[0]->getlsid(), {}), 0);
    EXPECT_EQ(local("a.txt"), "text");
}

TEST_F(DownloadTest, NamesStayInTheFolder) {
    service.put("a.txt", "text");
    EXPECT_EQ(disk().download(want("a.txt", "../../out.txt")->getlsid(), {}), 0);
    // One file in the folder shows that the steps upwards in the name weren't followed.
    EXPECT_EQ(names().size(), 1);
    EXPECT_FALSE(QFile::exists(dir.filePath("out.txt")));
}

// Only the larger file is downloaded in slices.
TEST_F(DownloadTest, ALargeFileGoesOnWhereItWasPaused) {
    for (const qint64 size : {20_MiB, 80_MiB}) {
        const QString name = QString::number(size);
        service.put(name, size);
        service.slow(20_MiB);
        const auto task = want(name);
        // download() keeps this thread busy until it ends, so the pause has to come from another
        // one.
        std::thread pause([&] {
            EXPECT_TRUE(eventually([&] { return task->currentSize > 8_MiB; }));
            cache().book().pause({task->getlsid()});
        });
        EXPECT_EQ(disk().download(task->getlsid(), {}), task::StopRequested);
        pause.join();
        EXPECT_EQ(task->status, STATUS_DOWN_PAUSE);
        // A pause is no failure, so the task must not show an error.
        EXPECT_EQ(task->error, 0);
        const qint64 there = task->currentSize;
        EXPECT_GT(there, 0);
        // Rows can still be waiting to be written. Without this the database could show an older
        // size.
        cache().rows().flush();
        EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskList(User, nullptr, false).last()->currentSize, there)
            << "what a restart knows";

        service.clearFaults();
        startAgain(task);
        EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
        // The second try may not begin before the place that was recorded. It can begin later, if
        // more bytes had reached the disk.
        EXPECT_GE(task->transferStartSize, there);
        EXPECT_EQ(task->status, STATUS_DOWN_FINISH);
        EXPECT_EQ(local(name), service.read(name));
    }
}

// The addresses expire in the middle. A new one may lead to other content, so the whole file is checked.
TEST_F(DownloadTest, AWrongByteIsNoticedInALargeFileThatNeededAnotherAddress) {
    // In slices of 4 MiB the file needs 26 requests, so the tenth, at which the addresses expire,
    // falls in the middle.
    SettingsSingleton::instance()->setValue("DOWNLOADSLICESIZE", 4_MiB);
    service.put("a", 101_MiB);
    service.damage({"/download"});
    service.before({"/download", {}, 10}, [this] { service.expireAddresses(); });
    const auto task = want("a");
    EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
    EXPECT_EQ(local("a"), service.read("a"));
    // The setting outlives the test, so it is taken back. The checks above don't leave the
    // function when they fail, so this line is reached.
    SettingsSingleton::instance()->setValue("DOWNLOADSLICESIZE", {});
}

// Some proxies ignore ranges, and send the whole file.
TEST_F(DownloadTest, APausedFileStartsOverWhereRangesAreIgnored) {
    service.put("a", 20_MiB);
    service.slow(20_MiB);
    const auto task = want("a");
    std::thread pause([&] {
        EXPECT_TRUE(eventually([&] { return task->currentSize > 8_MiB; }));
        cache().book().pause({task->getlsid()});
    });
    EXPECT_EQ(disk().download(task->getlsid(), {}), task::StopRequested);
    pause.join();
    service.clearFaults();
    // The rest is asked for, but the file comes from its first byte. Appended to the 8 MiB that
    // are there, it would give wrong content.
    service.answerRangeWithWholeFile();
    startAgain(task);
    EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
    EXPECT_EQ(local("a"), service.read("a"));
}

TEST_F(DownloadTest, AFileThatWasReplacedMeanwhileIsDownloadedAgain) {
    service.put("a.txt", "the old text");
    const auto task = want("a.txt");
    // The length of "the old text". The task gets a size that was right when it was booked, and an
    // address that now leads to 3 bytes, so the two don't fit together.
    task->size = 12;
    service.put("a.txt", "new");
    task->setDownloadUrl(service.downloadAddress("a.txt").toStdString());
    task->setDownloadUrlExpiredAt(3600);
    EXPECT_EQ(disk().download(task->getlsid(), {}), 0);
    EXPECT_EQ(local("a.txt"), "new");
    EXPECT_EQ(task->size, 3);
}

TEST_F(DownloadTest, AFullDiskIsSaidAtOnce) {
    service.put("a.txt", "text");
    const auto task = want("a.txt");
    // The service has four bytes, so the refusal must come from the size in the task, before
    // anything is written.
    task->size = qint64(1) << 60;
    EXPECT_EQ(disk().download(task->getlsid(), {}), task::DiskFull);
    EXPECT_EQ(task->status, STATUS_DOWN_PAUSE);
    EXPECT_EQ(task->error, task::DiskFull);
    EXPECT_EQ(names(), QStringList());
}

TEST_F(DownloadTest, AFolderIsListedPageByPage) {
    for (int i = 0; i < 230; i++) service.put(QString("many/%1").arg(i), QByteArray("x"));
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setsid(service.drive().id("many"));
    CloudContentReqBase request;
    request.catalogID = folder->getsid();
    CloudDiskPDSManager::Files all, page;
    // Collects all pages in one call, while refreshGeneralDirPart brings one page for a call.
    // `request` and `page` must be the same objects in the following calls, since `page` grows
    // until the list is complete.
    EXPECT_EQ(disk().refreshGeneralDir(folder, all), 0);
    EXPECT_EQ(all.size(), 230);
    EXPECT_EQ(disk().refreshGeneralDirPart(folder, request, page), 2);
    EXPECT_LT(page.size(), 230);
    // Deletes a file that is listed already. The files after it move up by one place, and none of them may be left out.
    service.drive().remove("many/" + page.first()->getname());
    while (disk().refreshGeneralDirPart(folder, request, page) == CloudNetPDSBase::MorePages) {
    }
    // The deleted file is in `page` already and stays there, and the other 229 follow. Counting on
    // by position would skip the file that moved up and give 229.
    EXPECT_EQ(page.size(), 230);
    // The gate for downloads stops the listing of folders too, and the caller can tell this from
    // the result.
    cache().book().shut(Gate::StopDownloads);
    EXPECT_EQ(disk().refreshGeneralDirPart(folder, request, page), 9152);
    cache().book().open(Gate::StopDownloads);
}

}  // namespace
