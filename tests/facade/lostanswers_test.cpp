// The service carries out an upload's requests, but the answers get lost. Before the next try, files may change here
// and at the service. Target tells where the upload goes and by which API.
#include <unistd.h>

#include <QJsonDocument>
#include <QProcess>
#include <csignal>
#include <future>
#include <thread>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/taskkeys.h"
#include "facade/icloud.h"
#include "mount/cloudmountcache.h"
#include "net/businesstype.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/memorycard.h"
#include "tests/platform/peer.h"
#include "transfer/socketexchange.h"

namespace {

enum class Target { Personal, SafeBox, NewFamily, NewGroup, OldFamily, OldGroup, Mounted, ClassicTree };

struct Meanwhile {
    const char* what;
    const char* before = nullptr;  // content of a file that had this name at the service long before
    const char* after = nullptr;   // content of a file that somebody adds there meanwhile
    bool isEdited = false;         // the local file changes
};

// Keeps the service from working on the next request of this kind until mayGoOn is true. With &Cloud::after, only the
// answer has to wait.
struct HeldRequest {
    using When = void (Cloud::*)(const Requests&, const std::function<void()>&);
    HeldRequest(Cloud& service, const QString& kind, When when = &Cloud::before) {
        (service.*when)({kind}, [state = state] {
            state->hasCome = true;
            eventually([&state] { return bool(state->mayGoOn); });
        });
    }
    struct State {
        std::atomic<bool> hasCome{false}, mayGoOn{false};
    };
    // The service's thread may still read mayGoOn when this object is gone.
    const std::shared_ptr<State> state = std::make_shared<State>();
    std::atomic<bool>&hasCome = state->hasCome, &mayGoOn = state->mayGoOn;
};

class LostAnswers : public FacadeTest, public ::testing::WithParamInterface<Target> {
protected:
    LostAnswers() : space(makeSpace()) {
        constexpr char Other[] = "13900005678";
        service.addAccount(Other, Cloud::Password);
        service.drive(Other).put("known", "known");  // so the service needs no bytes of this content
        if (GetParam() != Target::ClassicTree) return;
        MailAccount::remember(user(), Cloud::Account);
        ICloud::h5SetCurrentUserId(user());
        account = user();
        EXPECT_EQ(ICloud::instance()->onH5MailAccIdToCloudAccId(account), 0);
    }
    void TearDown() override {
        if (GetParam() == Target::ClassicTree) endClassicTree();
        CloudDb::destroy();  // any test may have opened it, and the next test has another data folder
        FacadeTest::TearDown();
    }

    bool isShared() const { return GetParam() >= Target::NewFamily && GetParam() <= Target::OldGroup; }
    bool isFamily() const { return GetParam() == Target::NewFamily || GetParam() == Target::OldFamily; }
    Drive makeSpace() {
        switch (GetParam()) {
            case Target::SafeBox: return service.safeBox();
            case Target::Mounted: return service.mounted();
            case Target::Personal:
            case Target::ClassicTree: return service.drive();
            default: break;
        }
        const Drive drive = isFamily() ? service.family("Home") : service.group("Hikers");
        id = isFamily() ? service.familyId("Home") : service.groupId("Hikers");
        service.setPlatform(id, GetParam() == Target::NewFamily || GetParam() == Target::NewGroup);
        return drive;
    }
    TaskStore& tasks() {
        if (GetParam() == Target::Mounted) return *CloudMountCache::instance();
        if (GetParam() == Target::ClassicTree) return CloudCache::instance()->entries();
        return cache();
    }

    int upload(const QString& name) {
        QVector<QString> paths{path(name)}, results;
        const QString top = GetParam() == Target::NewFamily ? id
                            : isShared() && !isFamily()     ? QString("/")
                                                            : QString(Root);
        if (GetParam() == Target::ClassicTree)
            return ICloud::instance()->h5UploadEx(top, account, paths, PersonalSpace, 0, {}, {}, 0, name);
        if (GetParam() == Target::Mounted)
            return disk().h5MountUploadEx(top, user(), paths, results, MountedPds, 0, {}, {}, 0, name, {}, {});
        const int type = GetParam() == Target::SafeBox ? SafeBoxSpace
                         : !isShared()                 ? PersonalSpace
                         : isFamily()                  ? FamilySpace
                                                       : GroupSpace;
        const QString session = type == SafeBoxSpace ? service.openSafeBox() : QString();
        return disk().h5UploadEx(top, user(), paths, results, type, 0, {}, id, 0, name, {}, session, 1, {}, {}, 0, "/");
    }
    // From now on, the answers to requests that create something get lost, and requests that look for something fail.
    void hearNothing() {
        for (const char* path : {"reate", "UploadURL", "IUploadAndDownload"})
            service.loseAnswer({path, {}, 1, Requests::Always});
        for (const char* path : {"/file/list", "/file/checkExists", "query", "ICatalog"})
            service.fail(503, {path, {}, 1, Requests::Always});
    }
    bool isHeld() {
        const auto all = tasks().book().all();
        return std::any_of(all.begin(), all.end(), [](const auto& task) {
            return task::state(task->status) == task::State::Held && task->error != 0;
        });
    }
    bool isQuiet() {
        const auto all = tasks().book().all();
        return std::all_of(all.begin(), all.end(), [](const auto& task) {
            return task::isOver(task->status) || task::state(task->status) == task::State::Held;
        });
    }
    void startHeld() {
        TaskBook::Keys held;
        for (const CloudFileBasePtr& task : tasks().book().all())
            if (task::state(task->status) == task::State::Held) held.append(task->getlsid());
        if (!held.isEmpty()) tasks().book().start(held);
    }
    // Returns whether everything has ended. Starts what is paused or has failed, as an impatient user does.
    bool haveAllEnded() {
        // Looks at the scans first: when they have ended, everything that they have found has its task.
        bool isOver = GetParam() != Target::ClassicTree || CloudCache::instance()->openScanNumber(account) == 0;
        for (const CloudFileBasePtr& task : tasks().book().all()) isOver &= task::isOver(task->status);
        startHeld();
        return isOver;
    }
    void stopAll() {
        QVector<int> ids;
        QVector<QString> lsids;
        for (const CloudFileBasePtr& task : tasks().book().all()) {
            if (task::isOver(task->status)) continue;
            ids << task->id;
            lsids << task->getlsid();
        }
        if (GetParam() == Target::ClassicTree)
            ICloud::instance()->stop(ids);
        else if (GetParam() == Target::Mounted)
            disk().stop(ids, 1, true);
        else
            disk().stop(lsids, 1, false);
    }
    void putWithOldDate(const QString& name, const QByteArray& content) {
        QFile file(put(name, content));
        EXPECT_TRUE(file.open(QFile::ReadWrite));
        EXPECT_TRUE(file.setFileTime(QDateTime({2021, 3, 4}, {17, 6, 7}), QFile::FileModificationTime));
    }
    // Plays a backup that makes a hard link, or a stick that is taken out and put back. The second one gives the file a
    // new number. Both change its ctime, but not its date.
    void touch(const QString& name, bool isTakenOut) {
        const QString former = path("former");
        QFile::remove(former);
        ASSERT_EQ(::link(qPrintable(path(name)), qPrintable(former)), 0);
        if (!isTakenOut) return;
        ASSERT_TRUE(QFile::remove(path(name)));
        QFile content(former);
        ASSERT_TRUE(content.open(QFile::ReadOnly));
        putWithOldDate(name, content.readAll());
    }
    // Returns whether the service has this file, and its task is over.
    bool hasArrived(const QString& name) {
        const auto all = tasks().book().all();
        return space.has(name) && std::none_of(all.begin(), all.end(), [&](const auto& task) {
                   return task->getlocalPath() == path(name) && !task::isOver(task->status);
               });
    }
    int count(const QString& local) {
        int number = 0;
        for (const auto& [name, content] : space.tree()) number += content == localContent(local);
        return number;
    }

    QString id;  // of the family or group
    Drive space;
    int account = -1;
};

// The file is requested again during its upload, in one case after the user has saved it again. It must arrive as it is
// then, without a third request.
TEST_P(LostAnswers, AFileThatIsRequestedAgainWhileItIsUploadedArrivesAsItIsByThen) {
    for (const bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        const QString name = isSaved ? "saved.txt" : "same.txt";
        put(name, "older text of " + name.toUtf8());
        std::promise<int> again;
        service.before({"/"}, [&] {
            if (isSaved) put(name, "newer text of " + name.toUtf8());
            again.set_value(upload(name));
        });
        ASSERT_EQ(upload(name), 0);
        EXPECT_EQ(again.get_future().get(), 0);
        EXPECT_TRUE(eventually([&] { return count(path(name)) == 1 && isQuiet(); }));
        EXPECT_FALSE(isHeld());
    }
}

// Somebody clicks "upload" twice. The second request comes while the first still posts its message to the group, and
// the service already confirms the file when the first goes on.
TEST_P(LostAnswers, AFileThatIsRequestedTwiceComesOnceToAGroup) {
    if (GetParam() != Target::NewGroup) GTEST_SKIP() << "the others get no message, or confirm with the last bytes";
    put("photo", "photo");
    HeldRequest confirmation(service, "omplete");
    int again = -1;
    service.before({"publishLocalDynamic"}, [&] {
        again = upload("photo");
        EXPECT_TRUE(eventually([&] { return bool(confirmation.hasCome); }));
    });
    ASSERT_EQ(upload("photo"), 0);
    EXPECT_EQ(again, 0);
    // If there were wrongly a second task, it would have to send its bytes before the first one is confirmed. Later, it
    // would add no second file, and the test would pass.
    EXPECT_TRUE(eventually([&] {
        const auto all = tasks().book().all();
        return std::all_of(all.begin(), all.end(),
                           [](const auto& task) { return task::state(task->status) == task::State::Sent; });
    }));
    confirmation.mayGoOn = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree().size(), 1u);
}

TEST_P(LostAnswers, LeaveEachFileOnce) {
    const Meanwhile cases[] = {
        {"nothing"},
        {"the same was there", "known"},
        {"another was there", "other"},
        {"another comes", nullptr, "other"},
        {"edited", nullptr, nullptr, true},
        {"edited, the same was there", "known", nullptr, true},
        {"edited, another was there", "other", nullptr, true},
        {"edited, another comes", nullptr, "other", true},
    };
    for (const Meanwhile& each : cases) {
        SCOPED_TRACE(each.what);
        const QString name = QString(each.what) + ".txt", local = put(name, "known");
        if (each.before) {
            space.put(name, each.before);
            space.makeOlder(name, 3600);
        }
        const QString theirs = each.before ? space.id(name) : QString();
        const FileTree before = space.tree();
        hearNothing();
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return isHeld(); }));
        QString added;
        if (each.after) space.put(added = QString(each.what) + "(7).txt", each.after);
        if (each.isEdited) writeFile(local, "edited: " + QByteArray(each.what));
        service.clearFaults();
        ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));

        for (const auto& [there, content] : before) EXPECT_EQ(space.tree()[there], content) << there;
        EXPECT_TRUE(!each.before || space.id(name) == theirs);
        EXPECT_TRUE(!each.after || space.read(added) == each.after);
        FileTree mine = space.tree();
        for (const auto& known : before) mine.erase(known.first);
        mine.erase(added.toStdString());
        std::string all;
        for (const auto& [there, content] : mine) all += there + " = " + content + "; ";
        // On the mounted drive and by the classic API, an edited file doesn't replace its older version, but becomes a
        // second file. The mounted drive also stores a file again that it had already.
        const bool isReplaced = GetParam() <= Target::NewGroup;
        const bool isKnown = each.before && !strcmp(each.before, "known") && GetParam() != Target::Mounted;
        EXPECT_EQ(mine.size(), (isKnown ? 0u : 1u) + (each.isEdited && (isKnown || !isReplaced))) << all;
        EXPECT_GE(count(local), 1) << all;
    }
}

// If a single request fails, or its answer gets lost, the upload must still succeed.
TEST_P(LostAnswers, OfASingleRequestFailNoFile) {
    for (const char* request : {"/user/login", "Detail", "omplete"})
        for (const bool isCarriedOut : {false, true}) {
            SCOPED_TRACE(std::string(request) + (isCarriedOut ? " is carried out" : " isn't"));
            const QString name = QString("%1%2.bin").arg(QString(request).remove('/')).arg(isCarriedOut);
            put(name, QByteArray(700000, 'x') + name.toUtf8());
            service.before({"/upload/"}, [&] { service.endLogins(); });
            isCarriedOut ? service.loseAnswer({request}) : service.fail(503, {request});
            ASSERT_EQ(upload(name), 0);
            const auto isOver = [](const CloudFileBasePtr& task) { return task::isOver(task->status); };
            const auto areOver = [&] {
                const auto all = tasks().book().all();
                return std::all_of(all.begin(), all.end(), isOver);
            };
            EXPECT_TRUE(eventually([&] { return isHeld() || (space.has(name) && areOver()); }));
            ASSERT_FALSE(isHeld());
            EXPECT_EQ(count(path(name)), 1);
            service.clearFaults();
        }
}

// The service closes the connection at once, but carries out the request later. Even if the library sends the request
// again meanwhile, there must be only one file in the end.
TEST_P(LostAnswers, OfRequestsThatAreCarriedOutLateLeaveEachFileOnce) {
    for (const char* content : {"", "known"}) {
        const QString name = *content ? "known.txt" : "empty.txt", local = put(name, content);
        std::atomic<int> late{0};
        for (const char* path : {"reate", "UploadURL", "IUploadAndDownload"}) {
            service.delay(1500, {path});
            service.before({path}, [&] { ++late; });
        }
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
        EXPECT_GT(late, 0) << "its request will still make one";
        EXPECT_EQ(count(local), 1) << name.toStdString();
        service.clearFaults();
    }
}

TEST_P(LostAnswers, OfAFileThatIsStoppedMeanwhileBringNoSecondRequest) {
    put("known.txt", "known");
    std::atomic<int> requests{0}, looks{0};
    for (const char* path : {"reate", "UploadURL", "IUploadAndDownload"}) {
        service.fail(503, {path});
        service.before({path, {}, 1, Requests::Always}, [&] { ++requests; });
    }
    for (const char* path : {"/file/list", "query", "ICatalog"})
        service.before({path, {}, 1, Requests::Always}, [&] { looks += requests > 0; });
    ASSERT_EQ(upload("known.txt"), 0);
    ASSERT_TRUE(eventually([&] { return looks > 0; }));
    stopAll();
    EXPECT_TRUE(eventually([&] { return tasks().book().awaitRuns(Direction::Up, {}); }));
    EXPECT_EQ(requests, 1);
}

TEST_P(LostAnswers, LeaveEachFolderOnce) {
    put("up/a/b/c/file", "text");
    put("up/a/file", "known");
    hearNothing();
    upload("up/a");
    ASSERT_TRUE(eventually([&] { return isHeld(); }));
    service.clearFaults();
    ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree(), localTree(path("up")));
}

// The pictures of each memory card have the same paths, and those of a camera without a clock also the same date. The
// first card's unfinished upload must not take the next card's picture for its own.
TEST_P(LostAnswers, OfOneMemoryCardAreNotMadeUpForByTheNext) {
    const struct {
        QString asked;
        QByteArray kind;
        bool hasClock;
    } cases[] = {{"card/DCIM", " in its folder", true},
                 {"card/DCIM/1.jpg", " alone", true},
                 {"card/DCIM/1.jpg", " without a clock", false}};
    for (const auto& [asked, kind, hasClock] : cases) {
        SCOPED_TRACE(kind.toStdString());
        const auto take = [&, kind = kind, hasClock = hasClock](const QByteArray& picture) {
            put("card/DCIM/1.jpg", picture + kind);
            QFile file(path("card/DCIM/1.jpg"));
            const QDateTime begin = QDateTime::fromSecsSinceEpoch(315532800);
            ASSERT_TRUE(hasClock ||
                        (file.open(QFile::Append) && file.setFileTime(begin, QFileDevice::FileModificationTime)));
        };
        take("first");
        service.fail(503, {"/upload/", {}, 1, Requests::Always});
        ASSERT_EQ(upload(asked), 0);
        ASSERT_TRUE(eventually([&] { return isHeld(); }));
        ASSERT_TRUE(QDir().rename(path("card"), path("first")));
        take("other");
        service.clearFaults();
        ASSERT_EQ(upload(asked), 0);
        EXPECT_TRUE(eventually([&] { return count(path("card/DCIM/1.jpg")) == 1 && isQuiet(); }));

        startHeld();
        const auto isMissing = [](const auto& task) {
            return task->error == result::FileMissing || task->error == result::LocalFileMissing;
        };
        EXPECT_TRUE(eventually([&] {
            const auto all = tasks().book().all();
            return std::any_of(all.begin(), all.end(), isMissing);
        }));
        EXPECT_EQ(count(path("card/DCIM/1.jpg")), 1);
        ASSERT_TRUE(QDir().rename(path("card"), path("other")));
        ASSERT_TRUE(QDir().rename(path("first"), path("card")));
        EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
        EXPECT_EQ(count(path("card/DCIM/1.jpg")), 1);
        EXPECT_EQ(count(path("other/DCIM/1.jpg")), 1);
        QDir(path("card")).removeRecursively();
        QDir(path("other")).removeRecursively();
    }
}

// After a failed upload, the user copies the home folder to a new disk and edits the file there. The next try must
// upload the edited file.
TEST_P(LostAnswers, AFileThatIsEditedAfterItsMoveToANewDiskIsUploaded) {
    put("home/film", "as it was");
    service.fail(503, {"/upload/", {}, 1, Requests::Always});
    ASSERT_EQ(upload("home/film"), 0);
    ASSERT_TRUE(eventually([&] { return isHeld(); }));
    ASSERT_TRUE(QDir().rename(path("home"), path("old")) && QDir().mkdir(path("home")));
    ASSERT_EQ(QProcess::execute("cp", {"-p", path("old/film"), path("home/film")}), 0);
    service.forgetRequests();
    startHeld();
    ASSERT_TRUE(eventually([&] { return service.requests("/upload/") > 0 && isHeld(); }));
    put("home/film", "edited on the new disk");
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(path("home/film")), 1);
}

TEST_P(LostAnswers, AFolderThatIsRemovedInTheMiddleIsUploadedWhole) {
    for (int i = 0; i < 10; i++) put(QString("up/a/b/%1").arg(i), QByteArray(i ? 300000 : 6 << 20, char('a' + i)));
    QDir().mkpath(path("up/a/c/empty"));
    service.slow(1 << 20);
    ASSERT_EQ(upload("up/a"), 0);
    ASSERT_TRUE(eventually([&] { return space.has("a/b/1") || space.has("a/b/5") || space.has("a/b/9"); }));
    space.remove("a");
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isQuiet(); }));
    EXPECT_FALSE(isHeld()) << "the user would have to start it again";
    EXPECT_EQ(space.tree(), localTree(path("up")));
}

// Somebody doesn't want this folder and deletes it each time.
TEST_P(LostAnswers, AFolderThatIsRemovedAgainAndAgainIsGivenUp) {
    put("up/a/b/film", QByteArray(6 << 20, 'f'));
    service.before({"omplete", {}, 1, Requests::Always}, [&] { space.remove("a/b"); });
    ASSERT_EQ(upload("up/a"), 0);
    EXPECT_TRUE(eventually([&] { return isQuiet(); }));
}

// For a moment, the service says by mistake that the folder doesn't exist. The library must not upload all its files
// again. Otherwise a file would come back that somebody has deleted at the service.
TEST_P(LostAnswers, AFolderThatIsThereAllTheTimeGetsNothingAgain) {
    if (GetParam() != Target::ClassicTree) GTEST_SKIP() << "elsewhere nothing is sent again";
    for (const char* name : {"1", "2", "3"}) put(QString("up/a/") + name, name);
    service.fail(503, {"IUploadAndDownload", {}, 3, Requests::Always});
    ASSERT_EQ(upload("up/a"), 0);
    ASSERT_TRUE(eventually([&] { return space.tree().size() == 3 && isHeld(); }));  // the folder and two of its files
    const QString deleted = space.has("a/1") ? "a/1" : "a/2";
    space.remove(deleted);
    service.clearFaults();
    service.refuse("9149", {"IUploadAndDownload", {}, 1, 3});
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree().size(), 3u);
    EXPECT_FALSE(space.has(deleted));
}

// The user stops an upload at its end and requests the file again. Only then does the service store the stopped upload.
// There must still be only one file in the end.
TEST_P(LostAnswers, AFileThatIsStoppedAtItsLastBytesAndRequestedAgainComesOnce) {
    const struct {
        QString name, request;
        bool isPaused = false;  // the second upload is paused and started again
    } cases[] = {{"sent", "/upload/"}, {"complete", "omplete"}, {"paused", "omplete", true}};
    for (const auto& [name, request, isPaused] : cases) {
        if (request == "omplete" && (GetParam() >= Target::OldFamily && GetParam() != Target::Mounted)) continue;
        SCOPED_TRACE(name.toStdString());
        put(name, QByteArray(700000, 'x') + name.toUtf8());
        HeldRequest held(service, request);
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
        stopAll();
        if (request == "omplete") {  // a backup makes a hard link: that changes the file's ctime, not its content
            ASSERT_EQ(::link(qPrintable(path(name)), qPrintable(path("backup of " + name))), 0);
        }
        service.forgetRequests();
        ASSERT_EQ(upload(name), 0);
        // Wait a second at most: some uploads send no request until the stopped one has ended.
        QElapsedTimer clock;
        clock.start();
        const auto isAsked = [&] { return service.requests("reate") + service.requests("IUploadAndDownload") > 0; };
        EXPECT_TRUE(eventually([&] { return isAsked() || clock.elapsed() > 1000; }));
        if (isPaused) tasks().book().pause(lsidsOf(tasks().book().uploadsOf(path(name))));
        held.mayGoOn = true;
        EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
        service.clearFaults();
        EXPECT_EQ(count(path(name)), 1);
    }
}

// Not a test: this is the process that a user starts after a kill. It ends when a file has been uploaded.
PEER(GoesOnAfterAKill) {
    const QDir place(peerArgument());
    NetClient::setPausePercent(0);
    DbBase::setDataFolder(place.filePath("data"));
    SettingsSingleton::instance()->open(place.filePath("settings.json"));
    const QJsonObject settings = QJsonDocument::fromJson(readFile(place.filePath("service.json"))).object();
    ASSERT_TRUE(AccountNetConfig::instance()->load(settings));
    connectRooms();
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = Cloud::Password;
    ASSERT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "next", true));
    QVector<RouterAddr> routes;
    ASSERT_EQ(CloudPDSNet(Cloud::Account).getRoutePolicy(Cloud::Account, routes, unused), 0);
    AccountManager::instance()->setRoutes(Cloud::Account, routes);
    int user = AccountManager::instance()->getCurrentUserID();
    MailAccount::remember(user, Cloud::Account);
    ICloud::h5SetCurrentUserId(user);
    ICloudDisk::instance()->loadListData();
    ASSERT_EQ(ICloud::instance()->onH5MailAccIdToCloudAccId(user), 0);
    const auto isFinished = [](const CloudFileBasePtr& task) { return task->status == STATUS_UP_FINISH; };
    EXPECT_TRUE(eventually([&] {
        const auto all = CloudDiskCache::instance()->book().all() + CloudMountCache::instance()->book().all();
        return std::any_of(all.begin(), all.end(), isFinished) || !CloudCache::instance()->finishList(user).isEmpty();
    }));
}

// The process is killed when the service has all bytes of a small file, but hasn't stored the file yet. The next
// process first looks for it in vain. It must not upload the file again, even if that was requested long before the
// kill.
TEST_P(LostAnswers, AFileThatIsStoredOnlyAfterAKillComesOnce) {
    if (GetParam() < Target::OldFamily) GTEST_SKIP() << "there the row tells which upload has to be reported";
    put("file", "text");
    QDir().mkdir(path("next"));
    std::atomic<bool> isKilled{false}, isMissed{false};
    service.before({GetParam() == Target::Mounted ? "omplete" : "/upload/"}, [&] {
        {
            const auto diskRows = CloudDiskDb::instance()->hold();
            const auto treeRows = CloudDb::instance()->hold();
            EXPECT_EQ(QProcess::execute("cp", {"-r", path("data"), path("next")}), 0);
        }
        isKilled = true;
        EXPECT_TRUE(eventually([&] { return bool(isMissed); }));
    });
    ASSERT_EQ(upload("file"), 0);
    ASSERT_TRUE(eventually([&] { return bool(isKilled); }));
    service.setClock(20);
    for (const char* list : {"/file/list", "ContentList", "ICatalog"}) service.after({list}, [&] { isMissed = true; });
    writeFile(path("next/service.json"), QJsonDocument(service.clientSettings()).toJson());
    QProcess next;
    startPeer(next, "Peer.DISABLED_GoesOnAfterAKill", {{"PEER_ARGUMENT", path("next")}});
    EXPECT_TRUE(next.waitForFinished(60'000));
    EXPECT_EQ(next.exitCode(), 0) << next.readAll().toStdString();
    EXPECT_TRUE(isMissed);
    isMissed = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(path("file")), 1);
}

// The user stops a file at its last bytes, edits it and requests it again. Then they log out before the second upload has
// found out what the service has. The next login must bring the edited file.
TEST_P(LostAnswers, AFileThatIsStoppedAndEditedArrivesInItsNewVersionAfterALogout) {
    if (GetParam() > Target::NewGroup) GTEST_SKIP() << "there nothing is replaced";
    put("film", "first cut");
    HeldRequest held(service, "omplete");
    ASSERT_EQ(upload("film"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    stopAll();
    put("film", "final cut");
    for (const char* look : {"ownloadUrl", "ContentList"}) service.fail(503, {look, {}, 1, Requests::Always});
    ASSERT_EQ(upload("film"), 0);
    held.mayGoOn = true;
    ASSERT_TRUE(eventually([&] { return isHeld(); }));
    ASSERT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    service.clearFaults();
    ASSERT_EQ(upload("film"), 0);  // also opens the safe box again
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && count(path("film")) == 1; }));
}

// The user stops a file at its last bytes and requests it again. Before the stopped upload has ended, hundreds of other
// files are uploaded. The library must not forget the stopped one meanwhile.
TEST_P(LostAnswers, AFileThatIsStoppedAtItsLastBytesComesOnceThoughManyOthersAreUploaded) {
    if (GetParam() != Target::Mounted) GTEST_SKIP() << "all targets share the list of stopped uploads";
    constexpr int Others = 500;
    for (int i = 0; i < Others; i++) put(QString("others/%1").arg(i), "text " + QByteArray::number(i));
    put("film", QByteArray(6'000'000, 'x'));
    HeldRequest held(service, "omplete");
    ASSERT_EQ(upload("film"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    stopAll();
    ASSERT_EQ(upload("film"), 0);
    ASSERT_EQ(upload("others"), 0);
    EXPECT_TRUE(eventually([&] { return space.tree().size() > Others; }));
    held.mayGoOn = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(path("film")), 1);
}

// The user stops a file while the service is still working on its first request, and the rest of the folder arrives. Then
// somebody deletes the file's folder in the cloud. The late answer must not bring this folder back.
TEST_P(LostAnswers, AStoppedFileBringsNoDeletedFolderBack) {
    if (GetParam() >= Target::OldFamily && GetParam() != Target::Mounted)
        GTEST_SKIP() << "there other requests create the files";
    put("up/sub/stopped", QByteArray(700000, 'x'));
    std::atomic<bool> hasCome{false}, mayGoOn{false};
    service.before({"/file/create", {}, 1, Requests::Always}, [&] {
        if (space.has("up/sub") && !hasCome.exchange(true)) eventually([&] { return bool(mayGoOn); });
    });
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return bool(hasCome); }));
    put("up/other", "text");
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return space.has("up/other"); }));
    tasks().book().stop(lsidsOf(tasks().book().uploadsOf(path("up/sub/stopped"))));
    ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
    space.remove("up/sub");
    mayGoOn = true;
    ASSERT_TRUE(tasks().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_FALSE(space.has("up/sub"));
}

// The service refuses many small files, and the user stops them. When they are requested again, there is nothing to take
// over from the stopped tasks. So one request creates many of them, as usual.
TEST_P(LostAnswers, ManyRefusedFilesAreCreatedTogetherAfterAStop) {
    if (GetParam() != Target::Personal) GTEST_SKIP() << "the safe box does the same, the others know no such request";
    constexpr int Files = 200;
    QVector<QString> paths, results;
    for (int i = 0; i < Files; i++) paths << put(QString::number(i), "text " + QByteArray::number(i));
    const auto uploadAll = [&] {
        return disk().h5UploadEx(Root, user(), paths, results, PersonalSpace, 0, {}, id, 0, "all", {}, {}, 1, {}, {}, 0,
                                 "/");
    };
    service.fail(403, {"reate", {}, 1, Requests::Always});
    ASSERT_EQ(uploadAll(), 0);
    ASSERT_TRUE(eventually([&] { return isHeld() && isQuiet(); }));
    stopAll();
    service.clearFaults();
    service.forgetRequests();
    ASSERT_EQ(uploadAll(), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && space.tree().size() == Files; }));
    EXPECT_LT(service.requests("/file/create"), Files / 2);
}

// Other files have these names, so the service stores the new ones as "name(1)". The answer gets lost, and the user
// starts the uploads again. These files must be found, although many small files are usually created together.
TEST_P(LostAnswers, ManyFilesWhoseNamesAreTakenComeOnce) {
    if (GetParam() != Target::Personal) GTEST_SKIP() << "the safe box does the same, the others know no such request";
    constexpr int Files = 50;
    QVector<QString> paths;
    for (int i = 0; i < Files; i++) {
        const QString name = QString::number(i);
        const QByteArray text = "text " + name.toUtf8();
        paths << put(name, text);
        space.put(name, "older " + text);
        service.drive("13900005678").put(name, text);  // so the service needs no bytes
    }
    hearNothing();
    ASSERT_EQ(uploadAll(paths), 0);
    ASSERT_TRUE(eventually([&] { return isHeld() && isQuiet(); }));
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    for (const QString& local : qAsConst(paths)) EXPECT_EQ(count(local), 1) << local.toStdString();
}

// The service has stored the file in spite of the stop. Later somebody renames or deletes it there. If the user
// requests the file again, it must be uploaded again.
TEST_P(LostAnswers, AFileThatCameAfterItsStopAndWasMovedSinceIsUploadedAgain) {
    for (const bool isMoved : {true, false}) {
        SCOPED_TRACE(isMoved);
        const QString name = isMoved ? "moved.bin" : "removed.bin";
        put(name, QByteArray(700000, 'x') + name.toUtf8());
        HeldRequest held(service, "omplete");
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return held.hasCome || space.has(name); }));
        stopAll();
        held.mayGoOn = true;
        ASSERT_TRUE(eventually([&] { return space.has(name); }));
        ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
        ASSERT_TRUE(tasks().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
        service.clearFaults();
        if (isMoved)
            space.misname(name, "elsewhere.bin");
        else
            space.remove(name);
        ASSERT_EQ(upload(name), 0);
        EXPECT_TRUE(eventually([&] { return haveAllEnded() && space.has(name); }));
    }
}

// The user stops a file when the service has stored it, but the answer isn't here yet. The file must count as uploaded.
TEST_P(LostAnswers, AFileThatIsStoppedTooLateCountsAsUploaded) {
    const bool hasReport = GetParam() <= Target::NewGroup || GetParam() == Target::Mounted;
    const bool isOfTree = GetParam() == Target::ClassicTree;
    const QString create = hasReport ? "reate" : isOfTree ? "IUploadAndDownload" : "UploadURL";
    const QString store = hasReport ? "omplete" : "/upload/";
    const struct {
        QString name, last;  // the last request is the one that stores the file
        QByteArray content;
    } cases[] = {
        {"known.jpg", create, "known"}, {"small.jpg", store, "small"}, {"large.jpg", store, QByteArray(700000, 'x')}};
    for (const auto& [name, last, content] : cases) {
        SCOPED_TRACE(name.toStdString());
        put(name, content);
        HeldRequest held(service, last, &Cloud::after);
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
        const CloudFileBasePtr task = tasks().book().uploadsOf(path(name)).value(0);
        ASSERT_TRUE(task);
        stopAll();
        EXPECT_EQ(task->status, int(STATUS_UP_STOP));
        held.mayGoOn = true;
        EXPECT_TRUE(eventually([&] { return task->status == STATUS_UP_FINISH; }));
        EXPECT_EQ(count(path(name)), 1);
        ASSERT_TRUE(tasks().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
        service.clearFaults();

        if (last == create) continue;  // the service knew the content, so there is no upload to take over
        // The user requests it again. Where an edited file replaces its older version, they have edited it meanwhile.
        const size_t before = space.tree().size();
        if (GetParam() <= Target::NewGroup) put(name, "edited " + name.toUtf8());
        ASSERT_EQ(upload(name), 0);
        EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
        EXPECT_EQ(count(path(name)), 1);
        EXPECT_EQ(space.tree().size(), before);
    }
}

// The same, but the host stops the file by the id of its row. This also deletes the tasks of stopped files.
TEST_P(LostAnswers, AFileThatIsStoppedTooLateByItsIdKeepsItsTask) {
    if (GetParam() > Target::OldGroup) GTEST_SKIP() << "there all stops are by id";
    put("file", "text");
    HeldRequest held(service, GetParam() <= Target::NewGroup ? "omplete" : "/upload/", &Cloud::after);
    ASSERT_EQ(upload("file"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    const CloudFileBasePtr task = tasks().book().uploadsOf(path("file")).value(0);
    disk().stop(QVector<int>{task->id}, 1, false);
    held.mayGoOn = true;
    ASSERT_TRUE(tasks().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    EXPECT_EQ(task->status, STATUS_UP_FINISH);
    EXPECT_EQ(tasks().at(task->getlsid()), task);
}

// The host stops the file in time. Its task has to go when its run has ended. The classic API also has a request that
// deletes what the service has of the upload.
TEST_P(LostAnswers, AFileThatIsStoppedInTimeByItsIdLeavesNothing) {
    if (GetParam() > Target::OldGroup) GTEST_SKIP() << "there all stops are by id";
    service.slow(1_MiB, {"/upload/", {}, 1, Requests::Always});
    put("file", QByteArray(30_MiB, 'x'));
    ASSERT_EQ(upload("file"), 0);
    ASSERT_TRUE(eventually([&] {
        const CloudFileBasePtr task = tasks().book().uploadsOf(path("file")).value(0);
        return task && task->currentSize > 0;
    }));
    const CloudFileBasePtr task = tasks().book().uploadsOf(path("file")).value(0);
    disk().stop(QVector<int>{task->id}, 1, false);
    // The row goes last, in the background. So wait for that, too, before the database is destroyed.
    EXPECT_TRUE(eventually([&] {
        return !tasks().at(task->getlsid()) && CloudDiskDb::instance()->getDownUpTaskList(user(), {}, false).isEmpty();
    }));
    const auto requests = service.seen("IUploadAndDownload");
    const auto deletes = [](const Cloud::Seen& request) { return request.body.contains("<delUploadTask>"); };
    EXPECT_EQ(std::any_of(requests.begin(), requests.end(), deletes), GetParam() >= Target::OldFamily);
    EXPECT_TRUE(space.tree().empty());
}

// The user saves files while the service confirms them, and requests them again. The new content must replace the old.
TEST_P(LostAnswers, FilesThatAreSavedAndRequestedAgainWhileTheyAreConfirmedArriveOnce) {
    if (GetParam() > Target::NewGroup) GTEST_SKIP() << "there an edited file becomes a second one";
    const QStringList names{"alone", "2", "3", "4"};  // the first one is confirmed by itself, the others together
    for (const QString& name : names) put(name, "older text of " + name.toUtf8());
    std::atomic<bool> hasCome{false}, mayGoOn{false};
    service.before({"omplete", {}, 1, Requests::Always}, [&] {
        hasCome = true;
        eventually([&] { return bool(mayGoOn); });
    });
    const auto areSent = [&] {
        const auto all = tasks().book().all();
        return std::all_of(all.begin(), all.end(), [](const auto& task) { return task->status == STATUS_UP_COMMIT; });
    };
    ASSERT_EQ(upload(names[0]), 0);
    ASSERT_TRUE(eventually([&] { return bool(hasCome); }));
    for (const QString& name : names.mid(1)) ASSERT_EQ(upload(name), 0);
    ASSERT_TRUE(eventually(areSent));
    for (const QString& name : names) {
        put(name, "newer and longer text of " + name.toUtf8());
        ASSERT_EQ(upload(name), 0);
    }
    mayGoOn = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    FileTree wanted;
    for (const QString& name : names) wanted[name.toStdString()] = localContent(path(name));
    EXPECT_EQ(space.tree(), wanted);
    service.clearFaults();
}

// While the service confirms a picture, the user exchanges the memory card. The picture with the same path on the next
// card must be uploaded, too.
TEST_P(LostAnswers, APictureOfTheNextMemoryCardIsUploadedBesideOneThatIsConfirmed) {
    if (GetParam() > Target::NewGroup) GTEST_SKIP() << "there an upload isn't marked as sent";
    const MemoryCard card("7F36-734E");
    put("card/1.jpg", "first");
    HeldRequest held(service, "omplete");
    ASSERT_EQ(upload("card/1.jpg"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    ASSERT_TRUE(QDir().rename(path("card"), path("first")));
    card.exchange("1A2B-3C4D");
    put("card/1.jpg", "picture of the next card");
    ASSERT_EQ(upload("card/1.jpg"), 0);
    held.mayGoOn = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(path("first/1.jpg")), 1);
    EXPECT_EQ(count(path("card/1.jpg")), 1);
}

// The service has the whole file, but the client doesn't know that yet. Meanwhile somebody deletes the file there,
// edits it, or moves it to another folder. Only a deleted file may be uploaded again.
TEST_P(LostAnswers, AFileThatWasDeletedBeforeItsEndWasKnownIsUploadedAgain) {
    if (GetParam() < Target::OldFamily || GetParam() == Target::Mounted)
        GTEST_SKIP() << "there a file ends with a request";
    SocketExchange::setTiming({60000, 1});
    for (const QString name : {"deleted.txt", "edited.txt", "moved.txt"}) {
        const bool isDeleted = name == "deleted.txt", isMoved = name == "moved.txt";
        if (isMoved && GetParam() != Target::ClassicTree) continue;  // elsewhere no file can be found by its id
        SCOPED_TRACE(name.toStdString());
        put(name, "text of " + name.toUtf8());
        service.loseAnswer({"/upload/"});
        service.fail(503, {"getSyncUploadTaskInfo", {}, 1, Requests::Always});
        // Fails from the second request on, because the first one gets the upload's address.
        service.fail(503, {"IUploadAndDownload", {}, 2, Requests::Always});
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return space.has(name) && isHeld(); }));
        isDeleted ? space.remove(name) : isMoved ? space.move(name, "other") : space.put(name, "by a relative");
        const FileTree there = space.tree();
        service.clearFaults();
        for (const char* question : {"ContentList", isMoved ? "devapp/IContent" : "ICatalog"})
            service.fail(503, {question, {}, 1, Requests::Always});
        startHeld();
        ASSERT_TRUE(eventually([&] { return service.requests("ContentList") + service.requests("ICatalog") > 0; }));
        EXPECT_TRUE(eventually([&] { return isHeld(); }));
        EXPECT_EQ(space.tree(), there) << "nobody knows whether it is gone";
        service.clearFaults();
        EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
        EXPECT_EQ(count(path(name)), isDeleted || isMoved);
        EXPECT_EQ(space.tree().size(), there.size() + isDeleted);
        service.forgetRequests();
    }
    SocketExchange::setTiming({});
}

TEST_P(LostAnswers, AFolderThatManyRequestAtTheSameMomentIsUploadedOnce) {
    for (int i = 0; i < 20; i++) put(QString("up/a/%1/%2").arg(i % 3).arg(i), "text");
    std::atomic<bool> haveAllAsked{false};  // the upload can't end before this is true
    service.before({"/upload/"}, [&] { eventually([&] { return haveAllAsked.load(); }); });
    std::vector<std::thread> others;
    for (int i = 0; i < 8; i++) others.emplace_back([&] { EXPECT_EQ(upload("up/a"), 0); });
    for (std::thread& other : others) other.join();
    haveAllAsked = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree(), localTree(path("up")));
}

// The user pauses the folder's upload and requests the folder again, before the worker has let go of the file. The
// folder must still be uploaded.
TEST_P(LostAnswers, AFolderThatIsRequestedRightAfterItsPauseIsUploaded) {
    if (GetParam() == Target::ClassicTree) GTEST_SKIP() << "it has no tasks for folders";
    put("up/a/file", "text");
    std::atomic<bool> isAskedAgain{false};  // the upload can't end before this is true
    service.before({"/upload/"}, [&] { eventually([&] { return isAskedAgain.load(); }); });
    ASSERT_EQ(upload("up/a"), 0);
    for (const CloudFileBasePtr& task : tasks().book().listed(Direction::Up)) tasks().book().pause({task->getlsid()});
    EXPECT_EQ(upload("up/a"), 0);
    isAskedAgain = true;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree(), localTree(path("up")));
}

// Writing to an encrypted container changes its ctime, but not its size or mtime. A backup that makes a hard link
// changes the ctime, too. On exFAT, no ctime tells that the container has changed before its stick was taken out. The
// service must get the written file again, but no second copy of the other one.
TEST_P(LostAnswers, AFileOfWhichOnlyTheLastChangeTellsIsUploadedIfItWasWritten) {
    for (const long system : {EXT4_SUPER_MAGIC, FUSE_SUPER_MAGIC, EXFAT_SUPER_MAGIC}) {
        SCOPED_TRACE(system);
        const MemoryCard stick("7F36-734E", system);
        const QString folder = QString::number(system), written = folder + "/written", touched = folder + "/touched";
        for (const QString& name : {written, touched}) putWithOldDate(name, "old " + name.toUtf8());
        put(folder + "/large", QByteArray(4 << 20, 'x') + folder.toUtf8());
        service.slow(1 << 20);
        ASSERT_EQ(upload(folder), 0);
        ASSERT_TRUE(eventually([&] { return hasArrived(written) && hasArrived(touched); }));
        putWithOldDate(written, "new " + written.toUtf8());
        if (system == EXFAT_SUPER_MAGIC) touch(written, true);
        touch(touched, system == EXFAT_SUPER_MAGIC);
        ASSERT_EQ(upload(folder), 0);
        service.clearFaults();
        ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
        for (const QString& name : {written, touched}) EXPECT_EQ(count(path(name)), 1) << name.toStdString();
    }
}

// The user requests a folder again and takes out its disk while an uploaded file is being compared. When the disk is
// back, the service must not get the unchanged file a second time.
TEST_P(LostAnswers, AFileThatVanishesWhileItIsComparedIsComparedAgain) {
    putWithOldDate("a/document", "text");
    put("a/large", QByteArray(4 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(upload("a"), 0);
    const QString document = path("a/document"), away = path("away");
    ASSERT_TRUE(eventually([&] { return hasArrived("a/document"); }));
    ASSERT_TRUE(QFile::setPermissions(document, QFile::ReadOwner));  // changes its ctime
    // While this test has a lease on the file, the worker can't open it.
    QFile file(document);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    fcntl(file.handle(), F_SETSIG, SIGURG);  // SIGIO would end this process
    if (fcntl(file.handle(), F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "this disk knows no leases";
    ASSERT_EQ(upload("a"), 0);
    EXPECT_TRUE(eventually([&] { return fcntl(file.handle(), F_GETLEASE) != F_WRLCK; }));
    EXPECT_TRUE(QFile::rename(document, away));
    fcntl(file.handle(), F_SETLEASE, F_UNLCK);
    EXPECT_TRUE(eventually([&] { return isHeld(); }));
    EXPECT_TRUE(QFile::rename(away, document));
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(document), 1);
}

// The service has all bytes, but the upload hasn't ended yet. Now the user edits the file and requests it again. The
// new content must be uploaded, too.
TEST_P(LostAnswers, AFileThatIsWrittenBetweenItsLastByteAndItsEndIsUploadedWhenItIsRequestedAgain) {
    const auto isToldEarly = std::make_shared<std::atomic<bool>>(false);
    if (GetParam() == Target::OldFamily || GetParam() == Target::OldGroup)
        whenAResultComes = [this, isToldEarly] {
            const auto [told, code] = results().last();
            if (told == path("file") && code == 0 && count(told) == 0) *isToldEarly = true;
        };
    for (const QString asked : {"file", "a"}) {
        SCOPED_TRACE(asked.toStdString());
        const QString name = asked == "a" ? "a/file" : asked;
        std::atomic<bool> mayEnd{false};
        std::atomic<int> atWork{0};
        const auto holdUp = [&] {
            ++atWork;
            eventually([&] { return bool(mayEnd); });
            --atWork;
        };
        for (int i = 0; i < 10; i++) TaskQueueManager::instance()->scheduleGenericTask(holdUp, "test");
        putWithOldDate(name, "old " + name.toUtf8());
        EXPECT_EQ(upload(asked), 0);
        EXPECT_TRUE(eventually([&] { return space.has(name); }));
        putWithOldDate(name, "new " + name.toUtf8());
        EXPECT_EQ(upload(asked), 0);
        mayEnd = true;
        EXPECT_TRUE(eventually([&] { return atWork == 0 && haveAllEnded() && count(path(name)) == 1; }));
    }
    EXPECT_FALSE(*isToldEarly) << "the host hears of an end that is none";
}

// The user pauses the upload while the changed file is being hashed. So the task still has the digest of the old
// content, and the next start must not rely on that.
TEST_P(LostAnswers, AFileThatIsWrittenAndPausedWhileItIsHashedIsUploadedAsItIsNow) {
    constexpr int Size = 20 << 20;
    put("a/other", QByteArray(Size, 'o'));  // so that the folder isn't over when it is requested again
    putWithOldDate("a/file", QByteArray(Size, 'a'));
    service.slow(Size);
    ASSERT_EQ(upload("a"), 0);
    ASSERT_TRUE(eventually([&] { return count(path("a/file")) == 1; }));
    putWithOldDate("a/file", QByteArray(Size, 'b'));
    ASSERT_EQ(upload("a"), 0);
    const auto isAskedAnew = [&] {
        for (const CloudFileBasePtr& task : tasks().book().all()) {
            const bool isNew = task->getsid().isEmpty() && task::state(task->status) == task::State::Running;
            if (task->getlocalPath() != path("a/file") || !isNew) continue;
            tasks().book().pause({task->getlsid()});
            return true;
        }
        return count(path("a/file")) == 1;
    };
    ASSERT_TRUE(eventually(isAskedAnew));
    service.clearFaults();
    for (const CloudFileBasePtr& task : tasks().book().all()) tasks().book().start({task->getlsid()});
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && count(path("a/file")) == 1; }));
}

TEST_P(LostAnswers, AFolderThatIsRequestedAgainBringsWhatIsThereNow) {
    const QStringList small{"a/same", "a/edited", "a/b/same"};
    for (const QString& name : small) put(name, name.toUtf8());
    put("a/large", QByteArray(4 << 20, 'x'));
    put("a/stopped", QByteArray(4 << 20, 'z'));
    put("a/turned", QByteArray(4 << 20, 't'));
    put("a/unwanted/large", QByteArray(4 << 20, 'y'));
    service.slow(1 << 19);
    ASSERT_EQ(upload("a"), 0);
    const auto hasArrived = [&](const QString& name) { return space.has(name); };
    ASSERT_TRUE(eventually([&] { return std::all_of(small.begin(), small.end(), hasArrived); }));
    for (const CloudFileBasePtr& task : tasks().book().all()) {
        const QString name = task->getname();
        if (GetParam() == Target::ClassicTree || (name != "unwanted" && name != "stopped")) continue;
        // The mounted drive's lists don't show this folder, so a user can't stop it.
        if (GetParam() == Target::Mounted && task->nodeType == NodeFolder) continue;
        if (GetParam() == Target::Mounted)
            disk().stop(QVector<int>{task->id}, 1, true);
        else
            disk().stop(QVector<QString>{task->getlsid()}, 1, false);
        ASSERT_TRUE(tasks().book().awaitRun(task->getlsid(), std::chrono::seconds(30)));
    }
    if (GetParam() != Target::ClassicTree && !space.has("a/turned")) {
        QFile::remove(path("a/turned"));
        put("a/turned/file", "a folder now");
    }
    put("a/edited", "edited since");
    put("a/b/c/new", "new");
    ASSERT_TRUE(QFile::link(dir.path(), path("link")));
    ASSERT_EQ(upload("link/a"), 0) << "another path to the same";
    service.clearFaults();
    ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(count(path("a/edited")), 1);
    FileTree there = space.tree(), here = localTree(dir.path());
    std::string all;
    for (const auto& [name, content] : there) all += name + " = " + content + "; ";
    EXPECT_LE(there.size(), 14u) << all;
    for (const auto& [name, content] : here)
        if (name.rfind("a/", 0) == 0 && name != "a/edited") {
            EXPECT_EQ(there[name], content) << name;
        }
}

// "a(1).pdf" has arrived, but the equal file "a.pdf" hasn't. The library must not think that the service has only added
// a number to the name of "a.pdf".
TEST_P(LostAnswers, OfTwoEqualFilesLeaveBoth) {
    for (const char* path : {"reate", "UploadURL", "IUploadAndDownload"})
        service.fail(503, {path, {}, 1, Requests::Always});
    for (const char* name : {"here/a.pdf", "here/a(1).pdf"}) {
        put(name, "known");
        ASSERT_EQ(upload(name), 0);
        ASSERT_TRUE(eventually([&] { return isHeld(); }));
        service.clearFaults();
        hearNothing();
    }
    ASSERT_TRUE(eventually([&] { return space.has("a(1).pdf"); }));
    service.clearFaults();
    for (const CloudFileBasePtr& task : tasks().book().all()) {
        if (task->getname() != "a.pdf") continue;
        tasks().book().start({task->getlsid()});
        EXPECT_TRUE(eventually([&] { return task::isOver(task->status); }));
    }
    ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.tree(), localTree(path("here")));
}

// ---- the same folder goes up again, and other people have changed something at the service ----

class Renewals : public LostAnswers {
protected:
    bool hasEnded(const QString& name) {
        const auto all = tasks().book().all();
        return std::all_of(all.begin(), all.end(), [&](const auto& task) {
            return task->getname() == name || task->nodeType == NodeFolder || task::isOver(task->status);
        });
    }
    bool isBeingScanned() {
        const auto all = tasks().book().all();
        return std::any_of(all.begin(), all.end(),
                           [&](const auto& task) { return tasks().book().scanOf(task->getlsid()); });
    }
};

// One file is always refused. So the folder's task never ends, and each request continues it.
TEST_P(Renewals, EachDayLeaveNoNewCopies) {
    const QString refused = "what?";
    put("up/" + refused, "text");
    service.put("content of somebody else", "known on day 2");
    for (int day = 0; day < 4; day++) {
        const QByteArray today = " on day " + QByteArray::number(day);
        for (const char* name : {"mine", "theirs", "known"}) put(QString("up/") + name, name + today);
        if (day == 1) space.put("up/theirs", "edited by a relative");
        if (day == 2) disk().accountLoginOut(), disk().loadListData();
        ASSERT_EQ(upload("up"), 0);
        const auto hasCome = [&] { return hasEnded(refused) && count(path("up/mine")) && count(path("up/theirs")); };
        EXPECT_TRUE(eventually(hasCome)) << day;
        EXPECT_EQ(space.read("up/mine"), "mine" + today);
        EXPECT_EQ(space.read("up/known"), "known" + today);
        EXPECT_EQ(space.read(day ? "up/theirs(1)" : "up/theirs"), "theirs" + today);
    }
    EXPECT_EQ(space.read("up/theirs"), "edited by a relative");
    EXPECT_EQ(space.tree().size(), 5u + (GetParam() == Target::Personal));
}

// To find a file of a family or group, the library lists its folder, which takes several requests. It must not do that
// for each file.
TEST_P(Renewals, OfManyFilesDontEachListAll) {
    if (GetParam() <= Target::SafeBox) GTEST_SKIP() << "a file is asked for by its id";
    constexpr int Files = 300, Looks = 2 * Files;
    put("up/what?", "text");
    for (const QByteArray day : {"first ", "second ", "third "}) {
        SCOPED_TRACE(day.toStdString());
        for (int i = 0; i < Files; ++i) put(QString("up/%1").arg(i), day + QByteArray::number(i));
        for (int i = 0; day == "third " && i < 50; ++i) space.put(QString("up/+%1").arg(i), "of a relative");
        service.forgetRequests();
        ASSERT_EQ(upload("up"), 0);
        for (int i = 0; i < Files; ++i) {
            const QByteArray text = day + QByteArray::number(i);
            ASSERT_TRUE(eventually([&] { return space.read(QString("up/%1").arg(i)) == text; })) << i;
        }
        EXPECT_TRUE(eventually([&] { return hasEnded("what?"); }));
        EXPECT_LT(service.requests("ContentList"), Looks * 3 / 2);
    }
    EXPECT_EQ(space.tree().size(), 1u + Files + 50);
}

// The user stops a film at its last bytes and requests its folder again, so another task takes the upload over. After the
// next login, this task must still know that it may replace the film.
TEST_P(Renewals, ReplaceWhatAStoppedTaskHadBegun) {
    put("up/what?", "text");
    for (const int size : {6'000'000, 6}) {  // the small film is requested together with the other small files
        SCOPED_TRACE(size);
        const QString film = QString("up/film of %1").arg(size);
        put(film, QByteArray(size, 'x'));
        HeldRequest held(service, "omplete");
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
        const auto films = [&] { return lsidsOf(tasks().book().uploadsOf(path(film))); };
        const auto stopped = films();
        tasks().book().stop(stopped);
        for (int i = 0; i < 20; i++) put(QString("up/%1 beside %2").arg(i).arg(size), "text " + QByteArray::number(i));
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return films() != stopped && tasks().book().hasRun(films().value(0)); }));
        held.mayGoOn = true;
        ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path(film)); }));
        disk().accountLoginOut(), disk().loadListData();
        put(film, "second cut of " + QByteArray::number(size));
        ASSERT_EQ(upload("up"), 0);
        EXPECT_TRUE(eventually([&] { return count(path(film)) == 1 && space.read(film).startsWith("second"); }));
        EXPECT_FALSE(space.has(film + "(1)"));
    }
}

// The pictures of the second memory card have the same paths as those of the first card, but must not replace them.
TEST_P(Renewals, ReplaceNothingThatMayBeAnotherFile) {
    put("up/what?", "text");
    for (const char* card : {"first", "second"}) {
        put("up/picture", QByteArray("of the ") + card + " card");
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path("up/picture")); }));
        // askedAt = 0: this may be another file by now, so the next upload must replace nothing.
        for (const CloudFileBasePtr& task : tasks().book().all()) task->askedAt = 0;
    }
    EXPECT_EQ(space.read("up/picture"), "of the first card");
    EXPECT_EQ(space.read("up/picture(1)"), "of the second card");
}

// The user empties a memory card and fills it again. The new pictures must not replace the old ones in the cloud.
TEST_P(Renewals, ReplaceNothingThatHadGoneFromThisDisk) {
    put("up/what?", "text");
    const auto bring = [&](const QByteArray& picture) {
        for (const char* name : {"up/new", "up/back"}) put(name, name + picture);
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path("up/new")) && count(path("up/back")); }));
    };
    bring(" first");
    space.put("up/back", "edited by a relative");  // so the next upload of this file gets a number in its name
    bring(" retouched");
    const auto there = space.tree();
    for (const char* name : {"up/new", "up/back"}) QFile::remove(path(name));
    ASSERT_EQ(upload("up"), 0);
    disk().accountLoginOut(), disk().loadListData();
    put("up/new", "of the next card");
    put("up/back", "up/back retouched");
    service.forgetRequests();
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path("up/new")); }));
    EXPECT_EQ(space.read("up/new"), "up/new retouched");
    EXPECT_EQ(space.read("up/new(1)"), "of the next card");
    EXPECT_EQ(space.tree().size(), there.size() + 1);
}

// The process ends when the service has a picture, but its answer was lost. The user sees the picture in the cloud,
// empties the memory card and takes new pictures, which get the old names.
TEST_P(Renewals, ReplaceNoPictureOfACardThatWasEmptiedAfterAKill) {
    const MemoryCard card("7F36-734E");
    put("up/picture", "first");
    service.loseAnswer({"omplete", {}, 1, Requests::Always});
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return space.has("up/picture"); }));
    disk().accountLoginOut();
    put("up/picture", "of the next day");
    service.clearFaults();
    disk().loadListData();
    if (GetParam() == Target::SafeBox) upload("up");  // opens the safe box again
    ASSERT_TRUE(eventually([&] { return count(path("up/picture")) == 1 && haveAllEnded(); }));
    EXPECT_EQ(space.read("up/picture"), "first");
    EXPECT_EQ(space.read("up/picture(1)"), "of the next day");
}

// The service creates the files, but the answers get lost. Before the next login, a backup links the files, or their
// stick is taken out and put back.
TEST_P(Renewals, FindWhatHadComeFromAStick) {
    for (const long system : {FUSE_SUPER_MAGIC, EXFAT_SUPER_MAGIC}) {
        SCOPED_TRACE(system);
        const MemoryCard stick("7F36-734E", system);
        const QStringList names{QString("%1.jpg").arg(system), QString("%1.pdf").arg(system)};
        hearNothing();
        for (const QString& name : names) {
            space.put(name, "other");  // so the service calls the new file "name(1)"
            putWithOldDate(name, "known");
            ASSERT_EQ(upload(name), 0);
        }
        ASSERT_TRUE(eventually([&] { return isHeld() && isQuiet(); }));
        ASSERT_EQ(disk().accountLoginOut(), 0);
        for (const QString& name : names) touch(name, system == EXFAT_SUPER_MAGIC);
        service.clearFaults();
        disk().loadListData();
        if (GetParam() == Target::SafeBox) upload(names[0]);  // opens the safe box again
        EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
        EXPECT_EQ(space.tree().size(), system == FUSE_SUPER_MAGIC ? 4u : 8u);
    }
}

// The user stops the upload of a picture too late, so the picture is in the cloud. Then they empty the memory card and
// take a new picture, which gets the old name.
TEST_P(Renewals, ReplaceNoPictureOfACardThatWasEmptiedAfterALateStop) {
    const MemoryCard card("7F36-734E");
    put("picture", "first");
    HeldRequest held(service, "omplete", &Cloud::after);
    ASSERT_EQ(upload("picture"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    stopAll();
    held.mayGoOn = true;
    ASSERT_TRUE(tasks().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    put("picture", "of the next day");
    ASSERT_EQ(upload("picture"), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && space.has("picture(1)"); }));
    EXPECT_EQ(space.read("picture"), "first");
}

// The file is still being copied to the memory card when its upload begins. The service knows the first part already, so
// it has this part as a complete file at once. The whole file must replace it.
TEST_P(Renewals, ReplaceThePartOfAFileThatIsStillBeingCopiedToACard) {
    if (GetParam() > Target::NewGroup) GTEST_SKIP() << "there nothing is replaced";
    const MemoryCard card("7F36-734E");
    for (const bool isAnswered : {true, false}) {
        const QString name = isAnswered ? "film" : "film without an answer";
        SCOPED_TRACE(name.toStdString());
        put(name, "known");
        service.before({"reate"}, [&] { put(name, "known and the rest of the " + name.toUtf8()); });
        if (!isAnswered) service.loseAnswer({"reate"});
        ASSERT_EQ(upload(name), 0);
        EXPECT_TRUE(eventually([&] { return haveAllEnded() && count(path(name)) == 1; }));
        EXPECT_EQ(space.tree().size(), isAnswered ? 1u : 2u);
    }
}

// If somebody has moved the uploaded folder "up" into an archive, the next upload makes a new folder "up". If "up" was
// only renamed to "up(1)", the upload goes into it.
TEST_P(Renewals, GoToThePlaceThatIsNamed) {
    put("up/what?", "text");
    const auto bring = [&](const QByteArray& text) {
        for (const char* name : {"up/a", "up/sub/b"}) put(name, name + text);
        ASSERT_EQ(upload("up"), 0);
        EXPECT_TRUE(eventually([&] { return hasEnded("what?") && count(path("up/a")) && count(path("up/sub/b")); }));
    };
    put("up/gone", "has arrived");
    bring(" 1");
    QFile::remove(path("up/gone"));
    space.move("up", "archive");
    bring(" 2");
    EXPECT_EQ(space.read("archive/up/a"), "up/a 1");
    EXPECT_EQ(space.read("archive/up/sub/b"), "up/sub/b 1");
    EXPECT_TRUE(space.has("archive/up/gone"));
    EXPECT_EQ(space.read("up/a"), "up/a 2");
    EXPECT_EQ(space.read("up/sub/b"), "up/sub/b 2");
    space.move("up/sub", "archive");
    bring(" 3");
    EXPECT_EQ(space.read("archive/sub/b"), "up/sub/b 2");
    EXPECT_EQ(space.read("up/a"), "up/a 3");
    EXPECT_EQ(space.read("up/sub/b"), "up/sub/b 3");
    space.misname("up", "up(1)");
    space.misname("up(1)/sub", "sub(1)");
    bring(" 4");
    EXPECT_EQ(space.read("up(1)/a"), "up/a 4");
    EXPECT_EQ(space.read("up(1)/sub(1)/b"), "up/sub/b 4");
    EXPECT_FALSE(space.has("up"));
}

// Somebody moves the folder before all of it has arrived. The next request uploads all files to the old place, also
// those that had arrived.
TEST_P(Renewals, GoWholeToThePlaceThatIsNamed) {
    for (int i = 0; i < 30; i++) put(QString("here/up/%1/%2").arg(i % 3).arg(i), QByteArray(i * 1000, 'x') + char(i));
    put("here/up/large", QByteArray(12 << 20, 'l'));
    service.slow(2 << 20);
    ASSERT_EQ(upload("here/up"), 0);
    ASSERT_TRUE(eventually([&] { return space.tree().size() > 10; }));
    disk().accountLoginOut();
    space.move("up", "archive");
    const FileTree archive = space.tree();
    service.clearFaults();
    disk().loadListData();
    ASSERT_EQ(upload("here/up"), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    FileTree there = space.tree();
    for (const auto& [name, content] : archive) EXPECT_EQ(there[name], content) << name;
    for (const auto& [name, content] : localTree(path("here"))) EXPECT_EQ(there[name], content) << name;
}

// The service can't tell whether the folder was moved. New files are still uploaded. But an edited file fails, because
// the library doesn't know where the file is that it should replace.
TEST_P(Renewals, GoOnWhileNobodyTellsWhereTheirFolderIs) {
    const struct {
        QString up;
        int files, size;
    } cases[] = {{"large", 1, 700000}, {"small", 3, 0}};  // small files go up in another way, many at a time
    for (const auto& [up, files, size] : cases) {
        SCOPED_TRACE(up.toStdString());
        const QString edited = up + "/edited", added = up + "/new", below = up + "/sub/new";
        put(up + "/what?", "text");
        put(edited, "old in " + up.toUtf8());
        ASSERT_EQ(upload(up), 0);
        ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path(edited)); }));
        QStringList busy;
        for (int i = 0; i < files; ++i)
            busy << put(up + '/' + QString::number(i), up.toUtf8() + QByteArray(size + i, 'x'));
        std::atomic<bool> hasBegun{false}, mayGoOn{false};
        service.before({"/upload/"}, [&] {
            hasBegun = true;
            eventually([&] { return bool(mayGoOn); });
        });
        ASSERT_EQ(upload(up), 0);
        ASSERT_TRUE(eventually([&] { return hasBegun && !isBeingScanned(); }));
        for (const char* look : {"/file/checkExists", "ContentList"})
            service.fail(503, {look, {}, 1, Requests::Always});
        space.move(up, "archive");
        for (const QString& name : {edited, added, below}) put(name, name.toUtf8());
        ASSERT_EQ(upload(up), 0);
        EXPECT_TRUE(eventually([&] { return count(path(added)) && count(path(below)); }));
        mayGoOn = true;
        const auto hasFailed = [](const auto& task) { return task->getname() == "edited" && task->error != 0; };
        EXPECT_TRUE(eventually([&] {
            const auto all = tasks().book().all();
            return std::all_of(busy.begin(), busy.end(), [&](const QString& file) { return count(file); }) &&
                   std::any_of(all.begin(), all.end(), hasFailed);
        }));
        EXPECT_EQ(space.read("archive/" + edited), "old in " + up.toUtf8());
        service.clearFaults();
        stopAll();
    }
}

// If the service is unavailable, the folder's scan must fail, instead of thousands of files one by one. Another upload
// that still waits for its address is no proof that the service can be reached.
TEST_P(Renewals, FailTogetherWhileOthersOnlyTryToBeUploaded) {
    put("up/what?", "text");
    put("up/first", "has arrived");
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return isHeld() && hasEnded("what?") && count(path("up/first")); }));
    std::promise<void> tries, mayGoOn;
    service.before({"/file/create"}, [&] {
        tries.set_value();
        mayGoOn.get_future().wait();
    });
    put("other", "another file");
    ASSERT_EQ(upload("other"), 0);
    tries.get_future().wait();
    for (const char* look : {"/file/checkExists", "ContentList"}) service.fail(503, {look, {}, 1, Requests::Always});
    put("up/new", "new");
    ASSERT_EQ(upload("up"), 0);
    EXPECT_TRUE(eventually([&] { return cache().book().tops(Direction::Up).first()->error != 0; }));
    EXPECT_EQ(count(path("up/new")), 0);
    mayGoOn.set_value();
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return startHeld(), count(path("up/new")) == 1; }));
}

// While the user is logged out, somebody moves the folder at the service. After the login, the unfinished upload goes
// on and must put the file into the moved folder.
TEST_P(Renewals, FollowTheirFolderWhileTheyMerelyGoOn) {
    if (GetParam() == Target::SafeBox) GTEST_SKIP() << "it is closed after a logout";
    put("up/small", "small");
    put("up/large", QByteArray(12 << 20, 'l'));
    service.slow(2 << 20);
    ASSERT_EQ(upload("up"), 0);
    const auto hasBegun = [](const auto& task) { return task->getname() == "large" && !task->getsid().isEmpty(); };
    ASSERT_TRUE(eventually([&] {
        const auto all = tasks().book().all();
        return space.has("up/small") && std::any_of(all.begin(), all.end(), hasBegun);
    }));
    disk().accountLoginOut();
    space.move("up", "archive");
    service.forgetUploads();
    service.clearFaults();
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_TRUE(space.has("archive/up/large"));
    EXPECT_FALSE(space.has("up"));
}

// The service refuses to complete the file, so the next try must upload it again. That must also work for old tasks,
// which have no MD5 digest.
TEST_P(Renewals, LeaveOutNothingWhoseEndWasRefused) {
    put("a.txt", "text");
    service.refuse("1909019999", {"omplete", {}, 1, Requests::Always});
    ASSERT_EQ(upload("a.txt"), 0);
    ASSERT_TRUE(eventually([&] { return isHeld(); }));
    for (const CloudFileBasePtr& task : tasks().book().all()) task.staticCast<CloudFile>()->setMD5({});
    service.clearFaults();
    ASSERT_TRUE(eventually([&] { return haveAllEnded(); }));
    EXPECT_EQ(space.read("a.txt"), "text");
    EXPECT_EQ(space.tree().size(), 1u);
}

// Somebody edits the file at the service while its upload runs, or right after it. The user's newer version must not
// replace theirs.
TEST_P(Renewals, LeaveWhatAnotherDeviceHasSavedMeanwhile) {
    put("up/what?", "text");
    const struct {
        const char* name;
        int files;
        bool isNew;
        const char* refusal = nullptr;  // the service's answer when the library looks at the edited file
    } cases[] = {{"renewed", 1, false},
                 {"renewed together", 3, false},
                 {"saved at its end", 1, true},
                 {"renewed unseen", 1, false, "04290001"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        QStringList names;
        for (int i = 0; i < each.files; i++) names << QString("up/%1 %2").arg(each.name).arg(i);
        const auto save = [&](const QByteArray& text) {
            for (const QString& name : names) put(name, text + name.toUtf8());
        };
        const auto haveCome = [&] {
            return hasEnded("what?") &&
                   std::all_of(names.begin(), names.end(), [&](const QString& name) { return count(path(name)) == 1; });
        };
        save("first ");
        if (!each.isNew) {
            ASSERT_EQ(upload("up"), 0);
            ASSERT_TRUE(eventually(haveCome));
            save("second ");
        }
        const auto relative = [&] {
            for (const QString& name : names) space.put(name, "edited by a relative");
            if (each.isNew) save("second ");
            for (const char* look : {"ownloadUrl", "ContentList"})
                if (each.refusal) service.refuse(each.refusal, {look, {}, 1, Requests::Always});
        };
        each.isNew ? service.after({"omplete"}, relative)
                   : service.before({"/upload/", {}, 1, each.files}, relative);  // before the first file is complete
        ASSERT_EQ(upload("up"), 0);
        EXPECT_TRUE(eventually(haveCome));
        service.clearFaults();
        for (const QString& name : names) {
            EXPECT_EQ(space.read(name), "edited by a relative");
            EXPECT_EQ(space.read(name + "(1)"), "second " + name.toUtf8());
        }
    }
}

// Somebody moves the file to another folder at the service and edits it there, while the user's newer version is being
// uploaded. Neither may replace the other, even if the upload was interrupted by a logout.
TEST_P(Renewals, LeaveWhatWasMovedAndEditedMeanwhile) {
    put("up/what?", "text");
    for (const bool isInterrupted : {false, true}) {
        if (isInterrupted && GetParam() == Target::SafeBox) break;  // it is closed after a logout
        SCOPED_TRACE(isInterrupted);
        const QString film = isInterrupted ? "interrupted film" : "film", name = "up/" + film;
        put(name, "first cut");
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path(name)) == 1; }));
        put(name, "second cut of the " + film.toUtf8() + QByteArray(12 << 20, 'x'));
        HeldRequest held(service, "/upload/");
        ASSERT_EQ(upload("up"), 0);
        ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
        if (isInterrupted) disk().accountLoginOut();
        space.move(name, "archive");
        space.put("archive/" + film, "edited by a relative");
        held.mayGoOn = true;
        if (isInterrupted) disk().loadListData();
        EXPECT_TRUE(eventually([&] { return hasEnded("what?") && count(path(name)) == 1; }));
        EXPECT_TRUE(space.read("archive/" + film) == "edited by a relative");  // EXPECT_EQ would print the whole film
        EXPECT_TRUE(space.has(name));
    }
}

// The folder exists at the service, and the library has to look for it in a list. Meanwhile somebody deletes files all
// the time, so no list is sure to be complete. But each one has the folder, and the new files must go into it.
TEST_P(Renewals, FindTheirFolderWhileOthersTidyUp) {
    if (GetParam() != Target::NewGroup) GTEST_SKIP() << "the service tells the existing folder's id";
    int next = 0;
    for (int i = 0; i < 250; ++i) space.put(QString("picture %1").arg(i), "x");
    space.put("up/old.txt", "old");
    put("up/new.txt", "new");
    service.before({"ContentList", {}, 1, Requests::Always}, [&] {
        if (next < 100) space.remove(QString("picture %1").arg(next++));
    });
    ASSERT_EQ(upload("up"), 0);
    EXPECT_TRUE(eventually([&] { return isQuiet() && space.has("up/new.txt"); }));
    EXPECT_FALSE(isHeld());
}

// A logout interrupts the first upload of a film. The service doesn't show the film yet, but the upload must go on
// instead of beginning anew.
TEST_P(Renewals, GoOnIfTheServiceDoesntShowTheFileYet) {
    put("film", QByteArray(12 << 20, 'x'));
    // Families and groups also have codes of their own with which they refuse a file's address for good.
    service.refuse(isFamily() ? "1809011607" : "1909011532", {"DownLoadURL", {}, 1, Requests::Always});
    HeldRequest held(service, "/upload/");
    ASSERT_EQ(upload("film"), 0);
    ASSERT_TRUE(eventually([&] { return bool(held.hasCome); }));
    disk().accountLoginOut();
    held.mayGoOn = true;
    disk().loadListData();
    if (GetParam() == Target::SafeBox) upload("film");  // opens the safe box again
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && space.has("film"); }));
    EXPECT_EQ(service.requests("/file/create"), 1);
}

// Before the library completes several uploads that replace files, it asks for the digests of these files. The answer
// lacks them, and somebody has edited the files. So nothing may be replaced.
TEST_P(Renewals, ReplaceNothingWithoutADigest) {
    if (GetParam() > Target::SafeBox) GTEST_SKIP() << "nothing is asked for many";
    put("up/what?", "text");
    const QStringList names{"up/1", "up/2", "up/3"};
    const auto save = [&](const QByteArray& text) {
        for (const QString& name : names) put(name, text + name.toUtf8());
        ASSERT_EQ(upload("up"), 0);
        EXPECT_TRUE(eventually([&] {
            return hasEnded("what?") &&
                   std::all_of(names.begin(), names.end(), [&](const QString& name) { return count(path(name)) == 1; });
        }));
    };
    save("first ");
    QByteArrayList items;
    for (const QString& name : names)
        items << R"({"url": "http://there", "fileId": ")" + space.id(name).toUtf8() + "\"}";
    const QByteArray answer = R"({"code": "0000", "success": true, "data": {"items": [)" + items.join(',') + "]}}";
    service.replaceAnswer(200, answer, {"/file/batchGetDownloadUrl", {}, 1, Requests::Always});
    std::atomic<int> sent{0};
    std::atomic<bool> areEdited{false};
    service.before({"/upload/", {}, 1, names.size()}, [&] {
        if (++sent == names.size()) {
            for (const QString& name : names) space.put(name, "edited by a relative");
            areEdited = true;
        }
        eventually([&] { return areEdited.load(); });
    });
    save("second ");
    service.clearFaults();
    for (const QString& name : names) EXPECT_EQ(space.read(name), "edited by a relative");
}

// Before the library completes uploads that replace files, it checks that nobody has edited these files. The user stops
// the uploads during this check. So nothing may be replaced.
TEST_P(Renewals, ReplaceNothingWhenTheyAreStoppedInTime) {
    if (GetParam() > Target::SafeBox) GTEST_SKIP() << "nothing is asked for many";
    put("up/what?", "text");
    const QStringList names{"up/1", "up/2", "up/3"};
    for (const QString& name : names) put(name, "first");
    ASSERT_EQ(upload("up"), 0);
    ASSERT_TRUE(eventually([&] { return hasEnded("what?") && count(path("up/1")) == 3; }));
    for (const QString& name : names) put(name, "second " + name.toUtf8());
    std::atomic<int> sent{0}, looks{0};
    std::atomic<bool> areStopped{false};
    service.before({"/upload/", {}, 1, names.size()}, [&] {
        ++sent;
        eventually([&] { return sent >= names.size(); });
    });
    service.before({"ownloadUrl", {}, 1, Requests::Always}, [&] {
        if (sent < names.size()) return;
        if (looks++ == 0) {
            stopAll();
            areStopped = true;
        }
        eventually([&] { return bool(areStopped); });
    });
    ASSERT_EQ(upload("up"), 0);
    EXPECT_TRUE(eventually([&] { return areStopped && tasks().book().awaitRuns(Direction::Up, {}); }));
    for (const QString& name : names) EXPECT_EQ(space.read(name), "first");
}

INSTANTIATE_TEST_SUITE_P(Roads, Renewals,
                         ::testing::Values(Target::Personal, Target::SafeBox, Target::NewFamily, Target::NewGroup));
INSTANTIATE_TEST_SUITE_P(Roads, LostAnswers,
                         ::testing::Values(Target::Personal, Target::SafeBox, Target::NewFamily, Target::NewGroup,
                                           Target::OldFamily, Target::OldGroup, Target::Mounted, Target::ClassicTree));

}  // namespace
