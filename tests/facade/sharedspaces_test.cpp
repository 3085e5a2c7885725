// A folder goes up to a family or a group and comes back, by the classic API and by the PDS API.
#include "cache/taskcodes.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

// Parameter of the tests: space is FamilySpace or GroupSpace, and platform is handed to
// service.setPlatform for that space. In the suites below, platform is 0 or 1 for SharedSpaces but
// only 0 for ClassicSpaces.
struct SharedPlace {
    int space, platform;
};

// Runs each test once per SharedPlace, so that a family and a group go through the same steps. The
// helpers hide where the two differ: the root folder, the name and the id.
class SharedSpaces : public FacadeTest, public ::testing::WithParamInterface<SharedPlace> {
protected:
    bool isFamily() const { return GetParam().space == FamilySpace; }
    Drive space() { return isFamily() ? service.family("Home") : service.group("Hikers"); }
    QString id() const { return isFamily() ? service.familyId("Home") : service.groupId("Hikers"); }

    // Hands in one local folder as an upload to the top of the space, which is Root for a family
    // but "/" for a group. The result 0 only means that the request was taken; the transfer goes
    // on afterwards, so the tests wait with eventually.
    int upload(const QString& folder) {
        QVector<QString> paths{folder}, results;
        return disk().h5UploadEx(isFamily() ? QString(Root) : "/", user(), paths, results, GetParam().space, 0, {},
                                 id(), 0, "batch", {}, {}, 1, {}, {}, 0, "/");
    }
    // Prepares the request for a folder of this space. A test that wants a single file changes
    // type and adds the size before it passes the request on.
    CloudH5DownloadRequest ask(const QString& sid, const QString& name) {
        CloudH5DownloadRequest request;
        request.sid = sid;
        request.name = name;
        request.type = CloudH5DownloadRequest::Folder;
        request.businessType = GetParam().space;
        request.businessRootSid = id();
        return request;
    }
    int download(const QString& sid, const QString& name, const QString& serverPath = {}) {
        CloudH5DownloadRequest request = ask(sid, name);
        request.serverFilePath = serverPath;
        return disk().downloadEx({request}, user(), path("down"), {});
    }
};

class ClassicSpaces : public SharedSpaces {};  // families and groups whose files go by the classic API

TEST_P(SharedSpaces, TakeAFolderAndGiveItBack) {
    space();
    service.setPlatform(id(), GetParam().platform);
    for (int i = 0; i < 30; i++) put(QString("a/many/f%1").arg(i), QByteArray::number(i));
    put("a/b/c/deep.txt", "deep");
    // No file would bring this folder along, so it shows that folders are transferred for their
    // own sake.
    QDir().mkpath(path("a/empty"));
    ASSERT_EQ(upload(path("a")), 0);
    const auto root = cache().book().listed(Direction::Up).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_FINISH; })) << root->status << " " << root->error;
    FileTree there = space().tree();
    // 31 files (30 in a/many and deep.txt) and 5 folders: a, a/many, a/b, a/b/c and a/empty.
    EXPECT_EQ(there.size(), 36u);

    // The service damages two downloads. The library must notice that and repeat them. If the same file were damaged
    // three times, it would fail.
    service.damage({{}, {}, 1, 2});
    ASSERT_EQ(download(space().id("a"), "a", root->getserverFilePath()), 0);
    const auto back = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return back->status == STATUS_DOWN_FINISH; })) << back->status << " " << back->error;
    // The download puts the folder "a" itself into "down", so the names match those in the space.
    EXPECT_EQ(there, localTree(path("down")));
}

TEST_P(SharedSpaces, GiveEachOfTwoPicturesOfOneNameItsPlace) {
    service.setPlatform(id(), GetParam().platform);
    // Each file contains its own name, which later shows which of the two got which place.
    for (const QString name : {"x/f.jpg", "y/f.jpg"}) {
        space().put(name, name.toUtf8());
        CloudH5DownloadRequest request = ask(space().id(name), "f.jpg");
        request.type = CloudH5DownloadRequest::File;
        request.size = name.size();
        ASSERT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 0);
        // The first picture must be there before the second is requested. Otherwise it would be
        // open which one gets the name "f.jpg" and which one "f (1).jpg".
        ASSERT_TRUE(eventually([] { return !cache().book().hasUnfinished(Direction::Down); }));
    }
    EXPECT_EQ(readFile(path("down/f.jpg")), "x/f.jpg");
    EXPECT_EQ(readFile(path("down/f (1).jpg")), "y/f.jpg");
}

// Families and groups have no request that creates many files at once. Therefore the library has to upload many files
// at the same time.
TEST_P(SharedSpaces, TakeManyTinyFilesAtATime) {
    space();
    service.setPlatform(id(), GetParam().platform);
    for (int i = 0; i < 40; i++) put(QString("a/%1").arg(i), "text");
    // Without the delay, tiny files could be over before ten of them are seen in work together.
    service.before({"/", {}, 1, Requests::Always}, [] { std::this_thread::sleep_for(std::chrono::milliseconds(200)); });
    ASSERT_EQ(upload(path("a")), 0);
    EXPECT_TRUE(eventually([] { return cache().book().inWork(Direction::Up).size() >= 10; }));
    service.clearFaults();
    EXPECT_TRUE(eventually([] { return !cache().book().hasUnfinished(Direction::Up); }));
}

TEST_P(ClassicSpaces, TakeAFolderAcrossLogoutsRestartsAndCuts) {
    space();
    service.setPlatform(id(), GetParam().platform);
    // The remainders spread the files over 15 folders of 10 each: file 7 goes to up/a/1/2/f7. The
    // sizes grow from 1 byte to 59,603 bytes, together about 4.5 million.
    for (int i = 0; i < 150; i++)
        put(QString("up/a/%1/%2/f%3").arg(i % 3).arg(i % 5).arg(i), QByteArray(i * 400, 'x') + QByteArray::number(i));
    service.cutAfter(200'000, {{}, {}, 1, Requests::Always});
    ASSERT_EQ(upload(path("up/a")), 0);
    for (const size_t arrived : {0, 10, 40, 90}) {
        ASSERT_TRUE(eventually([&] { return space().tree().size() >= arrived; }));
        // At 40 the list is loaded without a logout before it, while the upload may still be
        // running.
        const bool isLogout = arrived != 40;
        EXPECT_EQ(isLogout ? disk().accountLoginOut() : 0, 0);
        disk().loadListData();
    }
    EXPECT_TRUE(eventually([&] {
        const auto root = cache().book().listed(Direction::Up).first();
        // A cut can leave the folder held. It is started again in each round, or the wait could
        // end without a finished upload.
        if (task::state(root->status) == task::State::Held) disk().start(QVector<QString>{root->getlsid()}, 1, false);
        return root->status == STATUS_UP_FINISH;
    }));
    EXPECT_EQ(space().tree(), localTree(path("up")));
}

// A logout ends the listing of a folder, even if another request opens the gate for downloads again meanwhile.
TEST_P(ClassicSpaces, ALogoutDoesntWaitForALongList) {
    // Enough files for at least three pages, so that the listing still has work left when the
    // second page is requested.
    for (int i = 0; i < 250; i++) space().put(QString::number(i), "text");
    const QString pages = isFamily() ? "queryContentList" : "queryGroupContentList";
    std::atomic<bool> isUnderWay{false};
    // Holds the request for the second page until the logout has closed the gate for downloads,
    // then opens the gate at once. The listing therefore can't rely on finding the gate closed
    // afterwards.
    service.before({pages, {}, 2}, [&] {
        isUnderWay = true;
        EXPECT_TRUE(eventually([] { return TaskQueueManager::instance()->isClearDown(); }));
        TaskQueueManager::instance()->setClearDown(false);
    });
    ASSERT_EQ(download(isFamily() ? QString(Root) : id(), "all"), 0);
    // The logout must come while the hook holds the second page, because the hook waits for what
    // the logout does.
    ASSERT_TRUE(eventually([&] { return bool(isUnderWay); }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_TRUE(eventually([&] { return service.requests(pages) == 2; }));  // the third page isn't requested
}

// During the listing the host logs another user in. The folder must still be listed with the login of the first user.
TEST_P(ClassicSpaces, AreListedWithTheLoginOfTheirRequest) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    for (int i = 0; i < 5; i++) space().put(QString("a/%1/f").arg(i), "text");
    service.before({isFamily() ? "queryContentList" : "queryGroupContentList"}, [&] { logIn(Other); });
    ASSERT_EQ(download(isFamily() ? QString(Root) : id(), "all"), 0);
    const auto back = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return back->status == STATUS_DOWN_FINISH; })) << back->status << " " << back->error;
    EXPECT_EQ(localTree(path("down/all")), space().tree());
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// Somebody deletes a folder while the one above it is being listed. The other folders must arrive all the same.
TEST_P(ClassicSpaces, AFolderThatIsRemovedBeforeItIsListedFailsNothing) {
    for (int i = 0; i < 5; i++) space().put(QString("a/%1/f").arg(i), "text");
    service.before({isFamily() ? "queryContentList" : "queryGroupContentList", {}, 3}, [&] { space().remove("a/4"); });
    ASSERT_EQ(download(isFamily() ? QString(Root) : id(), "all"), 0);
    const auto back = cache().book().listed(Direction::Down).first();
    // An error ends the wait too, so that a failure shows its code at once and not only after the
    // time is up.
    EXPECT_TRUE(eventually([&] { return task::isOver(back->status) || back->error; }));
    EXPECT_EQ(back->status, STATUS_DOWN_FINISH) << back->error;
    EXPECT_TRUE(QFile::exists(path("down/all/a/3/f")));
}

// The service finds a family's photos and music only if the request names their kind.
TEST_F(FacadeTest, AFamilysAlbumsAndMusicAreDownloadedAlsoAfterARestart) {
    service.family("Home");
    const QString family = service.familyId("Home"), music = family + "FamilyMusicId";
    opCloudContentReq wanted;
    wanted.cloudID = family;
    wanted.newCatalogName = "Summer";
    wanted.catalogType = 112;  // an album
    auto album = QSharedPointer<CloudFolder>::create();
    ASSERT_EQ(CloudNetFactory::create(Cloud::Account, FamilyAlbumSpace, {})->createCatalog(wanted, album), 0);
    const auto uploadTo = [&](const QString& folder, int space, int kind, const QString& above, const QString& file) {
        QVector<QString> paths{put(file, file.toUtf8())}, results;
        EXPECT_EQ(disk().h5UploadEx(folder, user(), paths, results, space, kind, {}, family, 0, file, {}, {}, 1, {}, {},
                                    0, above),
                  0);
    };
    uploadTo(album->getsid(), FamilyAlbumSpace, 0, album->getserverFilePath(), "beach.jpg");
    // The answers for the next two files get lost. The library must not upload them again, although it can't find the
    // film at the service: albums don't show this kind of file.
    ASSERT_TRUE(eventually([&] { return results().size() == 1; }));
    // As long as the service can't tell what became of an upload, a lost answer leaves the file
    // paused, which the loop waits for.
    service.fail(503, {"getSyncUploadTaskInfo", {}, 1, Requests::Always});
    for (const bool isSong : {true, false}) {
        service.loseAnswer({"/upload/"});
        isSong ? uploadTo(music, FamilySpace, 113, "/", "song.mp3")
               : uploadTo(album->getsid(), FamilyAlbumSpace, 0, album->getserverFilePath(), "film.mts");
        ASSERT_TRUE(eventually([] { return cache().book().listed(Direction::Up).last()->status == STATUS_UP_PAUSE; }));
    }
    service.clearFaults();
    disk().startAll(1);
    EXPECT_TRUE(eventually([] { return !cache().book().hasUnfinished(Direction::Up); }));
    // One request each for beach.jpg, song.mp3 and film.mts. A fourth would mean that a file was
    // sent again after its lost answer.
    EXPECT_EQ(service.requests("UploadURL"), 3) << "each goes up once";

    // Without addresses for the files both downloads pause, so that the restart finds work left to
    // do.
    service.fail(500, {"getFileDownLoadURLV2", {}, 1, Requests::Always});
    CloudH5DownloadRequest summer, all;
    for (CloudH5DownloadRequest* request : {&summer, &all}) {
        request->type = CloudH5DownloadRequest::Folder;
        request->businessRootSid = family;
    }
    summer.sid = album->getsid();
    summer.name = "Summer";
    summer.businessType = FamilyAlbumSpace;
    summer.serverFilePath = album->getserverFilePath();
    all.sid = family;
    all.name = "All";
    all.businessType = FamilySpace;
    ASSERT_EQ(disk().downloadEx({summer, all}, user(), path("down"), {}), 0);
    const auto haveAll = [](int status) {
        const auto roots = cache().book().listed(Direction::Down);
        return std::all_of(roots.begin(), roots.end(), [status](const auto& root) { return root->status == status; });
    };
    ASSERT_TRUE(eventually([&] { return haveAll(STATUS_DOWN_PAUSE); }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    // The fault must be gone before startAll, or the downloads would pause again.
    service.clearFaults();
    disk().loadListData();
    disk().startAll(2);
    EXPECT_TRUE(eventually([&] { return haveAll(STATUS_DOWN_FINISH); }));
    EXPECT_TRUE(QFile::exists(path("down/Summer/beach.jpg")));
    EXPECT_TRUE(QFile::exists(path("down/All/FamilyMusic/song.mp3")));
}

// Two spaces on two platforms: each SharedSpaces test runs four times.
INSTANTIATE_TEST_SUITE_P(Platforms, SharedSpaces,
                         ::testing::Values(SharedPlace{FamilySpace, 0}, SharedPlace{GroupSpace, 0},
                                           SharedPlace{FamilySpace, 1}, SharedPlace{GroupSpace, 1}));
// ClassicSpaces inherits the helpers but not the tests of SharedSpaces, as googletest registers
// tests by suite.
INSTANTIATE_TEST_SUITE_P(Spaces, ClassicSpaces,
                         ::testing::Values(SharedPlace{FamilySpace, 0}, SharedPlace{GroupSpace, 0}));
