// Transfers with families and groups that use the classic API.
#include <sys/fsuid.h>
#include <unistd.h>
#include <QJsonDocument>
#include <QJsonObject>
#include <QThread>
#include <future>
#include <optional>

#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "cache/sameness.h"
#include "disk/clouddiskmanager.h"
#include "disk/taskfacts.h"
#include "disktest.h"
#include "platform/filetruth.h"
#include "tests/platform/fulldisk.h"
#include "transfer/sliceplan.h"
#include "transfer/socketexchange.h"

namespace {

class ClassicTransfersTest : public DiskTest, public ::testing::WithParamInterface<int> {
protected:
    ClassicTransfersTest() { SocketExchange::setTiming({60000, 1}); }

    static CloudDiskManager& classic() { return *CloudDiskManager::instance(); }

    Drive space() { return GetParam() == FamilySpace ? service.family("Home") : service.group("Hikers"); }
    QString spaceId() const { return GetParam() == FamilySpace ? service.familyId("Home") : service.groupId("Hikers"); }

    CloudFileBasePtr addShared(const QString& path, const CloudFileBasePtr& above = {}) {
        space();  // the first call creates the space
        const auto task = addUpload(path, above);
        task->businessType = GetParam();
        task->setbusinessRootSid(spaceId());
        if (above)
            task->setserverParentPath(above->getserverFilePath());
        else
            task->setpsid(GetParam() == GroupSpace ? spaceId() : QString(Root));
        using Db = CloudDiskDb;
        cache().rows().now({{task, {Db::businessType, Db::businessRootSid, Db::psid, Db::serverParentPath}}});
        return task;
    }
    CloudFileBasePtr want(const QString& name, qint64 size) {
        const auto task = newDownload(space().id(name), name);
        task->size = size;
        task->businessType = GetParam();
        task->setbusinessRootSid(spaceId());
        EXPECT_EQ(cache().add(task, true, true), 0);
        return task;
    }
    qint64 upload(const CloudFileBasePtr& task) { return classic().uploadEx(task->getlsid(), {}); }
    // Lets the service say that it has all bytes, but that the upload isn't complete. `answers`: how many times.
    void keepOpen(const CloudFileBasePtr& task, int answers) {
        const QByteArray open = R"({"result":{"resultCode":"0"},"uploadTaskInfos":[{"taskID":")" +
                                task.staticCast<CloudFile>()->gettaskId().toUtf8() +
                                R"(","uploadURL":"https://127.0.0.1/","fileUploadInfos":[{"pgs":")" +
                                QByteArray::number(task->size) + R"("}]}]})";
        service.replaceAnswer(200, open, {"getSyncUploadTaskInfo", {}, 1, answers});
    }

    // Uploads a whole file, but the answer to its last bytes gets lost.
    CloudFileBasePtr uploadWithoutAnswer(const QString& name) {
        const auto task = addShared(put(name, "text of " + name.toUtf8()));
        service.loseAnswer({"/upload/", "POST", 1, 1});
        service.fail(500, {"getSyncUploadTaskInfo", {}, 1, Requests::Always});
        EXPECT_NE(upload(task), 0);
        service.clearFaults();
        return task;
    }

    static QByteArray bytes(qint64 size, quint32 state = 1) {
        QByteArray made(int(size), Qt::Uninitialized);
        for (char& byte : made) byte = char((state = state * 1664525 + 1013904223) >> 24);
        return made;
    }
};

TEST_P(ClassicTransfersTest, FilesOfAnySizeAreUploadedAndEndAMomentLater) {
    QVector<CloudFileBasePtr> tasks;
    for (const qint64 size : {qint64(0), qint64(1), 3_MiB}) {
        const QString name = QString("%1.bin").arg(size);
        tasks.append(addShared(put(name, bytes(size))));
        EXPECT_EQ(upload(tasks.last()), 0) << size;
        EXPECT_TRUE(space().read(name) == bytes(size)) << size;
    }
    for (const auto& task : tasks) {
        EXPECT_TRUE(isFinished(task));
        EXPECT_EQ(task->getsid(), space().id(task->getname()));
    }
}

// If the file has changed meanwhile, the upload begins again. If the change can't be seen by the file's stamp, the
// service refuses the mixed content by its digest.
TEST_P(ClassicTransfersTest, GoesOnFromTheServicesCount) {
    constexpr qint64 Size = 16_MiB;  // more than the connection's buffers hold
    for (const QString name : {"same.bin", "changed.bin", "secretly changed.bin"}) {
        SCOPED_TRACE(name.toStdString());
        const bool isChanged = name != "same.bin";
        const QByteArray content = bytes(Size, quint32(name.size()));
        auto task = addShared(put(name, content));
        service.stallAfter(2_MiB);
        auto code = std::async(std::launch::async, [&] { return upload(task); });
        EXPECT_TRUE(eventually([&] { return service.connectionsEnded() == 1; }));
        cache().book().pause({task->getlsid()});
        EXPECT_EQ(code.get(), task::StopRequested);
        service.clearFaults();
        cache().clearAll();
        cache().refreshAccount(User, Cloud::Account);
        task = cache().at(task->getlsid());
        ASSERT_TRUE(task);
        const QByteArray newer = isChanged ? bytes(Size, quint32(name.size()) + 1) : content;
        if (isChanged) writeFile(task->getlocalPath(), newer);
        if (name == "secretly changed.bin")
            same::noteStamp(*task.staticCast<CloudFile>(), fileStamp(task->getlocalPath()));
        startAgain(task);
        service.forgetRequests();
        EXPECT_EQ(upload(task), 0);
        EXPECT_EQ(task.staticCast<CloudFile>()->transferStartSize == 0, isChanged);
        EXPECT_TRUE(isFinished(task));
        EXPECT_TRUE(space().read(name) == newer);
    }
    EXPECT_EQ(space().tree().size(), 3u);
}

TEST_P(ClassicTransfersTest, AFileThatBecomesShorterMeanwhileIsSentAgain) {
    const auto task = addShared(put("film.bin", bytes(16_MiB)));
    service.before({"/upload/", "POST"}, [&] {
        QThread::msleep(200);  // until the client has filled the connection's buffers
        QFile::resize(task->getlocalPath(), 1_MiB);
    });
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(space().read("film.bin") == bytes(1_MiB));
    EXPECT_EQ(space().tree().size(), 1u);
}

TEST_P(ClassicTransfersTest, AnUploadCanGoOnAfterItsDiskWasTakenOut) {
    const auto task = addShared(put("film.bin", bytes(16_MiB)));
    service.before({"/upload/", "POST"}, [&] {
        QThread::msleep(200);  // until the client has filled the connection's buffers
        const QString away = task->getlocalPath() + ".away";
        QFile::rename(task->getlocalPath(), away);
        QFile::resize(away, 0);  // so that the rest can't be read
    });
    EXPECT_EQ(upload(task), result::FileMissing);
    EXPECT_NE(task.staticCast<CloudFile>()->gettransferUrl(), "");
}

// Reading a large file for its digest takes minutes. If it is paused meanwhile, nothing may be sent.
TEST_P(ClassicTransfersTest, AStopIsNoticedWhileAFileIsRead) {
    const QString path = put("large.bin", "x");
    ASSERT_TRUE(QFile::resize(path, 100_GiB));
    const auto task = addShared(path);
    service.forgetRequests();
    auto code = std::async(std::launch::async, [&] { return upload(task); });
    EXPECT_TRUE(eventually([&] { return task->status2 == STAGE_HASHING; }));
    cache().book().pause({task->getlsid()});
    EXPECT_EQ(code.get(), task::StopRequested);
    EXPECT_EQ(service.requests("Upload"), 0);
}

TEST_P(ClassicTransfersTest, AFileWithoutReadPermissionIsNotReportedAsDamaged) {
    const QString path = put("closed.txt", "text");
    const auto task = addShared(path);
    ASSERT_TRUE(QFile::setPermissions(path, {}));
    // Below, the thread changes its user but not its group. So the group has to be able to enter the folder.
    const QString folder = QFileInfo(path).path();
    ASSERT_TRUE(QFile::setPermissions(folder, QFile::permissions(folder) | QFile::ExeGroup));
    if (geteuid() == 0) setfsuid(65534);  // because root may read every file
    const qint64 code = upload(task);
    setfsuid(geteuid());
    EXPECT_EQ(code, task::NoPermission);
}

// The answer to the last bytes got lost, and the process ended before it could ask whether they had arrived. In the
// second case, the row even lacks the upload's id.
TEST_P(ClassicTransfersTest, WhatHasArrivedIsNotSentTwice) {
    for (const QString name : {"named.txt", "offered.txt"}) {
        SCOPED_TRACE(name.toStdString());
        const auto task = uploadWithoutAnswer(name);
        if (name == "offered.txt")
            keepFacts(cache(), task,
                      {{CloudDiskDb::taskId, {}}, {CloudDiskDb::sid, {}}, {CloudDiskDb::transferUrl, {}}});
        cache().clearAll();
        cache().refreshAccount(User, Cloud::Account);
        const auto again = cache().at(task->getlsid());
        ASSERT_TRUE(again);
        startAgain(again);
        service.forgetRequests();
        EXPECT_EQ(upload(again), task::RapidUpload);
        EXPECT_EQ(again->status, STATUS_UP_FINISH);
        EXPECT_EQ(again->getsid(), space().id(name));
        EXPECT_EQ(service.requests("/upload/"), 0);
    }
    EXPECT_EQ(space().tree().size(), 2u);
}

// The service has all bytes, but says that the upload isn't complete: always for listed.txt, twice for late.txt. In
// both cases, the bytes mustn't be sent again.
TEST_P(ClassicTransfersTest, WhatTheServiceHasYetToPutTogetherIsNotSentTwice) {
    for (const bool isListed : {false, true}) {
        const QString name = isListed ? "listed.txt" : "late.txt";
        SCOPED_TRACE(name.toStdString());
        const auto task = uploadWithoutAnswer(name);
        // By a wrong digest, the upload can't find late.txt in the folder. So it has to ask again whether the file is
        // complete. The old askedAt saves time: after a recent request, the search would wait for the file.
        if (!isListed) keepFacts(cache(), task, {{CloudDiskDb::MD5, "that of no file"}, {CloudDiskDb::askedAt, 1}});
        keepOpen(task, isListed ? int(Requests::Always) : 2);
        startAgain(task);
        service.forgetRequests();
        EXPECT_EQ(upload(task), task::RapidUpload);
        EXPECT_EQ(task->getsid(), space().id(name));
        EXPECT_EQ(service.requests("/upload/"), 0);
        service.clearFaults();
    }
    EXPECT_EQ(space().tree().size(), 2u);
}

// Rows and accounts are numbered separately. The number of a row mustn't be taken for that of an account.
TEST_P(ClassicTransfersTest, AFileThatHasArrivedEndsThoughItsRowHasTheNumberOfAnotherUser) {
    const auto task = uploadWithoutAnswer("a.txt");
    MailAccount::remember(task->id, "13900005678");
    startAgain(task);
    EXPECT_EQ(upload(task), task::RapidUpload);
}

// The service says that it has all bytes, but no file appears. Then the bytes have to be sent again.
TEST_P(ClassicTransfersTest, WhatTheServiceStillHasOpenIsNotDone) {
    const auto task = addShared(put("a.txt", "text"));
    service.fail(500, {"/upload/", "POST", 1, Requests::Always});
    EXPECT_NE(upload(task), 0);
    service.clearFaults();
    startAgain(task);
    task->askedAt = 1;  // long ago, so the search for the file doesn't wait
    keepOpen(task, Requests::Always);
    EXPECT_EQ(upload(task), 0);
    EXPECT_EQ(space().read("a.txt"), "text");
}

// The service has the content, so it creates the file at the first request. But its answer to this request is useless.
TEST_P(ClassicTransfersTest, AKnownContentWhoseAnswerIsNonsenseIsThereOnce) {
    const auto nonsense = {std::pair(504, "<html><body>Gateway Time-out</body></html>"),
                           {200, R"({"result":{"resultCode":"0"}})"}};
    for (const auto& [status, words] : nonsense) {
        const QString name = QString::number(status);
        space().put(name, "other");
        service.put("elsewhere", "text " + name.toUtf8());
        const auto task = addShared(put(name, "text " + name.toUtf8()));
        service.replaceAnswer(status, words, {"UploadURL", {}, 1, 1});
        EXPECT_EQ(upload(task), task::RapidUpload);
        EXPECT_EQ(task->getsid(), space().id(name + "(1)"));
    }
    EXPECT_EQ(space().tree().size(), 4u);
}

// The service has the content, so it creates the file at the first request. But its answer gets lost.
TEST_P(ClassicTransfersTest, AKnownContentWhoseAnswerGotLostIsThereOnce) {
    cache().book().shut(Gate::StopDownloads);  // must not stop uploads
    space().put("a.txt", "other");
    service.put("elsewhere.txt", "text");
    auto task = addShared(put("a.txt", "text"));
    service.loseAnswer({"UploadURL", {}, 1, 1});
    EXPECT_EQ(upload(task), task::RapidUpload);
    EXPECT_EQ(space().tree().size(), 2u);
    EXPECT_EQ(space().read("a(1).txt"), "text");
    EXPECT_EQ(task->getsid(), space().id("a(1).txt"));

    // This time the listings fail, too, so only the next start can find the file.
    space().put("b.txt", "other");
    service.put("elsewhere.txt", "more");
    task = addShared(put("b.txt", "more"));
    service.loseAnswer({"UploadURL", {}, 1, 1});
    service.fail(503, {"ontent", {}, 1, Requests::Always});
    EXPECT_NE(upload(task), 0);
    service.clearFaults();
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    task = cache().at(task->getlsid());
    ASSERT_TRUE(task);
    startAgain(task);
    EXPECT_EQ(upload(task), task::RapidUpload);
    EXPECT_EQ(space().tree().size(), 4u);
    EXPECT_EQ(task->getsid(), space().id("b(1).txt"));
    cache().book().open(Gate::StopDownloads);
}

// The answer to an upload's request gets lost while the host logs another user in. That user can't see the space.
TEST_P(ClassicTransfersTest, AFileIsSearchedWithTheLoginOfItsUpload) {
    constexpr char Other[] = "13900005678";
    MailAccount::remember(User, Cloud::Account);
    service.addAccount(Other, Cloud::Password);
    service.put("elsewhere.txt", "text");
    space().put("a.txt", "other");
    const auto task = addShared(put("a.txt", "text"));
    service.before({"UploadURL"}, [&] { logIn(Other); });
    service.loseAnswer({"UploadURL"});
    EXPECT_EQ(upload(task), task::RapidUpload);
    EXPECT_EQ(space().tree().size(), 2u);
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// A minute ago, the answers to all these requests got lost, or the process was killed. Now each upload needs to know
// whether its file is in the long folder.
TEST_P(ClassicTransfersTest, OneListAnswersForAllUploadsThatWait) {
    for (int i = 0; i < 250; ++i) space().put(QString("other%1.txt").arg(i), "other");
    QVector<CloudFileBasePtr> tasks;
    for (int i = 0; i < 12; ++i) {
        const QString name = QString::number(i);
        service.put(name,
                    "text of " + name.toUtf8());  // on the personal disk: the service needs no bytes of this content
        tasks << addShared(put(name, "text of " + name.toUtf8()));
        i % 2 ? service.loseAnswer({"UploadURL"}) : service.fail(503, {"UploadURL", {}, 1, Requests::Always});
        service.fail(503, {"ContentList", {}, 1, Requests::Always});
        EXPECT_NE(upload(tasks.last()), task::RapidUpload);
        service.clearFaults();
        tasks.last()->askedAt -= 60;
        if (i % 2) space().makeOlder(name, 60);
        startAgain(tasks.last());
    }
    service.forgetRequests();
    service.before({"ContentList"}, [&] {
        const auto waits = [](const CloudFileBasePtr& task) { return task->status2 == STAGE_HASHING; };
        EXPECT_TRUE(eventually([&] { return std::all_of(tasks.begin(), tasks.end(), waits); }));
    });
    std::vector<std::future<qint64>> codes;
    for (const CloudFileBasePtr& task : tasks)
        codes.push_back(std::async(std::launch::async, [&] { return upload(task); }));
    for (auto& code : codes) EXPECT_EQ(code.get(), task::RapidUpload);
    EXPECT_LT(service.requests("ContentList"), 3 * tasks.size() / 2);
    EXPECT_EQ(space().tree().size(), 250u + tasks.size());
}

// The service tells a family's music from its other files only by a type: the folder's id and path can be the same.
TEST_P(ClassicTransfersTest, AListOfTheRootDoesntAnswerForTheMusic) {
    space();
    Drive music = GetParam() == FamilySpace ? service.familyPart("Home", "music") : space();
    music.put("song.mp3", "other");
    service.put("elsewhere", "song");
    const auto vain = addShared(put("vain", "text")), song = addShared(put("song.mp3", "song"));
    song->netCatalogType = 113;
    service.fail(503, {"ContentList", {}, 1, Requests::Always});
    service.loseAnswer({"UploadURL"});
    EXPECT_NE(upload(song), task::RapidUpload);
    service.fail(503, {"UploadURL", {}, 1, Requests::Always});
    EXPECT_NE(upload(vain), 0);
    service.clearFaults();
    for (const CloudFileBasePtr& task : {vain, song}) {
        task->askedAt -= 60;
        startAgain(task);
    }
    EXPECT_EQ(upload(vain), 0);
    EXPECT_EQ(upload(song), task::RapidUpload);
    EXPECT_EQ(song->getsid(), music.id("song(1).mp3"));
    EXPECT_FALSE(music.has("song(2).mp3"));
}

// One upload lists the folder for all three over a line that has gone dead. The user pauses another one, and then this.
TEST_P(ClassicTransfersTest, APausedUploadNeitherWaitsForAListNorHoldsItUp) {
    const CloudFileBasePtr tasks[] = {addShared(put("lists", "1")), addShared(put("waits", "2")),
                                      addShared(put("goes on", "3"))};
    for (const char* request : {"UploadURL", "ContentList"}) service.fail(503, {request, {}, 1, Requests::Always});
    for (const CloudFileBasePtr& task : tasks) {
        EXPECT_NE(upload(task), 0);
        task->askedAt -= 60;
        startAgain(task);
    }
    service.clearFaults();
    service.forgetRequests();
    service.stallAfter(0, {"ContentList", {}, 1, Requests::Always});
    std::vector<std::future<qint64>> codes;
    for (const CloudFileBasePtr& task : tasks) {
        codes.push_back(std::async(std::launch::async, [this, task] { return upload(task); }));
        EXPECT_TRUE(eventually([&] { return service.requests("ContentList") > 0 && task->status2 == STAGE_HASHING; }));
    }
    cache().book().pause({tasks[1]->getlsid()});
    EXPECT_TRUE(eventually([&] { return tasks[1]->status == STATUS_UP_PAUSE; }));
    service.clearFaults();
    cache().book().pause({tasks[0]->getlsid()});
    EXPECT_EQ(codes[2].get(), 0);
}

// An old request for this upload has created nothing. A new one creates the file, but the answer gets lost, and the
// process ends. The next start has to find this file.
TEST_P(ClassicTransfersTest, AKnownContentThatIsRequestedOnceMoreMuchLaterIsThereOnce) {
    space().put("a.txt", "other");
    service.put("elsewhere.txt", "text");
    auto task = addShared(put("a.txt", "text"));
    const QByteArray digest = QCryptographicHash::hash("text", QCryptographicHash::Md5).toHex();
    keepFacts(cache(), task, {{CloudDiskDb::MD5, QString(digest)}, {CloudDiskDb::askedAt, 1}}, RowWrite::AtOnce);
    service.loseAnswer({"UploadURL", {}, 1, 1});
    service.fail(503, {"ContentList", {}, 2, Requests::Always});  // only listings after the request fail
    EXPECT_NE(upload(task), task::RapidUpload);
    EXPECT_EQ(space().tree().size(), 2u);
    service.clearFaults();
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    task = cache().at(task->getlsid());
    ASSERT_TRUE(task);
    startAgain(task);
    EXPECT_EQ(upload(task), task::RapidUpload);
    EXPECT_EQ(task->getsid(), space().id("a(1).txt"));
    EXPECT_EQ(space().tree().size(), 2u);
}

// The file's id at the service has to be in the row, in case the process is killed.
TEST_P(ClassicTransfersTest, WhatIsThereAlreadyHasItsIdInTheRow) {
    space().put("there.txt", "text");
    const auto task = addShared(put("again.txt", "text"));
    EXPECT_EQ(upload(task), task::RapidUpload);
    const auto rows = CloudDiskDb::instance()->getDownUpTaskList(
        User, [](const auto&) { return true; }, true);
    EXPECT_EQ(rows.first()->getsid(), space().id("again.txt"));
}

TEST_P(ClassicTransfersTest, AnUploadThatIsGivenUpIsForgottenHereAndThere) {
    const auto task = addShared(put("a.bin", bytes(4_MiB)));
    service.slow(1_MiB, {{}, "POST", 1, Requests::Always});
    auto code = std::async(std::launch::async, [&] { return upload(task); });
    EXPECT_TRUE(eventually([&] { return task->currentSize > 0; }));
    cache().book().stop({task->getlsid()});
    EXPECT_EQ(code.get(), task::StopRequested);
    service.clearFaults();

    service.refuse("9999", {"IUploadAndDownload", {}, 1, 1});
    EXPECT_NE(classic().deleteUploadTask(task->id, true, true), 0);
    EXPECT_TRUE(cache().at(task->id)) << "the service still has it";
    EXPECT_EQ(task->status, STATUS_UP_STOP);
    EXPECT_EQ(classic().deleteUploadTask(task->id, true, true), 0);
    EXPECT_FALSE(cache().at(task->id));
    EXPECT_NE(this->ServiceTest::classic()->delUploadtask(task.staticCast<CloudFile>()->gettaskId()), 0)
        << "it's gone there";
}

// The system takes a small file as a whole, long before the service has it. If the user stops the upload then, the rest
// must not follow. The second picture goes over the connection that another upload has left open.
TEST_P(ClassicTransfersTest, ASmallFileThatIsStoppedInTimeDoesntCome) {
    for (const QString name : {"first.jpg", "second.jpg"}) {
        SCOPED_TRACE(name.toStdString());
        if (name == "second.jpg") {
            EXPECT_EQ(upload(addShared(put("other.txt", "text"))), 0);
        }
        std::promise<void> hasBegun, isStopped;
        service.before({"/upload/"}, [&] {
            hasBegun.set_value();
            isStopped.get_future().wait();
        });
        service.slow(100'000, {"/upload/", {}, 1, Requests::Always});
        const auto task = addShared(put(name, bytes(250'000, quint32(name.size()))));
        auto code = std::async(std::launch::async, [&] { return upload(task); });
        hasBegun.get_future().wait();
        cache().book().stop({task->getlsid()});
        isStopped.set_value();
        EXPECT_EQ(code.get(), task::StopRequested);
        service.clearFaults();
    }
    EXPECT_EQ(space().tree().size(), 1u);
}

TEST_P(ClassicTransfersTest, AFolderIsMadeOnceAndItsFilesGoIntoIt) {
    put("folder/a.txt", "text");
    const auto folder = addShared(dir.filePath("folder")).staticCast<CloudFolder>();
    service.loseAnswer({GetParam() == FamilySpace ? "createCloudDoc" : "createCatalog", {}, 1, Requests::Always});
    cache().book().shut(Gate::StopDownloads);  // must not stop uploads
    EXPECT_EQ(classic().UploadcreateDir(folder, false), 0);
    cache().book().open(Gate::StopDownloads);
    service.clearFaults();
    EXPECT_EQ(folder->getsid(), space().id("folder"));
    const auto file = addShared(dir.filePath("folder/a.txt"), folder);
    EXPECT_EQ(upload(file), 0);
    EXPECT_EQ(space().read("folder/a.txt"), "text");
    EXPECT_EQ(space().tree().size(), 2u);
}

TEST_P(ClassicTransfersTest, AFolderWhosePlaceIsGoneIsRequestedOnce) {
    put("folder/a.txt", "text");
    const auto folder = addShared(dir.filePath("folder")).staticCast<CloudFolder>();
    space().makeFolder("place");
    folder->setpsid(space().id("place"));
    folder->setserverParentPath(QString(Root) + '/' + folder->getpsid());
    space().remove("place");
    service.forgetRequests();
    EXPECT_NE(classic().UploadcreateDir(folder, false), 0);
    EXPECT_EQ(service.requests(GetParam() == FamilySpace ? "createCloudDoc" : "createCatalog"), 1);
}

// A page may request a file without its digest. Then only the service can tell whether the file is still the same.
TEST_P(ClassicTransfersTest, ADownloadGoesOnOnlyWithTheContentThatWasBegun) {
    constexpr qint64 Size = 40_MiB;
    for (const bool isChanged : {false, true}) {
        SCOPED_TRACE(isChanged);
        space().put("a.bin", QByteArray(Size, 'a'));
        const auto task = want("a.bin", Size);
        service.stallAfter(20_MiB, {{}, {}, 1, Requests::Always});
        auto code = std::async(std::launch::async, [&] { return classic().download(task->getlsid(), {}); });
        EXPECT_TRUE(eventually([&] { return task->currentSize > 10_MiB; }));
        cache().book().pause({task->getlsid()});
        EXPECT_EQ(code.get(), task::StopRequested);
        service.clearFaults();
        const QByteArray now(Size, isChanged ? 'b' : 'a');
        if (isChanged) space().put("a.bin", now);
        startAgain(task);
        EXPECT_EQ(classic().download(task->getlsid(), {}), 0);
        EXPECT_EQ(task.staticCast<CloudFile>()->transferStartSize == 0, isChanged);
        EXPECT_TRUE(readFile(task->getlocalPath()) == now);
        EXPECT_TRUE(QFile::remove(task->getlocalPath()));
    }
}

// Collects what the host is told about download addresses. Each report becomes two digits: 1 for the faster address or
// 0 for the other, then the state (0 begins, 1 succeeded, 2 failed).
class LinkReports {
public:
    explicit LinkReports(const std::function<void(int state)>& onState = {}) {
        HostHooks hooks;
        hooks.execNotify = [=](NotifyType, int event, void* payload) {
            if (event != EventPageMessage) return;
            const QJsonObject message = QJsonDocument::fromJson(static_cast<QString*>(payload)->toUtf8()).object();
            const QJsonObject report = message["CDNDonwloadReport"].toObject();
            if (report.isEmpty()) return;
            m_reports += QString("%1%2").arg(report["linkType"].toInt()).arg(report["state"].toInt());
            if (onState) onState(report["state"].toInt());
        };
        installHostHooks(hooks);
    }
    ~LinkReports() { installHostHooks({}); }
    QStringList take() { return std::exchange(m_reports, {}); }

private:
    QStringList m_reports;
};

// Files have two download addresses. The faster one is tried first, and the host is told which one is used.
TEST_P(ClassicTransfersTest, FilesAreDownloadedByEitherAddress) {
    LinkReports reports;
    const auto fetch = [&](const CloudFileBasePtr& task) {
        service.forgetRequests();
        EXPECT_EQ(classic().download(task->getlsid(), {}), 0);
        EXPECT_EQ(task->status, STATUS_DOWN_FINISH);
        return readFile(task->getlocalPath());
    };
    space().put("a.bin", bytes(1_MiB));
    EXPECT_TRUE(fetch(want("a.bin", 1_MiB)) == bytes(1_MiB));
    EXPECT_EQ(reports.take(), QStringList({"10", "11"}));

    for (const int status : {500, 404}) {
        const QString name = QString::number(status);
        space().put(name, bytes(1_MiB, quint32(status)));
        service.fail(status, {"/download/", {}, 1, 3});
        EXPECT_TRUE(fetch(want(name, 1_MiB)) == bytes(1_MiB, quint32(status)));
        EXPECT_EQ(reports.take(), QStringList({"10", "12", "00", "01"}));
        EXPECT_EQ(service.requests("/download/"), 4);
    }

    const auto replaced = want("a.bin", 1_MiB);  // the file is replaced after it was listed
    space().put("a.bin", bytes(2_MiB, 3));
    EXPECT_TRUE(fetch(replaced) == bytes(2_MiB, 3));
}

// If all requests for its bytes fail, a small file gets three of them, or five if it has two addresses. Requests by
// quickFetch() count, too.
TEST_P(ClassicTransfersTest, AFileIsFetchedAFewTimesByEachAddress) {
    LinkReports reports;
    for (const qint64 size : {qint64(1000), 1_MiB}) {
        const QString name = QString::number(size);
        service.put(name, bytes(size));
        space().put(name, bytes(size));
        const auto task = want(name, size);
        for (const bool hasBoth : {true, false}) {
            SCOPED_TRACE(QString("%1 %2").arg(size).arg(hasBoth).toStdString());
            const QString earlier = name + (hasBoth ? "a" : "b");
            space().put(earlier, "text");
            EXPECT_EQ(classic().download(want(earlier, 4)->getlsid(), {}), 0);
            reports.take();
            service.forgetRequests();
            service.fail(500, {"/download/", {}, 1, Requests::Always});
            const QByteArray one = R"({"result":{"resultCode":"0"},"downloadURL":")" +
                                   service.downloadAddress(name, Cloud::Https).toUtf8() + R"("})";
            if (!hasBoth) service.replaceAnswer(200, one, {"ownLoadURL", {}, 1, Requests::Always});
            EXPECT_NE(classic().download(task->getlsid(), {}), 0);
            EXPECT_EQ(service.requests("/download/"), hasBoth ? 5 : 3);
            EXPECT_EQ(reports.take(), hasBoth ? QStringList({"10", "12", "00", "02"}) : QStringList({"00", "02"}));
            service.clearFaults();
            startAgain(task);
        }
    }
}

// The classic API downloads files of the personal disk without slices. Large files still get more tries than small
// ones.
TEST_P(ClassicTransfersTest, ALargeFileIsNotGivenUpAsEarlyAsASmallOne) {
    for (const bool isLarge : {false, true}) {
        const qint64 size = isLarge ? defaultDownloadSliceSize : defaultDownloadSliceSize - 1;
        const QString name = QString::number(size);
        service.put(name, size);
        const auto task = newDownload(service.drive().id(name), name);
        task->size = size;
        EXPECT_EQ(cache().add(task, true, true), 0);
        service.forgetRequests();
        service.fail(500, {"/download/", {}, 1, 6});
        EXPECT_EQ(classic().download(task->getlsid(), {}) == 0, isLarge);
        EXPECT_EQ(service.requests("/download/"), isLarge ? 7 : 5);
        service.clearFaults();
    }
}

// A stopped download of the same file may lock the partial file for a moment. The next download waits for it, and still
// has to try the faster address first.
TEST_P(ClassicTransfersTest, TheFasterAddressIsStillFirstAfterAWaitForTheLocalFile) {
    LinkReports reports;
    ASSERT_TRUE(QDir().mkpath(dir.filePath("down")));
    for (const qint64 size : {qint64(1000), 1_MiB}) {
        const QString name = QString::number(size);
        space().put(name, bytes(size));
        const auto task = want(name, size);
        QFile taken(task->getlocalPath());
        ASSERT_TRUE(taken.open(QIODevice::ReadWrite) && takeForMyself(taken));
        service.before({"ownLoadURL", {}, 2, 1}, [&] {
            taken.remove();
            taken.close();
        });
        EXPECT_EQ(classic().download(task->getlsid(), {}), 0);
        EXPECT_EQ(reports.take(), QStringList({"10", "11"}));
        service.clearFaults();
    }
}

TEST_P(ClassicTransfersTest, NoAddressIsBlamedForTheLocalDisk) {
    space().put("a.bin", bytes(1_MiB));
    const QString folder = dir.filePath("down");
    const auto loseFolder = [&] {
        QDir(folder).removeRecursively();
        writeFile(folder, "another thing");
    };
    std::optional<FullDisk> full;
    const struct {
        std::function<void(int)> onState;
        QStringList reports;
    } cases[] = {
        {[&](int) { full.emplace(1_MiB - 1); }, {"10"}},
        {[&](int state) { state == 1 ? loseFolder() : void(); }, {"10", "11"}},  // the folder vanishes at the end
        {{}, {}},                                                                // the folder is still missing
    };
    const auto task = want("a.bin", 1_MiB);
    for (const auto& test : cases) {
        LinkReports reports(test.onState);
        EXPECT_NE(classic().download(task->getlsid(), {}), 0);
        full.reset();
        EXPECT_EQ(reports.take(), test.reports);
        startAgain(task);
    }
}

// The first request's connection is cut, so the second one names a range, in two headers. Both describe the client, and
// don't contain the login.
TEST_P(ClassicTransfersTest, ADownloadRequestDescribesTheClient) {
    SocketExchange::setTiming({60000, 1});
    NetConfigValues config = AccountNetConfig::instance()->values();
    config.channelSource = "channel";
    config.deviceInfo = "device";
    config.source = "source";
    AccountNetConfig::instance()->set(config);
    space().put("a.bin", bytes(1_MiB));
    service.cutAfter(300 << 10);
    EXPECT_EQ(classic().download(want("a.bin", 1_MiB)->getlsid(), {}), 0);
    const QList<Cloud::Seen> seen = service.seen("/download/");
    ASSERT_EQ(seen.size(), 2);
    for (const Cloud::Seen& request : seen) {
        EXPECT_EQ(request.headers["x-zuzedi-channelsrc"], "channel");
        EXPECT_EQ(request.headers["x-deviceinfo"], "device");
        EXPECT_EQ(request.headers["x-mm-source"], "source");
        EXPECT_FALSE(request.headers["x-yun-uni"].isEmpty());
        EXPECT_EQ(request.headers["x-range"], request.headers["range"]);
        EXPECT_EQ(request.headers.contains("range"), &request != &seen.first());
        EXPECT_FALSE(request.headers.contains("authorization"));
    }
    SocketExchange::setTiming({});
}

INSTANTIATE_TEST_SUITE_P(Spaces, ClassicTransfersTest, ::testing::Values(int(FamilySpace), int(GroupSpace)));

}  // namespace
