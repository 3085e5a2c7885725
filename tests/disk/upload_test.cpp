#include <unistd.h>

#include <QDeadlineTimer>
#include <QJsonDocument>
#include <QThread>
#include <future>
#include <optional>

#include "base/results.h"
#include "base/steadyms.h"
#include "cloud/src/transfer/sendturns.h"
#include "disk/pdsupload.h"
#include "disktest.h"
#include "net/cloudnetfactory.h"
#include "net/patience.h"
#include "schedule/taskprocessthread.h"
#include "tests/cache/flatstore.h"
#include "tests/platform/fulldisk.h"
#include "transfer/slicetiming.h"
#include "transfer/socketexchange.h"

namespace {

class UploadTest : public DiskTest {
protected:
    static constexpr qint64 Part = 5_MiB;

    static QByteArray bytes(qint64 size, int seed = 1) {
        QByteArray made(int(size), Qt::Uninitialized);
        quint32 state = quint32(seed);
        for (char& byte : made) byte = char((state = state * 1664525 + 1013904223) >> 24);
        return made;
    }
    qint64 upload(const CloudFileBasePtr& task) { return disk().uploadEx(task->getlsid(), {}); }
    int sentParts() const {
        int count = 0;
        for (const Cloud::Seen& request : service.seen()) count += request.method == "PUT" && request.status == 200;
        return count;
    }
    static int confirmedParts(const CloudFileBasePtr& task) {
        QVector<SliceUploadInfo> parts;
        CloudDiskDb::instance()->fetchSliceUploadInfo(task->getlsid(), parts);
        return int(
            std::count_if(parts.begin(), parts.end(), [](const auto& part) { return part.state == SliceFinished; }));
    }
    // Begins the upload and pauses it after some parts. Returns how many parts are confirmed.
    int uploadSomeParts(const CloudFileBasePtr& task) {
        service.forgetRequests();
        service.slow(4_MiB, {{}, "PUT", 3, Requests::Always});
        auto code = std::async(std::launch::async, [&] { return upload(task); });
        EXPECT_TRUE(eventually([&] { return sentParts() >= 2; }));
        cache().book().pause({task->getlsid()});
        EXPECT_EQ(code.wait_for(std::chrono::seconds(20)), std::future_status::ready);
        EXPECT_EQ(code.get(), task::StopRequested);
        EXPECT_EQ(task->status, STATUS_UP_PAUSE);
        service.clearFaults();
        service.forgetRequests();
        return confirmedParts(task);
    }
};

TEST_F(UploadTest, FilesOfAnySizeAreUploadedWhole) {
    for (const qint64 size : {qint64(0), qint64(1), Part - 1, Part, 2 * Part + 7}) {
        const QString name = QString("%1.bin").arg(size);
        const QByteArray content = bytes(size, int(size) + 1);
        const auto task = addUpload(put(name, content));
        service.forgetRequests();
        EXPECT_EQ(upload(task), 0) << size;
        EXPECT_TRUE(isFinished(task)) << size;
        EXPECT_TRUE(service.read(name) == content) << size;
        EXPECT_EQ(task->getsid(), service.drive().id(name));
        EXPECT_EQ(task->currentSize, size);
        EXPECT_EQ(sentParts(), size < 2 * Part ? 1 : 3) << size;
        EXPECT_TRUE(eventually([&] { return confirmedParts(task) == 0; })) << size;
    }
}

TEST_F(UploadTest, GoesOnWhereItStood) {
    for (const bool isRestarted : {false, true}) {
        SCOPED_TRACE(isRestarted);
        const QString name = isRestarted ? "restarted.bin" : "paused.bin";
        const QByteArray content = bytes(6 * Part, isRestarted);
        CloudFileBasePtr task = addUpload(put(name, content));
        const int confirmed = uploadSomeParts(task);
        ASSERT_GE(confirmed, 1);
        EXPECT_EQ(task->currentSize, confirmed * Part);
        if (isRestarted) {
            cache().clearAll();
            cache().refreshAccount(User, Cloud::Account);
            task = cache().at(task->getlsid());
            ASSERT_TRUE(task);
        }
        startAgain(task);
        EXPECT_EQ(upload(task), 0);
        EXPECT_TRUE(isFinished(task));
        EXPECT_EQ(sentParts(), 6 - confirmed);
        EXPECT_TRUE(service.read(name) == content);
    }
}

// After three interrupted runs an upload fails, but only if none of them has got any further.
TEST_F(UploadTest, ABadLineEndsNoUploadThatGetsFurther) {
    SocketExchange::setTiming({60000, 1});
    // Each of the first three runs sends one part. Then all connections are cut until the next one asks for addresses.
    int runs = 0;
    const std::function<void()> beginRun = [&] {
        service.clearFaults();
        if (++runs > 3) return;
        service.before({"getUploadUrl"}, beginRun);
        service.resetAfter(1000, {{}, "PUT", 2, Requests::Always});
    };
    beginRun();
    const QByteArray content = bytes(6 * Part);
    const auto task = addUpload(put("film.bin", content));
    ASSERT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_TRUE(service.read("film.bin") == content);
    SocketExchange::setTiming({});
}

// An upload fails after three tries. But on a bad line, its address may expire many times while it waits for its turn
// to send. That doesn't count as a try.
TEST_F(UploadTest, AnAddressThatHasExpiredCostsNoTry) {
    SocketExchange::setTiming({60000, 1});
    for (const qint64 size : {Part - 1, Part}) {  // sent as a whole, and as a part
        int requests = 0;
        service.before({{}, "PUT", 1, 90},
                       [&] { ++requests % 2 ? service.dropConnections() : service.expireAddresses(); });
        const QString name = QString("%1.bin").arg(size);
        const QByteArray content = bytes(size);
        const auto task = addUpload(put(name, content));
        ASSERT_EQ(upload(task), 0);
        EXPECT_TRUE(isFinished(task));
        EXPECT_TRUE(service.read(name) == content);
        EXPECT_EQ(requests, 90);
        service.clearFaults();
    }
    // If the service refuses the file from the start, its addresses haven't expired.
    service.forgetRequests();
    service.fail(403, {{}, "PUT", 1, Requests::Always});
    EXPECT_EQ(upload(addUpload(put("refused.bin", bytes(Part, 2)))), result::UrlExpired);
    EXPECT_LT(service.requests("/upload/"), 20);
    SocketExchange::setTiming({});
}

// On a slow line, uploads take turns in the order in which they began. Here, others begin 2 seconds after the film. Then the
// film's first parts have to be sent again.
TEST_F(UploadTest, AFilmKeepsItsPlaceWhenItsAddressesExpire) {
    SocketExchange::setTiming({60000, 1});
    const auto task = addUpload(put("film.bin", bytes(12_MiB)));
    service.before({{}, "PUT"}, [&] {
        QThread::msleep(2500);
        service.expireAddresses();
        service.dropConnections();
    });
    SendTurns& turns = SendTurns::ofProcess();
    const char others[2]{};
    const qint64 now = steadyMs();
    bool areAllSending = true;
    for (qint64 ms = 0; areAllSending || ms < 60'000;
         ms += 250)  // until they take turns, and nothing is decided anew soon
        for (const char& each : others) areAllSending = turns.maySend(&each, now + 2000, 1, 1_GiB - ms, 10, now + ms);
    const QDeadlineTimer soon(20'000);
    EXPECT_EQ(upload(task), 0);
    EXPECT_FALSE(soon.hasExpired());
    for (const char& each : others) turns.leave(&each);
    SocketExchange::setTiming({});
}

TEST_F(UploadTest, AnUploadThatCannotGoOnStartsOver) {
    const auto touch = [](const QString& path) {  // changes the modification time, but no content
        QFile file(path);
        file.open(QIODevice::ReadWrite);
        file.setFileTime(QDateTime::currentDateTime().addSecs(-100), QFileDevice::FileModificationTime);
    };
    struct Case {
        const char* name;
        std::function<void(const QString& path)> change;
        bool goesOn;
    };
    const QByteArray other = bytes(6 * Part, 2), longer = bytes(6 * Part + 3, 3);
    for (const Case& c : std::vector<Case>{{"touched", touch, true},
                                           {"changed", [&](const QString& path) { writeFile(path, other); }, false},
                                           {"grown", [&](const QString& path) { writeFile(path, longer); }, false},
                                           {"forgotten", [&](const QString&) { service.forgetUploads(); }, false}}) {
        SCOPED_TRACE(c.name);
        const QString path = put(c.name, bytes(6 * Part));
        const auto task = addUpload(path);
        const int confirmed = uploadSomeParts(task);
        ASSERT_GE(confirmed, 1);
        c.change(path);
        startAgain(task);
        EXPECT_EQ(upload(task), 0);
        EXPECT_TRUE(isFinished(task));
        QFile file(path);
        file.open(QIODevice::ReadOnly);
        EXPECT_TRUE(service.read(c.name) == file.readAll());
        if (c.goesOn)
            EXPECT_EQ(sentParts(), 6 - confirmed);
        else
            EXPECT_GE(sentParts(), 6);
        service.drive().remove(c.name);
    }
    EXPECT_TRUE(service.tree().empty());
}

TEST_F(UploadTest, AFileThatHasGrownWhileItWaitedIsRequestedLikeAnyOther) {
    const auto task = addUpload(put("a.txt", "text"));
    writeFile(task->getlocalPath(), "longer text");
    service.refuse("1000001", {"/file/create", {}, 1, Requests::Always});  // an error that ends all tries
    EXPECT_EQ(upload(task), 1000001);
    EXPECT_EQ(service.requests("/file/create"), 1);
    service.clearFaults();
    service.endLogins();
    writeFile(task->getlocalPath(), "even longer text");
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "even longer text");
}

// The service has the content already, so it makes the file at once. The local file changes before the answer arrives.
TEST_F(UploadTest, AChangeAfterTheServiceHasMadeTheFileMakesNoSecondOne) {
    service.put("there.txt", "known");
    service.slow(2000, {"/file/create"});
    const QString path = put("copy.txt", "known");
    const auto task = addUpload(path);
    std::thread person([&] {
        EXPECT_TRUE(eventually([&] { return service.drive().has("copy.txt"); }));
        // The hash is stored before the request is sent, in case the process ends now.
        EXPECT_FALSE(task.staticCast<CloudFile>()->getHASH().isEmpty());
        writeFile(path, "changed");
    });
    EXPECT_EQ(upload(task), result::FileChanged);
    person.join();
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("copy.txt"), "changed");
    EXPECT_EQ(service.tree().size(), 2u);
}

// The service makes the file, but the answer gets lost. Then the local file changes.
TEST_F(UploadTest, AChangeAfterALostAnswerMakesNoSecondFile) {
    service.put("there.txt", "known");
    for (const bool isInBatch : {false, true}) {
        SCOPED_TRACE(isInBatch);
        const QString name = isInBatch ? "batch.txt" : "single.txt", path = put(name, "known");
        const auto task = addUpload(path);
        hearNothingOf(isInBatch ? "/file/batchCreate" : "/file/create");
        if (isInBatch) {
            CloudDiskPDSManager::Files files{task}, succeeded, failed;
            EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
        } else {
            EXPECT_NE(upload(task), 0);
            startAgain(task);
        }
        ASSERT_TRUE(service.drive().has(name));
        service.clearFaults();
        writeFile(path, "changed " + name.toUtf8());
        EXPECT_EQ(upload(task), 0);
        EXPECT_TRUE(isFinished(task));
        EXPECT_EQ(service.read(name), "changed " + name.toUtf8());
    }
    EXPECT_EQ(service.tree().size(), 3u);
}

// The name is taken, so the service stores the file as "name(1)". A repeated request wouldn't find that file, and would
// create a "name(2)".
TEST_F(UploadTest, ALostAnswerMakesNoSecondFileWhenTheNameIsTaken) {
    service.put("there.txt", "known");
    enum Way { Lost, PageOfAGateway, LookedForInVain, InBatch };
    for (const Way way : {Lost, PageOfAGateway, LookedForInVain, InBatch}) {
        SCOPED_TRACE(way);
        const QString name = QString::number(way);
        service.put(name, "other");
        const auto task = addUpload(put(name, "known"));
        const Requests first{way == InBatch ? "/file/batchCreate" : "/file/create", {}, 1, 1};
        way == PageOfAGateway ? service.replaceAnswer(504, "<html>Gateway Time-out</html>", first)
                              : service.loseAnswer(first);
        if (way == InBatch) {
            CloudDiskPDSManager::Files files{task}, succeeded, failed;
            EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
        }
        if (way == LookedForInVain) {
            service.fail(503, {"/file/list", {}, 1, Requests::Always});
            EXPECT_NE(upload(task), 0);
            service.clearFaults();
            startAgain(task);
        }
        EXPECT_EQ(upload(task), 0);
        EXPECT_EQ(task->status, STATUS_UP_FINISH);
        EXPECT_EQ(task->getsid(), service.drive().id(name + "(1)"));
        EXPECT_FALSE(service.drive().has(name + "(2)"));
    }
}

// Two files were requested a minute ago. The service has created only one of them, as "lost(1)", and its answer got lost.
// So that one must be searched for, while the other is created together with further files.
TEST_F(UploadTest, ABatchLeavesOutWhatAnEarlierOneHasCreated) {
    service.put("there.txt", "known");
    CloudDiskPDSManager::Files files, succeeded, failed;
    for (const QString name : {"lost", "missing"}) {
        service.put(name, "other");
        files.append(addUpload(put(name, "known")));
        const Requests batch{"/file/batchCreate", {}, 1, Requests::Always};
        name == "lost" ? service.loseAnswer(batch) : service.fail(503, batch);
        CloudDiskPDSManager::Files one{files.last()};
        EXPECT_NE(disk().uploadBatchCreateFiles(one, succeeded, failed), 0);
        service.clearFaults();
        files.last()->askedAt -= 60;
    }
    EXPECT_EQ(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    EXPECT_EQ(succeeded, CloudDiskPDSManager::Files{files[1]});
    EXPECT_EQ(upload(files[0]), 0);
    EXPECT_EQ(files[0]->getsid(), service.drive().id("lost(1)"));
    EXPECT_FALSE(service.drive().has("lost(2)"));
}

// Hundreds of files have come into the folder since these uploads were requested in vain. The first batch has them listed,
// the others only what is new since then. So they also see what the service has created late.
TEST_F(UploadTest, ABatchListsOnlyWhatIsNewSinceTheLastOne) {
    const CloudDiskPDSManager::Files files{addUpload(put("first", "1")), addUpload(put("newest", "2")),
                                           addUpload(put("late", "3"))};
    const auto create = [](const CloudFileBasePtr& file) {
        CloudDiskPDSManager::Files one{file}, succeeded, failed;
        disk().uploadBatchCreateFiles(one, succeeded, failed);
        return !succeeded.isEmpty();
    };
    const auto putOlder = [&](const QString& name, const QByteArray& content, int seconds = 25) {
        service.put(name, content);
        service.drive().makeOlder(name, seconds);
    };
    service.fail(503, {"/file/batchCreate", {}, 1, Requests::Always});
    for (const CloudFileBasePtr& file : files) {
        EXPECT_FALSE(create(file));
        file->askedAt -= 60;
    }
    service.clearFaults();
    for (int i = 0; i < 300; ++i) putOlder(QString::number(i), "other", 50 - i / 15);
    EXPECT_TRUE(create(files[0]));

    putOlder("late", "3");
    for (int i = 300; i < 420; ++i) putOlder(QString::number(i), "other");
    // This upload was requested after all these files had come. Its search must not hide "late", which is on the second
    // page of the list.
    files[1]->askedAt += 60;
    service.put("newest", "2");
    service.forgetRequests();
    create(files[1]);
    EXPECT_EQ(service.requests("/file/list"), 2);
    service.forgetRequests();
    EXPECT_FALSE(create(files[2]));
    EXPECT_EQ(service.requests("/file/list"), 1);
    EXPECT_EQ(service.requests("/file/batchCreate"), 0);
}

// The service tells the time of a file in whole seconds. Within one second, the newest file needn't be the first one.
TEST_F(UploadTest, ABatchSeesWhatHasComeInTheSecondOfTheLastList) {
    const CloudDiskPDSManager::Files files{addUpload(put("first", "1")), addUpload(put("late", "2"))};
    const auto create = [](const CloudFileBasePtr& file) {
        CloudDiskPDSManager::Files one{file}, succeeded, failed;
        disk().uploadBatchCreateFiles(one, succeeded, failed);
        return !succeeded.isEmpty();
    };
    service.fail(503, {"/file/batchCreate", {}, 1, Requests::Always});
    for (const CloudFileBasePtr& file : files) {
        EXPECT_FALSE(create(file));
        file->askedAt -= 60;
    }
    service.clearFaults();
    const auto now = [] { return QDateTime::currentMSecsSinceEpoch(); };
    const qint64 begun = now();
    for (int i = 0; i < 50; ++i) service.put(QString::number(i), "other");
    EXPECT_TRUE(create(files[0]));
    // This file gets the second of the others, but is listed below them.
    ASSERT_TRUE(eventually([&] { return now() % 1000 < begun % 1000; }));
    service.put("late", "2");
    service.drive().makeOlder("late", now() / 1000 - begun / 1000);
    EXPECT_FALSE(create(files[1]));
}

// Each search takes up to a minute and a half while the service is away. So after the first one, the batch doesn't try the
// other folders.
TEST_F(UploadTest, ABatchSearchesNoFurtherFolderWhileTheServiceIsAway) {
    CloudDiskPDSManager::Files files, succeeded, failed;
    for (const QString name : {"a", "b", "c"}) {
        service.put(name + "/there", "text");
        files.append(addUpload(put(name, name.toUtf8())));
        files.last()->setpsid(service.drive().id(name));
    }
    service.loseAnswer({"/file/batchCreate"});
    EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    service.loseAnswer({"/file/list", {}, 1, Requests::Always});
    service.forgetRequests();
    const Patience patience([] { return false; });
    EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    EXPECT_EQ(service.requests("/file/list"), Patience::Tries);
}

// Before a batch, the library may have to search for minutes for what an earlier one has created. Meanwhile the user
// stops one of the files.
TEST_F(UploadTest, ABatchCreatesNoFileThatWasStoppedDuringTheSearch) {
    CloudDiskPDSManager::Files files{addUpload(put("stopped", "1")), addUpload(put("wanted", "2"))}, succeeded, failed;
    service.fail(503, {"/file/batchCreate", {}, 1, Requests::Always});
    EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    service.clearFaults();
    service.before({"/file/list"}, [&] { cache().book().stop({files[0]->getlsid()}); });
    EXPECT_EQ(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    EXPECT_EQ(succeeded, CloudDiskPDSManager::Files{files[1]});
}

// The task belongs to another drive. Its businessType is wrong, because pages may write any space there. So the upload
// has to ask the drive's spaceOf().
TEST_F(UploadTest, ATaskOfAnotherDriveMakesNoSecondFile) {
    struct OtherDrive : FlatStore {
        int spaceOf(const CloudFileBase&) const override { return PersonalPds; }
    } drive;
    const auto client = CloudNetFactory::pdsCreate(Cloud::Account, PersonalPds, {});
    service.put("there.txt", "known");
    const auto task = addUpload(put("a.txt", "known"));
    cache().deleteDB(task->id);
    task->businessType = GroupSpace;
    const QString key = drive.add(task);
    const auto upload = [&] {
        const TaskRunPtr run = TaskRun::take(drive, key);
        if (!run || !run->begin()) return Ending::Over;
        PdsUpload way(run, task.staticCast<CloudFile>(), client, {});
        qint64 code = way.go();
        if (code == task::Ok && !way.isAtService()) code = client->uploadComplete(way.response(), PersonalPds);
        return run->end(code);
    };
    hearNothingOf("/file/create");
    EXPECT_EQ(upload(), Ending::Failed);
    service.clearFaults();
    writeFile(task->getlocalPath(), "changed");
    drive.book().start({key});
    EXPECT_EQ(upload(), Ending::Finished);
    EXPECT_EQ(service.read("a.txt"), "changed");
    EXPECT_EQ(task->getsid(), service.drive().id("a.txt"));
    EXPECT_EQ(service.tree().size(), 2u);
    drive.check();
}

// The first upload has made the file, but its answer got lost. The second upload finds the same content there and uses
// this file. So the first one must not replace it.
TEST_F(UploadTest, AChangedFileReplacesNoneOfAnotherUpload) {
    service.put("there.txt", "known");
    const auto one = addUpload(put("one/a.txt", "known")), two = addUpload(put("two/a.txt", "known"));
    hearNothingOf("/file/create");
    EXPECT_NE(upload(one), 0);
    service.clearFaults();
    EXPECT_EQ(upload(two), 0);
    writeFile(one->getlocalPath(), "changed");
    startAgain(one);
    EXPECT_EQ(upload(one), 0);
    EXPECT_TRUE(isFinished(one));
    EXPECT_EQ(service.read("a.txt"), "known");
    EXPECT_EQ(service.read("a(1).txt"), "changed");
}

// The service refuses the upload. Then another client uploads the same file, which our next try mustn't replace.
TEST_F(UploadTest, AChangedFileReplacesNoneThatWasNotMadeForIt) {
    const auto task = addUpload(put("a.txt", "known"));
    service.refuse("1909019999", {"/file/create", {}, 1, Requests::Always});
    EXPECT_NE(upload(task), 0);
    service.clearFaults();
    service.put("a.txt", "known");
    writeFile(task->getlocalPath(), "changed");
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "known");
    EXPECT_EQ(service.read("a(1).txt"), "changed");
}

TEST_F(UploadTest, WhatTheServiceHasIsNotSent) {
    service.put("there.txt", "known");
    const auto copy = addUpload(put("copy.txt", "known")), same = addUpload(put("there.txt", "known"));
    EXPECT_EQ(upload(copy), task::RapidUpload);
    EXPECT_EQ(upload(same), 0);
    EXPECT_EQ(copy->status, STATUS_UP_FINISH);
    EXPECT_EQ(copy->status2, STAGE_RAPID);
    EXPECT_EQ(same->status, STATUS_UP_FINISH);
    EXPECT_EQ(same->status2, STAGE_DONE);
    EXPECT_EQ(service.requests("complete"), 0);
    EXPECT_EQ(service.tree().size(), 2u);
}

// The service had the content already, but the process ended before the task was finished. Now the local file has
// changed, and the next start has to upload it.
TEST_F(UploadTest, WhatWasSavedSinceTheServiceHadTheContentIsUploaded) {
    service.put("there.txt", "known");
    CloudDiskPDSManager::Files files{addUpload(put("a.txt", "known"))}, succeeded, failed;
    {
        const TaskRunPtr run = TaskRun::take(files[0]->getlsid());
        ASSERT_TRUE(run->begin());
        EXPECT_EQ(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
        run->giveBack();
    }
    ASSERT_EQ(files[0]->status2, STAGE_RAPID);
    writeFile(files[0]->getlocalPath(), "changed");
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    const auto task = cache().at(files[0]->getlsid());
    startAgain(task);
    TaskProcessThread(TaskProcessThread::Uploads).excUpHandle(task);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "changed");
}

TEST_F(UploadTest, LostCompletionIsReportedAgainWithoutSendingAnything) {
    const auto task = addUpload(put("a.bin", bytes(2 * Part)));
    service.loseAnswer({"/file/complete", {}, 1, Patience::Tries});
    EXPECT_EQ(upload(task), 0);
    ASSERT_TRUE(eventually([&] { return task->status == STATUS_UP_PAUSE; }));
    EXPECT_NE(task->error, 0);
    service.forgetRequests();
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(sentParts(), 0);
    EXPECT_EQ(service.tree().size(), 1u);
}

// The service completes an upload only now, because a killed process had still asked for that. Meanwhile it takes no
// bytes for this upload. So the library asks whether the file is complete. If it isn't, the upload goes on.
TEST_F(UploadTest, AnUploadThatIsCompletedLateIsntSentAgain) {
    SocketExchange::setTiming({60000, 1});
    SliceTiming::set({5, 20, 1, 1});
    for (const qint64 size : {qint64(100), Part}) {
        for (const bool hasBytes : {true, false}) {
            const QString name = QString("%1%2").arg(size).arg(hasBytes ? "" : "lacking");
            SCOPED_TRACE(name.toStdString());
            CloudFileBasePtr task = addUpload(put(name, bytes(size, hasBytes)));
            const Requests all{{}, "PUT", 1, Requests::Always};
            hasBytes ? service.loseAnswer(all) : service.fail(503, all);
            EXPECT_NE(upload(task), 0);
            service.clearFaults();
            cache().clearAll();
            cache().refreshAccount(User, Cloud::Account);
            task = cache().at(task->getlsid());
            startAgain(task);
            service.forgetRequests();
            service.fail(404, {{}, "PUT", 1, hasBytes ? Requests::Always : 1});
            EXPECT_EQ(upload(task), 0);
            EXPECT_TRUE(isFinished(task));
            service.clearFaults();
            EXPECT_EQ(service.requests("/file/create"), 0);
            EXPECT_TRUE(service.read(name) == bytes(size, hasBytes));
        }
    }
    EXPECT_EQ(service.tree().size(), 4u);
    SliceTiming::set({});
    SocketExchange::setTiming({});
}

// The answer that the file is complete gets lost. Then another device changes the file, and this change has to stay.
TEST_F(UploadTest, AnotherDevicesVersionStaysAfterALostCompletion) {
    for (const auto& [size, isChanged] : {std::pair(qint64(100), false), {2 * Part, false}, {qint64(100), true}}) {
        SCOPED_TRACE(size);
        const QString name = isChanged ? "changed" : QString("completed%1").arg(size);
        const auto completed = addUpload(put(name, bytes(size, isChanged)));
        service.loseAnswer({"/file/complete", {}, 1, Patience::Tries});
        EXPECT_EQ(upload(completed), 0);
        ASSERT_TRUE(eventually([&] { return completed->status == STATUS_UP_PAUSE; }));
        service.put(name, "other device");
        if (isChanged) writeFile(completed->getlocalPath(), "changed");
        if (size < Part)  // a large file would fail again if two more answers got lost
            for (const char* path : {"/file/complete", "/file/getDownloadUrl"}) service.loseAnswer({path, {}, 1, 1});
        startAgain(completed);
        upload(completed);
        EXPECT_TRUE(isFinished(completed));
        EXPECT_EQ(service.read(name), "other device");
    }
    EXPECT_EQ(service.read("changed(1)"), "changed");
    EXPECT_EQ(service.tree().size(), 4u);
}

// The answer to the first attempt gets lost, and the local file changes. The second attempt finds the old content at
// the service, but fails to replace it. Then another device changes the file there, and this change has to stay.
TEST_F(UploadTest, AFileThatWasFoundIsLookedAtAgain) {
    service.put("there.txt", "known");
    const auto task = addUpload(put("a.txt", "known"));
    hearNothingOf("/file/create");
    EXPECT_NE(upload(task), 0);
    service.clearFaults();
    writeFile(task->getlocalPath(), "changed");
    service.fail(503, {"/file/create", {}, 1, Requests::Always});
    startAgain(task);
    EXPECT_NE(upload(task), 0);
    service.clearFaults();
    service.put("a.txt", "other device");
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "other device");
    EXPECT_EQ(service.read("a(1).txt"), "changed");
}

TEST_F(UploadTest, RefusedCompletionStartsOverUnderTheSameName) {
    const auto task = addUpload(put("a.txt", "text"));
    service.refuse("00009999", {"/file/complete", {}, 1, Patience::Tries});
    EXPECT_EQ(upload(task), 0);
    ASSERT_TRUE(eventually([&] { return task->status == STATUS_UP_PAUSE; }));
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "text");
    EXPECT_EQ(service.tree().size(), 1u);
}

TEST_F(UploadTest, AnEndedLoginIsRenewedOnTheWay) {
    const auto task = addUpload(put("a.bin", bytes(2 * Part)));
    service.endLogins();
    service.slow(10_MiB, {{}, "PUT", 1, Requests::Always});
    auto code = std::async(std::launch::async, [&] { return upload(task); });
    ASSERT_TRUE(eventually([&] { return service.requests("/file/create") == 2; }));
    service.endLogins();  // while the parts are sent, so that the completion needs a new login
    EXPECT_EQ(code.get(), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.tree().size(), 1u);
}

TEST_F(UploadTest, AnUploadThatBeginsOnAFullDiskGetsItsRowLater) {
    std::optional<FullDisk> disk;
    service.before({"/file/create"}, [&] { disk.emplace(); });
    const auto task = addUpload(put("a.txt", "text"));
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(disk && isFinished(task));
    disk.reset();
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(cache().at(task->getlsid())->getsid(), service.drive().id("a.txt"));
}

// The local disk is full, so the new upload's parts can't be stored. The database still has those of the older content.
TEST_F(UploadTest, NoneThatBeganOnAFullDiskGoesOnFromOlderParts) {
    const auto task = addUpload(put("a.bin", bytes(6 * Part)));
    ASSERT_GE(uploadSomeParts(task), 1);
    const QByteArray changed = bytes(6 * Part, 2);
    writeFile(task->getlocalPath(), changed);
    service.slow(2000, {"/file/create", {}, 1, Requests::Always});
    service.fail(503, {{}, "PUT", 1, Requests::Always});
    startAgain(task);
    auto code = std::async(std::launch::async, [&] { return upload(task); });
    const auto isCreated = [&] {
        return service.requests("/file/create") && service.seen("/file/create").last().status;
    };
    EXPECT_TRUE(eventually(isCreated));
    {
        const FullDisk full;  // the service's answer arrives only now
        EXPECT_TRUE(eventually([&] { return service.seen().last().method == "PUT"; }));
        cache().book().pause({task->getlsid()});
        EXPECT_EQ(code.get(), task::StopRequested);
    }
    service.clearFaults();
    startAgain(task);
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_TRUE(service.read("a.bin") == changed);
}

// A worker may still change the stage of a stopped file before it notices the stop. So the row has to be written again
// when the run ends.
TEST_F(UploadTest, AStoppedFileIsTheSameAfterARestart) {
    const auto task = addUpload(put("a.txt", "text"));
    const TaskRunPtr run = TaskRun::take(task->getlsid());
    cache().book().stop({task->getlsid()});
    cache().rows().flush();
    task->status2 = STAGE_HASHING;
    run->end(task::StopRequested);
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(cache().at(task->getlsid())->status2, STAGE_HASHING);
}

TEST_F(UploadTest, FailuresTellTheirCode) {
    EXPECT_EQ(disk().uploadEx({}, {}), task::Failed);
    EXPECT_EQ(disk().uploadEx("unknown", {}), task::Failed);
    const auto gone = addUpload(put("gone.txt", "text"));
    QFile::remove(gone->getlocalPath());
    EXPECT_EQ(upload(gone), result::FileMissing);
    EXPECT_EQ(gone->status, STATUS_UP_PAUSE);
    EXPECT_EQ(gone->error, result::FileMissing);
    const auto held = addUpload(put("held.txt", "text"));
    cache().book().pause({held->getlsid()});
    EXPECT_EQ(upload(held), task::StopRequested);
    EXPECT_EQ(service.requests("/file/create"), 0);
}

// Another user who may write to our folder could put a link there, and so make us upload a file that they can't read.
TEST_F(UploadTest, NoneFollowsALinkOfAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give links away";
    constexpr uid_t Somebody = 12345;
    const struct {
        const char *link, *file;
        qint64 size;
        bool isOwn;
    } cases[] = {{"a/small", "a/small", 100, false},
                 {"b/large", "b/large", 2_MiB, false},
                 {"c/folder", "c/folder/small", 100, false},
                 {"d/folder", "d/folder/large", 2_MiB, false},
                 {"e/own", "e/own", 100, true},
                 {"f/folder", "f/folder/its", 2_MiB, true}};
    for (const auto& [link, file, size, isOwn] : cases) {
        const auto task = addUpload(put(file, bytes(size)));
        const QByteArray secret = bytes(size, 2);
        put(QString("secret/") + file, secret);
        const QString place = dir.filePath(link);
        ASSERT_TRUE(QDir().rename(place, place + " before") &&
                    QFile::link(dir.filePath(QString("secret/") + link), place));
        ASSERT_EQ(lchown(QFile::encodeName(place).constData(), isOwn ? geteuid() : Somebody, gid_t(-1)), 0);
        service.forgetRequests();
        const qint64 code = isOwn ? qint64(0) : result::NoPermission;
        EXPECT_EQ(upload(task), code) << file;
        EXPECT_EQ(task->error, code) << file;
        EXPECT_EQ(service.requests("/file/create"), int(isOwn)) << file;
        EXPECT_TRUE(!isOwn || (isFinished(task) && service.read(task->getname()) == secret)) << file;
    }
}

// ---- several files in one request ----

TEST_F(UploadTest, BatchTellsFoundFromLeftOut) {
    service.put("there.txt", "known");
    CloudDiskPDSManager::Files files, succeeded, failed;
    std::vector<TaskRunPtr> runs;
    for (const auto& [name, text] : {std::pair("a.txt", "aa"), {"b.txt", "bb"}, {"c.txt", "known"}}) {
        files.append(addUpload(put(name, text)));
        runs.push_back(TaskRun::take(files.last()->getlsid()));
        runs.back()->begin();
    }
    service.leaveOut(2, {"/file/batchCreate"});
    EXPECT_EQ(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
    EXPECT_EQ(succeeded, (CloudDiskPDSManager::Files{files[0], files[2]}));
    EXPECT_EQ(failed, (CloudDiskPDSManager::Files{files[1]}));
    EXPECT_EQ(files[2]->status2, STAGE_RAPID);
    EXPECT_EQ(files[2]->status, STATUS_UP_RUN);  // finished only when its run ends
    EXPECT_EQ(runs[2]->end(0), Ending::Finished);

    service.forgetRequests();
    for (int i : {0, 1}) {
        runs[size_t(i)]->giveBack();
        EXPECT_EQ(upload(files[i]), 0);
        EXPECT_TRUE(isFinished(files[i]));
    }
    EXPECT_EQ(service.requests("/file/create"), 1);  // for b.txt: the batch has created a.txt already
    EXPECT_EQ(service.requests("/file/getUploadUrl"), 0);
    EXPECT_EQ(service.read("a.txt") + service.read("b.txt"), "aabb");
}

// A host may create the files of several tasks itself, by CloudPDSNet. After a restart, the tasks still have to know
// these files.
TEST_F(UploadTest, WhatAHostCreatesForTheTasksThemselvesIsStillKnownAfterARestart) {
    service.put("there.txt", "known");
    service.put("old.txt", "old");
    const auto fresh = addUpload(put("new.txt", "new")), known = addUpload(put("copy.txt", "known")),
               newer = addUpload(put("old.txt", "newer")), stopped = addUpload(put("stopped.txt", "known"));
    newer->setsid(service.drive().id("old.txt"));
    cache().book().stop({stopped->getlsid()});
    CloudDiskPDSManager::Files files{fresh, known, newer, stopped}, created, failed;
    ASSERT_EQ(CloudPDSNet(Cloud::Account).uploadBatchCreateFiles(files, created, failed), 0);
    EXPECT_EQ(created, files);
    EXPECT_EQ(task::state(stopped->status), task::State::Stopped) << "it doesn't come back into the list";
    files.removeLast();
    const QJsonDocument asked = QJsonDocument::fromJson(service.seen("/file/batchCreate").last().body);
    EXPECT_FALSE(asked["subRequestList"][0]["body"].toObject().contains("fileId"));
    EXPECT_EQ(asked["subRequestList"][2]["body"]["fileId"], newer->getsid()) << "it replaces that one";

    cache().rows().flush();
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    for (const CloudFileBasePtr& before : qAsConst(files)) {
        const auto now = cache().at(before->getlsid()).dynamicCast<CloudFile>();
        ASSERT_TRUE(now && now != before);
        const auto was = before.staticCast<CloudFile>();
        EXPECT_FALSE(now->getsid().isEmpty());
        EXPECT_EQ(now->getsid() + now->gettaskId() + now->gettransferUrl() + now->getHASH(),
                  was->getsid() + was->gettaskId() + was->gettransferUrl() + was->getHASH());
        EXPECT_EQ(now->status == STATUS_UP_FINISH, before == known) << "its content was there";
    }
}

}  // namespace
