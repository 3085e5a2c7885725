// Uploads of local files, from the request to the service.
#include <future>

#include "base/results.h"
#include "disk/clouddiskpdsmanager.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

class WayUp : public FacadeTest {
protected:
    void makeFolder(int files) {
        for (int i = 0; i < files; i++) {
            const QString name = QString("up/a/%1/%2/f%3.txt").arg(i % 3).arg(i % 5).arg(i);
            put(name, QByteArray("text ") + QByteArray::number(i));
        }
        QDir().mkpath(path("up/a/empty/too"));
    }
    void uploadTo(const QString& folder, QVector<QString> paths, int space, const QString& session) {
        QVector<QString> results;
        const QString batch = paths[0];
        EXPECT_EQ(disk().h5UploadEx(folder, user(), paths, results, space, 0, {}, {}, 0, batch, {}, session, 0, {}, {},
                                    0, {}),
                  0);
    }
    static bool isFinished() {
        const auto roots = cache().book().listed(Direction::Up);
        return roots.size() == 1 && roots.first()->status == STATUS_UP_FINISH;
    }
};

TEST_F(WayUp, AFolderArrivesWhole) {
    makeFolder(60);
    ASSERT_EQ(uploadAll({path("up/a")}), 0);
    EXPECT_TRUE(eventually(isFinished));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

TEST_F(WayUp, AFolderGoesOnAfterLogoutsAndRestarts) {
    makeFolder(400);
    ASSERT_EQ(uploadAll({path("up/a")}), 0);
    for (const size_t arrived : {0, 2, 60, 150}) {
        ASSERT_TRUE(eventually([&] { return service.tree().size() >= arrived; }));
        const bool isLogout = arrived != 60;
        EXPECT_EQ(isLogout ? disk().accountLoginOut() : 0, 0);
        disk().loadListData();
    }
    EXPECT_TRUE(eventually(isFinished));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

TEST_F(WayUp, APauseInTheMiddleOfTheBytesStopsThem) {
    service.slow(200 << 10);  // a part takes 25 seconds
    ASSERT_EQ(uploadAll({put("up/big.bin", QByteArray(24 << 20, 'x'))}), 0);
    const auto task = cache().book().listed(Direction::Up).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    const QVector<QString> lsids{task->getlsid()};

    QElapsedTimer clock;
    clock.start();
    disk().pause(lsids, 1, false);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_PAUSE; }));
    EXPECT_LT(clock.elapsed(), 15000);
    EXPECT_FALSE(cache().book().hasRun(task->getlsid()));

    service.clearFaults();
    disk().start(lsids, 1, false);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_FINISH; }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

// A repeated request first looks for the folder at the service. If the service is unavailable for a moment, the library
// must try again, instead of letting the folder fail.
TEST_F(WayUp, AFolderIsRequestedAgainWhileTheServiceIsAwayForAMoment) {
    service.slow(200 << 10);
    put("up/a/large", QByteArray(1 << 20, 'x'));
    ASSERT_EQ(uploadAll({path("up/a")}), 0);
    const auto folder = cache().book().listed(Direction::Up).first();
    ASSERT_TRUE(eventually([&] { return service.requests("/upload/") > 0; }));
    put("up/a/added", "text");
    for (const char* look : {"/file/list", "/file/checkExists"}) service.fail(503, {look, {}, 1, 9});
    service.forgetRequests();
    ASSERT_EQ(uploadAll({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return isFinished() || folder->error != 0; }));
    EXPECT_EQ(folder->error, task::Ok);
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

// One request creates many small files, and its answer gets lost. On a slow line it would take minutes if each of them
// was then searched for by itself.
TEST_F(WayUp, TheFilesOfABatchWithoutAnswerAreSearchedForTogether) {
    constexpr int Files = 60, MostSearches = 10;
    QVector<QString> paths;
    for (int i = 0; i < Files; i++) paths << put(QString("up/%1").arg(i), QByteArray::number(i));
    service.loseAnswer({"/file/batchCreate"});
    ASSERT_EQ(uploadAll(paths), 0);
    EXPECT_TRUE(eventually([&] { return !cache().book().hasUnfinished(Direction::Up); }));
    EXPECT_LE(service.requests("/file/list"), MostSearches);
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

TEST_F(WayUp, AHookForOneFileMayWaitForTheOthers) {
    service.put("known", "text");
    QVector<QString> paths;
    for (int i = 0; i < 10; i++) paths.append(put(QString("up/%1").arg(i), i % 2 ? "text" : QByteArray::number(i)));
    std::atomic<int> waited{0};
    whenAResultComes = [&] {
        if (waited++ > 0) return;
        EXPECT_TRUE(eventually([&] { return service.tree().size() == 11; }));
    };
    ASSERT_EQ(uploadAll(paths), 0);
    EXPECT_TRUE(eventually([&] { return waited == 10; }));
}

TEST_F(WayUp, TheSafeBoxWorksAgainWhenItHasBeenReopened) {
    for (const QString name : {"a.txt", "b.txt"}) {
        service.closeSafeBoxes();
        uploadTo(Root, {put(name, "text")}, SafeBoxSpace, service.openSafeBox());
        EXPECT_TRUE(eventually([&] { return service.safeBox().read(name) == "text"; }));
    }
}

TEST_F(WayUp, ACapturedVideoIsReportedAlsoWhenOthersArriveWithIt) {
    CloudDiskPDSManager& manager = *CloudDiskPDSManager::instance();
    QString folder;
    ASSERT_EQ(manager.createVideoCapDir(Cloud::Account, folder), 0);
    for (const QString names : {"first", "the same content again"}) {
        manager.resetVideoCapUpload();
        QVector<QString> paths;
        for (int i = 0; i < 5; i++) paths.append(put(names + QString::number(i), "video"));
        uploadTo(folder, paths, PersonalSpace, {});
        EXPECT_TRUE(eventually([&] { return manager.getVideoCapUpload(); }));
    }
}

// The file is saved at different moments of its upload. In some cases the service knows the old content already.
TEST_F(WayUp, AFileThatIsSavedMeanwhileIsUploadedAsItIsInTheEnd) {
    const struct {
        const char* name;
        const char* request;
        int files;
        bool isKnown;
    } cases[] = {{"reported", "/file/complete", 1, false},
                 {"reported together", "omplete", 4, false},
                 {"known", "/file/create", 1, true},
                 {"known together", "/file/batchCreate", 4, true}};
    service.put("known content", "known");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        QVector<QString> paths;
        for (int i = 0; i < c.files; i++)
            paths << put(QString("up/%1 %2").arg(c.name).arg(i),
                         c.isKnown ? "known" : QByteArray("half of ") + c.name + char('0' + i));
        std::promise<void> areSaved;
        service.after({c.request}, [&] {
            // A single write() for each file, so that the library never finds it half written.
            for (const QString& path : qAsConst(paths)) {
                const QByteArray all = "all of " + path.toUtf8();
                QFile file(path);
                EXPECT_TRUE(file.open(QIODevice::ReadWrite) && file.write(all) == all.size());
            }
            areSaved.set_value();
        });
        // The library may begin with one file alone. The service lets it wait until all local files are saved, so that
        // its upload doesn't end before.
        if (c.files > 1)
            service.before({"/file/create"},
                           [saved = areSaved.get_future().share()] { saved.wait_for(std::chrono::seconds(5)); });
        ASSERT_EQ(uploadAll(paths), 0);
        EXPECT_TRUE(eventually([&] { return !cache().book().hasUnfinished(Direction::Up); }));
        service.clearFaults();
    }
    service.drive().remove("known content");
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

// If a file is written all the time, such as a log, its upload fails after some tries. The user can start it again
// later.
TEST_F(WayUp, AFileThatIsWrittenAllTheTimeFailsInTheEnd) {
    const QString log = put("up/log", "0");
    int lines = 0;
    service.after({"/file/complete", {}, 1, Requests::Always}, [&] { writeFile(log, QByteArray::number(++lines)); });
    ASSERT_EQ(uploadAll({log}), 0);
    const auto task = cache().book().listed(Direction::Up).first();
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_PAUSE && task->error != 0; }));
    EXPECT_EQ(task->error, result::FileChanged);
    EXPECT_EQ(lines, 3);
    service.clearFaults();
    disk().start(QVector<QString>{task->getlsid()}, 1, false);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_FINISH; }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}
