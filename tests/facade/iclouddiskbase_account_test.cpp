// What happens to an account's transfer tasks at a login, a logout and a restart.
#include <QElapsedTimer>
#include <QScopeGuard>
#include <future>

#include "cache/taskkeys.h"
#include "cache/taskrun.h"
#include "db/clouddb.h"
#include "mount/cloudmountcache.h"
#include "schedule/queues.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/fulldisk.h"
#include "tests/schedule/fakedisk.h"

// Takes transfer tasks of the disk and of the mounted drive through logins, logouts and restarts,
// and checks who gets them back and which requests are refused. Usually FakeDisk holds the
// transfers in work, the user changes, and then the books or the rows are counted. Tests of
// overlapping calls hold a TaskRun or the database, so that a login or logout has to wait; a shut
// Gate::Loading shows that it has begun. Such a run has to be released before the test waits for a
// call that depends on it, or both would wait for each other.
class AccountTasks : public FacadeTest {
protected:
    // Changes the number of the current user and nothing else: the account's name stays the same.
    // Tasks are kept apart by this number, so it is enough to make another user.
    static void logInAs(int userId) {
        AccountManager::instance()->setCurrentUserID(userId);
        disk().loadListData();
    }
    static void restart() {  // for the tasks, this is like a restart
        EXPECT_EQ(disk().accountLoginOut(), 0);
        disk().loadListData();
    }
    // Counts tasks of whatever status, also finished ones and stopped ones that are still in the
    // book. Those of the mounted drive are in a book of their own and aren't counted.
    static int taskCount() { return cache().book().all().size(); }
    // Returns with a.txt in work and the transfers still blocked, so a test that wants it to
    // finish has to call unblock(). A failed ASSERT leaves this helper but not the test that
    // called it.
    void beginUpload() {
        transfers.block();
        ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
        ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    }
    FakeDisk transfers;
};

TEST_F(AccountTasks, LogoutEndsATransferAndTheNextLoginGoesOn) {
    beginUpload();
    // The transfer is still blocked, so the logout can return only if it ends the transfer by
    // itself.
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_EQ(transfers.inWork(), 0);
    EXPECT_EQ(taskCount(), 0);
    EXPECT_TRUE(disk().getCurrentAccount().isEmpty());
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    disk().setDefaultDownloadDir(path("down"));
    EXPECT_EQ(uploadAll({path("a.txt")}), 1);  // nobody is logged in
    EXPECT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 1);
    EXPECT_EQ(disk().openFile(user(), request, false), 1);

    // Opened before the login, so that the upload which the login starts again can run to its end.
    transfers.unblock();
    disk().loadListData();
    EXPECT_EQ(taskCount(), 1);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"a.txt"}; }));
}

TEST_F(AccountTasks, EachLoginTellsTheStatusOfTheAccount) {
    for (const int status : {7, 8}) {  // the same user logs in again, whose tasks are loaded already
        AccountManager::instance()->setCurrentUserCutoverStatus(status);
        disk().loadListData();
        EXPECT_EQ(ICloudDisk::m_cutoverStatus, status);
    }
}

TEST_F(AccountTasks, AnotherAccountSeesNoneOfThem) {
    beginUpload();
    const int first = user();
    // No logout comes first: the login alone has to put the former user's tasks away.
    logInAs(first + 1);
    EXPECT_EQ(taskCount(), 0);
    transfers.unblock();
    logInAs(first);
    EXPECT_EQ(taskCount(), 1);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"a.txt"}; }));
}

TEST_F(AccountTasks, TheNextAccountGetsNothingOfTheFormer) {
    transfers.block();
    // The second user may come after a logout or directly after the first. Both ways have to
    // forget the folder, the waiting files and the tasks.
    for (const bool isLogout : {true, false}) {
        const auto change = [&] {
            EXPECT_EQ(isLogout ? disk().accountLoginOut() : 0, 0);
            if (isLogout) disk().setH5currentDirId(user(), Root, 0);  // a late request of the former user's page
            // Each change takes the next higher number, so no round meets a user of an earlier
            // one.
            logInAs(user() + 1);
            EXPECT_EQ(ICloudDisk::getH5CurrentUserId(), user()) << "or commands for all would mean nobody's tasks";
        };
        disk().setH5currentDirId(user(), Root, 0);
        change();
        // The folder told at the start of the round was that of the former user, so this file may
        // not go there. It waits, and the second change() has to drop it.
        disk().commandLineUpload({put("a.txt", "text")}, 0, {}, {});
        EXPECT_EQ(taskCount(), 0) << "it waits until this user's page tells its folder";
        change();
        // The new page tells its folder now. A count of 0 shows that the file which the user
        // before left waiting isn't uploaded for this one.
        disk().setH5currentDirId(user(), Root, 0);
        EXPECT_EQ(taskCount(), 0);
    }
    ASSERT_EQ(uploadAll({path("a.txt")}), 0);
    const CloudFileBasePtr former = cache().book().all().first();
    // Paused, the former user's task stays unfinished. The next user then uploads the very same
    // path and must get one task of his own, without meeting this one.
    cache().book().pause({former->getlsid()});
    AccountManager::instance()->setCurrentUserID(user() + 1);
    disk().refreshAccountId(disk().getCurrentAccount());
    ASSERT_EQ(uploadAll({path("a.txt")}), 0);
    EXPECT_EQ(taskCount(), 1);
    transfers.unblock();
}

// A request of the former user's page may come after the next user has logged in. Then it must have no effect.
TEST_F(AccountTasks, ALateRequestOfTheFormersPageTouchesNothingOfTheNext) {
    transfers.block();
    const int former = user();
    logInAs(former + 1);
    disk().setH5currentDirId(user(), "shown", 0);
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);

    // The former number with a command for all: it may not reach the task that the present user
    // has just added.
    disk().h5OperateTransferEx(former, UploadList, StopAll, QVector<QString>(), {}, 0, {});
    ASSERT_EQ(taskCount(), 1);
    EXPECT_NE(cache().book().all().first()->status, STATUS_UP_STOP);
    QVector<QString> paths{put("private.txt", "text")}, results;
    EXPECT_EQ(
        disk().h5UploadEx(Root, former, paths, results, PersonalSpace, 0, {}, {}, 0, "late", {}, {}, 0, {}, {}, 0, {}),
        1);
    EXPECT_EQ(disk().h5MountUploadEx(Root, former, paths, results, PersonalSpace, 0, {}, {}, 0, "late", {}, {}), 1);
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    QDir().mkpath(path("down"));
    EXPECT_EQ(disk().downloadEx({request}, former, path("down"), {}), 1);
    EXPECT_EQ(disk().mountDownloadEx({request}, former, path("down"), {}), 1);
    EXPECT_EQ(disk().openFile(former, request, false), 1);
    EXPECT_EQ(taskCount(), 1);
    // Neither the current user nor the folder that his page shows may change by this.
    disk().setH5currentDirId(former, Root, 0);
    EXPECT_EQ(ICloudDisk::getH5CurrentUserId(), user());
    EXPECT_EQ(ICloudDisk::h5CurrentDirId(), "shown");
    transfers.unblock();
}

// A logout first waits a moment for a "start all" that is being carried out. Meanwhile the host may log in again, even
// in a hook that this command calls. Then the logout mustn't leave the gates shut.
TEST_F(AccountTasks, ALogoutThatALoginHasPassedShutsNothing) {
    std::future<int> logout;
    std::atomic<bool> hasLoggedIn{false};
    HostHooks hooks;
    // Called for the click itself and by the thread that carries out "start all". Only the second
    // kind is wanted, and only once: logout.valid() is true from the first time on.
    hooks.resetListUI = [&, clicker = std::this_thread::get_id()](int, int) {
        if (std::this_thread::get_id() == clicker || logout.valid()) return;
        // Set so that its return to 0 shows that the logout in the other thread has begun.
        ICloudDisk::m_isHaveNewAccountLogin = 1;
        logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        EXPECT_TRUE(eventually([] { return ICloudDisk::m_isHaveNewAccountLogin == 0; })) << "until it has begun";
        // The logout is waiting for the very command that called this hook, so it can't end here.
        // Hence the limit of 300 ms.
        logout.wait_for(std::chrono::milliseconds(300));
        disk().loadListData();
        hasLoggedIn = true;
    };
    installHostHooks(hooks);
    disk().startAll(1);
    ASSERT_TRUE(eventually([&] { return hasLoggedIn.load(); }));
    logout.wait();
    // The hook refers to local variables of this test and has to be gone before they are.
    installHostHooks({});
    for (const TaskBook* book : {&cache().book(), &CloudMountCache::instance()->book()})
        EXPECT_FALSE(book->isShut(Gate::Loading));
}

TEST_F(AccountTasks, ALoginThatPassesALogoutOpensWhatThatHasShut) {
    CloudMountCache& drive = *CloudMountCache::instance();
    const auto file = drive.makeUploadNode(-1, {}, put("a.txt", "text"), Root, MountedPds, "a", {}, {}, {}, true);
    // The test itself holds a run of the mounted drive, and the logout has to wait for it with the
    // gates already shut.
    TaskRunPtr run = TaskRun::take(drive, file->getlsid());
    ASSERT_TRUE(run);
    auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
    ASSERT_TRUE(eventually([&] { return drive.book().isShut(Gate::Loading); }));
    const QString account = AccountManager::instance()->getCurrentAccount();
    const auto login = std::async(std::launch::async, [&account] { disk().refreshAccountId(account); });
    // The run is still held, so the logout ends here because a login has passed it, which is what
    // -1 means. Only then is the run released, for which the login still waits.
    EXPECT_EQ(logout.get(), -1);
    run.reset();
    login.wait();
    EXPECT_FALSE(drive.book().isShut(Gate::Loading));
    disk().startAll(1);
    EXPECT_TRUE(eventually([&] { return !drive.book().isShut(Gate::StopUploads); })) << "what a person starts goes";
}

TEST_F(AccountTasks, ALatePageBringsNoneOfThemIntoTheNextDrive) {
    constexpr char Other[] = "13900005678";
    beginUpload();
    const int former = user();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    service.addAccount(Other, Cloud::Password);
    logIn(Other);
    // The late page names the former user after the next one has logged in but before the lists
    // are loaded. loadListData() has to go by the login, not by this number.
    ICloudDisk::h5SetCurrentUserId(former);
    disk().loadListData();
    EXPECT_EQ(taskCount(), 0);
    EXPECT_NE(user(), former);
    EXPECT_EQ(ICloudDisk::getH5CurrentUserId(), user());
    transfers.unblock();
    // The accounts are kept in a singleton, which outlives the test. Without this, later tests
    // would find a second login.
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// The host loads the tasks of a user who has logged out since. The library mustn't load those of the present user
// instead.
TEST_F(AccountTasks, AnAccountWithoutALoginGetsNoneOfAnother) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    logIn(Other);
    const int other = user();
    // The login goes, but the number read before is still known for this account. The test uses it
    // below as that user's page would.
    AccountManager::instance()->deleteLoginAccount(Other, true);
    logIn();
    beginUpload();
    disk().refreshAccountId(Other);
    EXPECT_EQ(taskCount(), 0);
    EXPECT_EQ(uploadAll({path("a.txt")}), 1) << "the page of who is here";
    QVector<QString> paths{path("a.txt")}, results;
    // The upload is accepted for the user whose lists are loaded, though he has no login at
    // present. It must not show among the tasks of the one who is logged in, and must be there
    // when its owner logs in again.
    EXPECT_EQ(disk().h5UploadEx(Root, other, paths, results, 0, 0, {}, {}, 0, "b", {}, {}, 0, {}, {}, 0, {}), 0);
    disk().loadListData();
    EXPECT_EQ(taskCount(), 1);
    logIn(Other);
    disk().loadListData();
    EXPECT_EQ(taskCount(), 1) << "what he has been promised";
    transfers.unblock();
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// Some logins tell no user id. Even then, requests from the former user's page must be refused.
TEST_F(AccountTasks, ALatePageBringsNothingToTheNextOneWithoutANumber) {
    constexpr char Other[] = "13900005678";
    const int former = user();
    // Taken before the other account's login and put back after it, so that the library knows no
    // number for that account. With the user id at -1, nothing tells who he is.
    const QVariant known = SettingsSingleton::instance()->getValue("knownAccounts");
    service.addAccount(Other, Cloud::Password);
    logIn(Other);
    SettingsSingleton::instance()->setValue("knownAccounts", known);
    AccountManager::instance()->setCurrentUserID(-1);
    disk().loadListData();
    QVector<QString> paths{put("private.txt", "text")}, results;
    // Without a number for the present user there is nothing to compare, and still the former
    // user's number may not pass as his.
    EXPECT_EQ(disk().h5UploadEx(Root, former, paths, results, 0, 0, {}, {}, 0, "b", {}, {}, 0, {}, {}, 0, {}), 1);
    EXPECT_EQ(disk().h5MountUploadEx(Root, former, paths, results, 0, 0, {}, {}, 0, "b", {}, {}), 1);
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// The service tells some accounts no user id. Their unfinished uploads must still wait for them alone, also if the host
// uses a number of its own, which may be the same for all accounts.
TEST_F(AccountTasks, AnAccountWithoutAnIdKeepsItsUploadsForItself) {
    constexpr int OfHost = 5;
    const QString one = "13900005678", other = "13900005679";
    AccountDetails details;
    // Undefined leaves the id out of the service's answer.
    details.toldUserId = QJsonValue::Undefined;
    for (const QString& account : {one, other}) service.addAccount(account, Cloud::Password, details);
    const auto change = [this](const QString& account) {
        EXPECT_EQ(disk().accountLoginOut(), 0);
        logIn(account);
        disk().loadListData();
    };
    change(one);
    transfers.block();
    int batch = 0;
    // Two rounds, one with the number that the library uses and one with the host's. Each adds one
    // task to the disk and one to the mounted drive, so 4 tasks have to come back.
    for (const int number : {user(), OfHost}) {
        const QString name = QString::number(++batch);
        QVector<QString> paths{put("disk" + name, "text")}, mounted{put("mounted" + name, "text")}, results;
        EXPECT_EQ(disk().h5UploadEx(Root, number, paths, results, 0, 0, {}, {}, 0, name, {}, {}, 0, {}, {}, 0, {}), 0);
        EXPECT_EQ(disk().h5MountUploadEx(Root, number, mounted, results, 0, 0, {}, {}, 0, name, {}, {}), 0);
    }
    const auto tasks = [] { return taskCount() + CloudMountCache::instance()->book().all().size(); };
    EXPECT_EQ(tasks(), 4);
    change(other);
    EXPECT_EQ(tasks(), 0);
    change(one);
    EXPECT_EQ(tasks(), 4);

    // Older versions kept the transfers of all such accounts under -1. Nobody knows whose they are.
    EXPECT_EQ(disk().accountLoginOut(), 0);
    // The changes have to be in the tables before the UPDATE, or rows written later would bring
    // the old account back.
    ASSERT_TRUE(writeRows());
    for (const char* table : {"DownUpTasks", "MountDownUpTasks"})
        ASSERT_TRUE(CloudDiskDb::instance()->run(QString("UPDATE %1 SET accountId=-1").arg(table)));
    change(other);
    EXPECT_EQ(tasks(), 0);
    // After the logout the current number may be -1, too. Rows under -1 mustn't be taken for those
    // of this state.
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_EQ(tasks(), 0) << "while nobody is logged in";
    disk().loadListData();
    for (const QString& account : {one, other}) AccountManager::instance()->deleteLoginAccount(account, true);
    transfers.unblock();
}

TEST_F(AccountTasks, TheNextOneIsToldNothingOfATransferThatEndsLate) {
    constexpr char Other[] = "13900005678";
    beginUpload();
    const CloudFileBasePtr former = cache().book().all().first();
    service.addAccount(Other, Cloud::Password);
    logIn(Other);  // without loadListData(), the first user's tasks stay loaded
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return former->status == STATUS_UP_FINISH; }));
    // A result could still be on its way when the status has changed. The check for no results
    // means something only after the workers are done.
    EXPECT_TRUE(TaskQueueManager::instance()->awaitPools(std::chrono::seconds(20)));
    EXPECT_TRUE(results().isEmpty());
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_F(AccountTasks, TheNextAccountsLimitDelaysNoFileOfTheFormer) {
    constexpr char Other[] = "13900005678";
    AccountDetails small;
    // The next account may upload files of at most 1 MiB, and the file has 2 MiB. If the limit of
    // the present login were applied to a task of the former user, the task would get an error.
    small.uploadSizeLimitMib = 1;
    service.addAccount(Other, Cloud::Password, small);
    const QString file = put("a.txt", QByteArray(2 << 20, 'a'));
    // This makes the task without queueing it, so no worker takes it before the other account has
    // logged in.
    const auto task = cache().makeUploadNode({}, file, Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    logIn(Other);  // without loadListData(), the first user's tasks stay loaded
    cache().book().queueWhenReady({task->getlsid()});
    // Either outcome ends the wait, so a wrong error shows at once and not after the time is up.
    EXPECT_TRUE(eventually([&] { return task->error != 0 || !transfers.done().isEmpty(); }));
    EXPECT_EQ(task->error, 0);
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// "Pause all" works in the background, and another user may log in right after the click. The uploads of the first user
// still have to be paused.
TEST_F(AccountTasks, AClickForAllMeansThoseThatWereThere) {
    for (const bool isLogout : {true, false}) {
        beginUpload();
        const int first = user();
        // Returns before the tasks are paused. The change of user below may overtake the work in
        // the background.
        disk().h5OperateTransferEx(first, UploadList, PauseAll, QVector<QString>(), {}, 0, {});
        EXPECT_EQ(isLogout ? disk().accountLoginOut() : 0, 0);
        logInAs(first + 1);
        // Loads the first user's tasks again, so their status is the one that was kept for them
        // and not just that of the old objects.
        logInAs(first);
        for (const CloudFileBasePtr& task : cache().book().all()) EXPECT_EQ(task->status, STATUS_UP_PAUSE);
        disk().stopAll(UploadList, {});
    }
}

// While the logout waits for a transfer, the page still shows the tasks. What the user pauses or stops now has to stay
// so after the next login.
TEST_F(AccountTasks, AClickDuringALogoutCounts) {
    CloudMountCache& drive = *CloudMountCache::instance();
    for (const int click : {Pause, PauseAll, Stop, StopAll}) {
        transfers.block();
        ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
        const QString lsid = cache().book().all().first()->getlsid();
        const auto mounted =
            drive.makeUploadNode(-1, {}, put("b.txt", "text"), Root, MountedPds, "b", {}, {}, {}, true);
        const auto busy = drive.makeUploadNode(-1, {}, put("c.txt", "text"), Root, MountedPds, "c", {}, {}, {}, true);
        // This run keeps the logout waiting, which leaves time for the click.
        TaskRunPtr run = TaskRun::take(drive, busy->getlsid());
        ASSERT_TRUE(run);
        auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        ASSERT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); }));
        // In a thread of its own, because the click may have to wait for the same run that the
        // logout waits for. `lsid` names the disk's task, the id that of the mounted drive.
        auto clicked = std::async(std::launch::async, [&] {
            return disk().h5OperateTransferEx(user(), UploadList, click, QVector<QString>{lsid}, {mounted->id}, 0, {});
        });
        const auto isDone = [&] { return clicked.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
        // A stop may mark the tasks before the call returns, so either sign will do to go on.
        // After that the run can be released without the logout overtaking the click.
        EXPECT_TRUE(eventually([&] { return isDone() || mounted->status == STATUS_UP_STOP; }));
        run.reset();
        EXPECT_EQ(logout.get(), 0);
        clicked.wait();
        disk().loadListData();
        const bool isStop = click == Stop || click == StopAll;
        // A stopped task is gone after the next login, a paused one is back and still paused. The
        // loop below checks this for both stores, where a null pointer is right for a stop.
        EXPECT_EQ(taskCount(), isStop ? 0 : 1) << click;
        for (const CloudFileBasePtr& task : {cache().at(lsid), drive.at(mounted->getlsid())})
            EXPECT_TRUE(task ? !isStop && task->status == STATUS_UP_PAUSE : isStop) << click;
        transfers.unblock();
        disk().stopAll(UploadList, {});
        restart();  // removes the stopped tasks
    }
}

// A user clicks while their login still waits for the former user's transfer. The click counts for the tasks that
// this login loads.
TEST_F(AccountTasks, AClickDuringALoginMeansTheTasksOfTheNewAccount) {
    constexpr char Other[] = "13900005678";
    CloudMountCache& drive = *CloudMountCache::instance();
    service.addAccount(Other, Cloud::Password);
    for (const int click : {PauseAll, StopAll}) {
        transfers.block();
        ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
        const int first = user();
        logIn(Other);
        disk().loadListData();
        // A task of the second user whose run the test holds, so the first user's login below
        // can't finish.
        const auto busy = drive.makeUploadNode(-1, {}, put("b.txt", "text"), Root, MountedPds, "b", {}, {}, {}, true);
        TaskRunPtr run = TaskRun::take(drive, busy->getlsid());
        ASSERT_TRUE(run);
        logIn();
        const auto login = std::async(std::launch::async, [] { disk().loadListData(); });
        ASSERT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); }));
        // The number is that of the user who is logging in, whose tasks aren't in the book yet. So
        // the click can't be applied at once and has to be kept for them.
        const auto clicked = std::async(std::launch::async, [&] {
            return disk().h5OperateTransferEx(first, UploadList, click, QVector<QString>(), {}, 0, {});
        });
        clicked.wait_for(std::chrono::milliseconds(100));
        run.reset();
        login.wait();
        clicked.wait();
        // A stopped task stays in the book with its status until the next restart, so exactly one
        // task is expected for both clicks.
        const auto hasCome = [&click] {
            const auto tasks = cache().book().all();
            return tasks.size() == 1 && tasks[0]->status == (click == StopAll ? STATUS_UP_STOP : STATUS_UP_PAUSE);
        };
        EXPECT_TRUE(eventually(hasCome)) << click;
        disk().stopAll(UploadList, {});
        restart();  // removes the stopped tasks
    }
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// A login first waits up to two seconds for a "pause all" that is being carried out. Meanwhile requests of the former
// user may come, which wait, too. They must be refused.
TEST_F(AccountTasks, ARequestThatWaitsDuringALoginAddsNothingToTheNewAccount) {
    const int first = user();
    std::atomic<bool> isBusy{false}, isFree{false};
    HostHooks hooks;
    // Holds "pause all" until the test sets isFree, which it does at the very end. So the login
    // has to give up waiting and go on by itself.
    hooks.resetListUI = [&](int, int) {  // called during "pause all"
        isBusy = true;
        eventually([&] { return isFree.load(); });
    };
    installHostHooks(hooks);
    CloudH5DownloadRequest request;
    request.type = CloudH5DownloadRequest::File;
    request.sid = "1";
    request.name = "private.txt";
    disk().setDefaultDownloadDir(path("down"));
    disk().h5OperateTransferEx(first, UploadList, PauseAll, QVector<QString>(), {}, 0, {});
    ASSERT_TRUE(eventually([&] { return isBusy.load(); }));
    // Starts a request that begins once the user has changed and the login has had 500 ms to begin
    // its wait. `ask` is copied because the reference ends with this call.
    const auto late = [&](const std::function<int()>& ask) {
        return std::async(std::launch::async, [&, ask] {
            eventually([&] { return user() != first; });
            std::this_thread::sleep_for(std::chrono::milliseconds(500));  // by now the login waits for "pause all"
            return ask();
        });
    };
    auto download = late([&] { return disk().downloadEx({request}, first, path("down"), {}); });
    QVector<QString> outPaths;
    // The file is written here, when the lambda is made, and not in the thread of the request.
    auto mounted = late([&, file = put("private.txt", "text")] {
        return disk().h5MountUploadEx(Root, first, {file}, outPaths, PersonalSpace, 0, {}, {}, 0, "late", {}, {});
    });
    auto opening = late([&] { return disk().openFile(first, request, false); });
    // Returns when the login is through. The three requests named the former user, so they must
    // give 1 although they came before that.
    logInAs(first + 1);
    EXPECT_EQ(download.get(), 1);
    EXPECT_EQ(opening.get(), 1);
    EXPECT_EQ(mounted.get(), 1);
    EXPECT_EQ(taskCount() + CloudMountCache::instance()->book().all().size(), 0);
    isFree = true;
    installHostHooks({});
}

// Uploads that are requested while a login waits for the former user's transfer belong to the user who logs in.
TEST_F(AccountTasks, ARequestDuringALoginBelongsToTheNewAccount) {
    CloudMountCache& drive = *CloudMountCache::instance();
    const int first = user();
    transfers.block();
    // The former user's task. Its run, held below, makes the login wait after the gates have been
    // shut.
    const auto task = cache().makeUploadNode({}, put("a.txt", "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    TaskRunPtr run = TaskRun::take(task->getlsid());
    ASSERT_TRUE(run);
    const auto login = std::async(std::launch::async, [first] { logInAs(first + 1); });
    ASSERT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); }));
    auto upload = std::async(std::launch::async, [this] { return uploadAll({put("b.txt", "text")}); });
    auto mounted = std::async(std::launch::async, [this] {
        QVector<QString> outPaths;
        return disk().h5MountUploadEx(Root, user(), {put("c.txt", "text")}, outPaths, PersonalSpace, 0, {}, {}, 0, "c",
                                      {}, {});
    });
    // Gives both requests time to start while the gate is shut. They can't finish before the run
    // is released, so the wait has a limit.
    upload.wait_for(std::chrono::milliseconds(300));
    mounted.wait_for(std::chrono::milliseconds(300));
    run.reset();
    EXPECT_EQ(upload.get(), 0);
    EXPECT_EQ(mounted.get(), 0);
    login.wait();
    EXPECT_EQ(taskCount(), 1);
    EXPECT_EQ(drive.book().all().size(), 1);
    // The first user must find a.txt and nothing else: neither b.txt nor c.txt may have been added
    // to his tasks.
    logInAs(first);
    ASSERT_EQ(taskCount(), 1);
    EXPECT_EQ(cache().book().all().first()->getname(), "a.txt");
    EXPECT_TRUE(drive.book().all().isEmpty());
    transfers.unblock();
}

TEST_F(AccountTasks, ALogoutDuringTheLoginLeavesNoTasks) {
    CloudMountCache& drive = *CloudMountCache::instance();
    const int first = user();
    drive.makeUploadNode(-1, {}, put("a.txt", "text"), Root, MountedPds, "a", {}, {}, {}, true);
    const auto task = cache().makeUploadNode({}, path("a.txt"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    queues().line(Direction::Up).close();  // so that no worker takes the task
    // Opens the line at each way out of the test, also after a failed ASSERT. The queues outlive
    // the test, and later uploads need them.
    const auto open = qScopeGuard([] { queues().line(Direction::Up).open(); });
    // The rounds release the run 0, 100, 200 and at most 300 ms after the logout was started, so
    // it meets the login at different points.
    for (int i = 0; i < 4; i++) {
        TaskRunPtr run = TaskRun::take(task->getlsid());
        const auto login = std::async(std::launch::async, [first] { logInAs(first + 1); });
        ASSERT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); }));
        auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        logout.wait_for(std::chrono::milliseconds(100 * i));
        run.reset();  // the login and the logout have waited for this run
        login.wait();
        EXPECT_EQ(logout.get(), 0);
        EXPECT_EQ(taskCount() + drive.book().all().size(), 0);
        // Login and logout both shut the gate. With neither left, it has to be open, or the first
        // user's tasks could not go on.
        EXPECT_FALSE(cache().book().isShut(Gate::Loading));
        logInAs(first);
        EXPECT_EQ(taskCount(), 1);
    }
}

// The user logs out again while a login starts the transfers. The busy database delays the logout. No transfer may go
// on after it.
TEST_F(AccountTasks, ALogoutAtTheEndOfTheLoginLeavesNoTransfers) {
    transfers.block();
    ASSERT_EQ(uploadAll({put("a.txt", "text"), put("b.txt", "text")}), 0);
    std::atomic<bool> isBusy{true};
    // Keeps the database busy: again and again this thread takes the tables for 5 ms and adds
    // changes for each task, so a logout has to wait for its turn.
    const auto others = std::async(std::launch::async, [&] {
        for (; isBusy; std::this_thread::yield()) {
            const auto tables = CloudDiskDb::instance()->hold();
            for (const CloudFileBasePtr& task : cache().book().all())
                cache().rows().later({{task, {CloudDiskDb::error}}});
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    // The second logout comes 0 to 57 ms after the login has begun, in steps of 3 ms, to meet the
    // moment when it starts the transfers.
    for (int i = 0; i < 20; i++) {
        EXPECT_TRUE(eventually([&] { return transfers.inWork() > 0; }));
        EXPECT_EQ(disk().accountLoginOut(), 0);
        const auto login = std::async(std::launch::async, [] { disk().loadListData(); });
        EXPECT_TRUE(eventually([] { return !disk().getCurrentAccount().isEmpty(); })) << "it has begun";
        login.wait_for(std::chrono::milliseconds(3 * i));
        // Gives an error if the login has passed the logout. Then the account is still there and
        // one more logout has to succeed.
        const int code = disk().accountLoginOut();
        login.wait();
        EXPECT_TRUE(code == 0 || disk().accountLoginOut() == 0) << "the login came after it";
        // FakeDisk is still blocked, so an upload that had been left running would keep its run
        // until the time is up.
        EXPECT_TRUE(cache().book().awaitRuns(Direction::Up, std::chrono::seconds(20))) << i;
        disk().loadListData();
    }
    // Has to be set before `others` goes out of scope: the destructor of a future from std::async
    // waits for its thread, which would otherwise loop on.
    isBusy = false;
    transfers.unblock();
}

// The user logs out during a request. If the request returns 0, the next login has to upload its files.
TEST_F(AccountTasks, WhatARequestHasTakenGoesOnAfterALogoutInTheMiddle) {
    constexpr int Files = 200, Moments = 10;
    int taken = 0;
    for (int moment = 0; moment < Moments; moment++) {
        QVector<QString> paths;
        for (int i = 0; i < Files; i++) paths << put(QString("%1/%2").arg(moment).arg(i), "text");
        // The logout starts 0 to 36 ms after the request, in steps of 4 ms, so that it comes
        // before, during or after the adding of the 200 files.
        auto logout = std::async(std::launch::async, [moment] {
            std::this_thread::sleep_for(std::chrono::milliseconds(4 * moment));
            return disk().accountLoginOut();
        });
        const int code = uploadAll(paths);
        EXPECT_EQ(logout.get(), 0);
        EXPECT_TRUE(code == 0 || code == 1) << code;  // 1: the logout came first
        // A request is taken as a whole or not at all: 0 promises its 200 files, 1 promises none.
        taken += code == 0 ? Files : 0;
        EXPECT_EQ(taskCount(), 0);
        disk().loadListData();
        // The number has to be exactly that of the promised files. More would mean a file uploaded
        // twice or one of a refused request, fewer a lost one.
        EXPECT_TRUE(eventually([&] { return transfers.done().size() == taken; })) << transfers.done().size();
    }
    // If the logout had come first in each round, the checks above would have shown nothing.
    EXPECT_GT(taken, 0);
}

TEST_F(AccountTasks, ALogoutInAHookOfARequestEndsItAndTellsOfEachFile) {
    std::atomic<int> left{1};
    // Logs out at the first result. The code replaces the 1, so that the later results, which come
    // during the same request, don't log out again.
    whenAResultComes = [&left] {
        if (left == 1) left = disk().accountLoginOut();
    };
    // The missing file gives the first result and so brings the logout in the middle of the
    // request, with two files still to be dealt with.
    EXPECT_EQ(uploadAll({path("missing"), put("a.txt", "text"), put("b.txt", "text")}), task::StopRequested);
    EXPECT_EQ(left, 0);
    // Leaves out the result of "missing", which came before the logout. The other two files must
    // be reported, too, or the host would wait for them.
    EXPECT_EQ(results().mid(1), (QVector<QPair<QString, qint64>>{{path("a.txt"), task::StopRequested},
                                                                 {path("b.txt"), task::StopRequested}}));
    disk().loadListData();
    for (const CloudFileBasePtr& task : cache().book().all()) EXPECT_EQ(task->getname(), "missing");
    // The rows have to agree with the book, so no row is left of a file that was reported as not
    // taken.
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), taskCount());
}

// The host logs out in a hook that a worker has called, and waits there for the logout. So the logout mustn't wait for
// this worker.
TEST_F(AccountTasks, ALogoutDoesntWaitForAWorkerWhoseHookWaitsForIt) {
    const auto task = cache().makeUploadNode({}, put("a.txt", "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    // The test's own thread acts as the worker: it holds the run and calls the notification, and
    // its hook then blocks until the logout is over.
    const TaskRunPtr run = TaskRun::take(task->getlsid());
    ASSERT_TRUE(run);
    int code = -1;
    // The logout runs in another thread, so it can't tell by its own thread that the holder of the
    // run is the one waiting for it.
    whenAResultComes = [&code] { std::async(std::launch::async, [&code] { code = disk().accountLoginOut(); }).wait(); };
    NotifyUploadResult({}, {}, task::Failed, {});
    EXPECT_EQ(code, 0);
    EXPECT_EQ(taskCount(), 0);
}

TEST_F(AccountTasks, ALogoutDoesntWaitForAPostToAGroup) {
    service.group("group");
    // The first promise tells that the service has received the post, the second lets it answer.
    std::promise<void> isAsked, hasLeft;
    // The future is shared because the lambda has to be copyable, which a plain std::future isn't.
    service.before({"publishLocalDynamic"}, [&isAsked, end = hasLeft.get_future().share()] {
        isAsked.set_value();
        // With this limit, a logout that did wait for the post would make the test slow but
        // wouldn't block it forever.
        end.wait_for(std::chrono::seconds(25));
    });
    QVector<QString> paths{put("a.txt", "text")}, outPaths;
    const auto upload = [&] {
        return disk().h5UploadEx(Root, user(), paths, outPaths, GroupSpace, 0, {}, service.groupId("group"), 0, "batch",
                                 {}, {}, 1, {}, {}, 0, {});
    };
    auto request = std::async(std::launch::async, upload);
    isAsked.get_future().wait();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    // The post is still unanswered here, so the request has ended because of the logout. Its file
    // has to be reported with the same code.
    EXPECT_EQ(request.get(), task::StopRequested);
    EXPECT_EQ(results(), (QVector<QPair<QString, qint64>>{{path("a.txt"), task::StopRequested}}));
    hasLeft.set_value();
}

TEST_F(AccountTasks, AHostMayHaveANameOfItsOwnForTheAccount) {
    transfers.block();
    disk().refreshAccount("somebody");
    EXPECT_EQ(cache().accountName(), Cloud::Account) << "the uploads need its real name";
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
    // First the lists were loaded under the host's own name, now under the real one. Both mean the
    // same user, so the task has to stay.
    disk().loadListData();
    EXPECT_EQ(taskCount(), 1);
}

TEST_F(AccountTasks, AHostMayLoadTheListsBeforeTheFirstLogin) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    transfers.block();
    for (const char* account : {Other, Cloud::Account}) {
        EXPECT_EQ(disk().accountLoginOut(), 0);
        // Without logins and known accounts the library is as at its very first start.
        for (const char* known : {Other, Cloud::Account}) AccountManager::instance()->deleteLoginAccount(known, true);
        SettingsSingleton::instance()->setValue("knownAccounts", {});
        // The lists are asked for by a name that has no login yet. The login of the same name
        // follows and has to match them, so that its upload is accepted.
        disk().refreshAccount(account);
        EXPECT_EQ(disk().getCurrentAccount(), account);
        logIn(account);
        // The last four characters of the account name the file, so the two users upload different
        // files.
        EXPECT_EQ(uploadAll({put(QString(account).right(4), "text")}), 0);
        EXPECT_EQ(taskCount(), 1) << "the next user gets none of the former one's";
    }
    transfers.unblock();
}

TEST_F(AccountTasks, AHostMayHaveANumberOfItsOwnForTheAccount) {
    constexpr int OfHost = 5;
    AccountManager& accounts = *AccountManager::instance();
    AccountLogin::AccountData login;
    ASSERT_TRUE(accounts.getAccountInfo(Cloud::Account, login));
    const auto upload = [&] {
        QVector<QString> paths{put("a.txt", "text")}, results;
        return disk().h5UploadEx(Root, OfHost, paths, results, 0, 0, {}, {}, 0, "b", {}, {}, 0, {}, {}, 0, {});
    };
    const int real = user();
    // The lists are loaded under the real number already. From now on the page uses 5, and
    // requests with it have to count as this user's.
    disk().h5SetCurrentUserId(OfHost);
    EXPECT_EQ(upload(), 0) << "the lists were loaded before the host has told its number";

    EXPECT_EQ(disk().accountLoginOut(), 0);
    accounts.deleteLoginAccount(Cloud::Account, true);
    SettingsSingleton::instance()->setValue("knownAccounts", {});
    disk().refreshAccount(Cloud::Account);
    // Stores the login without making it the current one. The upload must be accepted in this
    // state and also after setCurrentAccount().
    accounts.storeAccount(login);
    EXPECT_EQ(upload(), 0) << "nobody is the current user";
    accounts.setCurrentAccount(Cloud::Account);
    EXPECT_EQ(upload(), 0) << "the host logs its user in by itself, after it has loaded the lists";
    disk().h5SetCurrentUserId(real);
}

TEST_F(AccountTasks, ARequestBeforeTheListsAreLoadedIsntForTheFormerUser) {
    constexpr char Other[] = "13900005678";
    constexpr int OfHost = 5;  // a number that only the host knows
    service.addAccount(Other, Cloud::Password);
    logIn(Other);
    // In the first round the lists still belong to the account before, and nobody can say whose
    // number 5 is, so the request gets 1. After loadListData() the same request is the new user's
    // and gets 0.
    for (const int code : {1, 0}) {
        QVector<QString> paths{put("a.txt", "text")}, results;
        EXPECT_EQ(disk().h5UploadEx(Root, OfHost, paths, results, 0, 0, {}, {}, 0, "b", {}, {}, 0, {}, {}, 0, {}),
                  code);
        EXPECT_EQ(disk().h5MountUploadEx(Root, OfHost, paths, results, 0, 0, {}, {}, 0, "b", {}, {}), code);
        disk().loadListData();
    }
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_F(AccountTasks, AFormerUserWhomTheHostHasLoggedInStandsForNobodyElse) {
    AccountLogin::AccountData login;
    login.userName = "13900005678";
    login.token = "token";
    AccountManager::instance()->storeAccount(login);
    // This account has been stored but isn't the current one, so its number is known and belongs
    // to somebody else than the user whose lists are loaded.
    const int former = AccountManager::instance()->userIdOf(login.userName);
    beginUpload();
    QVector<QString> paths{put("b.txt", "text")}, results;
    EXPECT_EQ(disk().h5UploadEx(Root, former, paths, results, 0, 0, {}, {}, 0, "b", {}, {}, 0, {}, {}, 0, {}), 1);
    disk().h5OperateTransferEx(former, UploadList, StopAll, QVector<QString>(), {}, 0, {});
    // The command for all named the stored user, so the upload that beginUpload() has started must
    // still be unfinished.
    EXPECT_TRUE(cache().book().hasUnfinished(Direction::Up));
    transfers.unblock();
    AccountManager::instance()->deleteLoginAccount(login.userName, true);
}

// While the logout waits, the workers may take all keys off the queues without getting a run. So the login has to queue
// the tasks again.
TEST_F(AccountTasks, ALoginDuringALogoutOfTheSameAccountLetsAllGoOn) {
    constexpr int Files = 20, Moments = 10;
    // Counts names and not uploads, because a file that was in work at the logout may be uploaded
    // a second time. After round 0 there must be 20 names, after round 9 there must be 200.
    const auto areDone = [&](int moment) {
        const QStringList done = transfers.done();
        return QSet<QString>(done.begin(), done.end()).size() >= (moment + 1) * Files;
    };
    for (int moment = 0; moment < Moments; moment++) {
        transfers.block();
        QVector<QString> paths;
        for (int i = 0; i < Files; i++) paths << put(QString("%1-%2").arg(moment).arg(i), "text");
        const auto stuck =
            cache().makeUploadNode({}, put("stuck", "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
        // Keeps the logout waiting through the whole round; it is released only when the files are
        // done.
        TaskRunPtr run = TaskRun::take(stuck->getlsid());
        ASSERT_EQ(uploadAll(paths), 0);
        auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        ASSERT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); }));
        // The login follows 0 to 90 ms after the gate was shut, so the workers have taken fewer or
        // more keys off the queues by then.
        std::this_thread::sleep_for(std::chrono::milliseconds(10 * moment));
        disk().loadListData();
        transfers.unblock();
        EXPECT_TRUE(eventually([&] { return areDone(moment); })) << moment;
        run.reset();
        logout.wait();
        // Otherwise this task would be uploaded in the next round, whose names are counted.
        disk().stop(QVector<QString>{stuck->getlsid()}, 1, false);
    }
}

TEST_F(AccountTasks, OfTwoLoginsAtTheSameTimeTheLastOneCounts) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    const auto task = cache().makeUploadNode({}, put("a.txt", "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    for (int i = 0; i < 4; ++i) {
        TaskRunPtr run = TaskRun::take(task->getlsid());  // both logins wait for this run
        std::vector<std::future<void>> logins;
        // The account of the set-up logs in last, so both stores must end up with it, whichever of
        // the two threads gets through first.
        for (const char* account : {Other, Cloud::Account}) {
            logIn(account);
            logins.push_back(std::async(std::launch::async, [] { disk().loadListData(); }));
            // Makes sure that this login has begun before the next one starts; otherwise it
            // wouldn't be clear which one is the last.
            ASSERT_TRUE(eventually([&] { return disk().getCurrentAccount() == account; }));
        }
        run.reset();
        // Destroying the futures waits for both threads, since they come from std::async. The
        // checks below need both logins to be over.
        logins.clear();
        for (const TaskStore* store :
             {static_cast<TaskStore*>(&cache()), static_cast<TaskStore*>(CloudMountCache::instance())}) {
            EXPECT_EQ(store->accountId(), user());
            EXPECT_EQ(store->accountName(), Cloud::Account);
        }
        EXPECT_FALSE(cache().book().isShut(Gate::Loading));
    }
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// The same user has to log in again. Their page still shows the tasks, which are just being loaded. What the user
// pauses now has to stay paused.
TEST_F(AccountTasks, AClickCountsWhileTheyAreBeingLoaded) {
    transfers.block();
    for (const int click : {Pause, PauseAll}) {
        ASSERT_EQ(uploadAll({put(QString("%1.txt").arg(click), "text")}), 0);
        const QVector<QString> lsids = lsidsOf(cache().book().all());
        // The login reads the tasks from the tables, so the rows have to be there before the test
        // takes hold of the database.
        ASSERT_TRUE(writeRows() && cache().rows().flush());
        std::future<void> login;
        std::future<int> clicked;
        {
            // Held to the end of this block. When it is released, the login can read the rows, and
            // the click has to find its tasks among them.
            const auto tables = CloudDiskDb::instance()->hold();
            login = std::async(std::launch::async, [] { disk().loadListData(); });
            login.wait_for(std::chrono::milliseconds(300));  // the book is empty now, and the login waits for `tables`
            clicked = std::async(std::launch::async, [&] {
                return disk().h5OperateTransferEx(user(), UploadList, click, lsids, {}, 0, {});
            });
            clicked.wait_for(std::chrono::milliseconds(300));
        }
        login.wait();
        clicked.wait();
        // The tasks of the first round stay, so there is 1 in the first round and there are 2 in
        // the second.
        EXPECT_EQ(taskCount(), lsids.size());
        for (const QString& lsid : lsids)
            EXPECT_TRUE(eventually([&] { return cache().at(lsid)->status == STATUS_UP_PAUSE; })) << click;
    }
    transfers.unblock();
}

TEST_F(AccountTasks, NewLoginKeepsThemFromALogoutThatStillWaits) {
    transfers.block();
    const int first = user();
    const auto task = cache().makeUploadNode({}, put("a.txt", "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    std::atomic<int> step{0};
    // `step` goes from 0 to 1 when the run is taken, or to -1 if there was none, so that the test
    // doesn't wait in vain.
    std::thread worker([&] {  // keeps its run until step is 2
        const TaskRunPtr run = TaskRun::take(task->getlsid());
        step = run ? 1 : -1;
        while (step == 1) std::this_thread::yield();
    });
    ASSERT_TRUE(eventually([&] { return step != 0; }));
    EXPECT_EQ(step, 1);
    // Waits until the logout has shut the gate and only then announces the login and begins it.
    std::thread host([&] {
        eventually([&] { return cache().book().isShut(Gate::Loading); });
        disk().haveAccountLogin();
        logInAs(first + 1);
    });
    // The worker keeps its run, so the logout would have to wait on. It gives up with -1 because
    // of the new login, and the tasks are still in the book.
    EXPECT_EQ(disk().accountLoginOut(), -1);
    EXPECT_EQ(taskCount(), 1);
    EXPECT_TRUE(eventually([] { return cache().book().isShut(Gate::Loading); })) << "the login waits for the worker";
    // Lets the worker end. Only now can the login go on, put the first user's task away and open
    // the gate.
    step = 2;
    worker.join();
    host.join();
    EXPECT_FALSE(cache().book().isShut(Gate::Loading));
    EXPECT_EQ(taskCount(), 0);
    logInAs(first);
    EXPECT_EQ(taskCount(), 1);
    transfers.unblock();
}

TEST_F(AccountTasks, PausedOnesStayPausedAfterARestart) {
    beginUpload();
    cache().book().pause({cache().book().all().first()->getlsid()});
    ASSERT_TRUE(eventually([&] { return cache().book().all().first()->status == STATUS_UP_PAUSE; }));
    // Nothing holds uploads back any more, so the task would be finished after the restart if the
    // pause had been forgotten.
    transfers.unblock();
    restart();
    ASSERT_EQ(taskCount(), 1);
    const auto task = cache().book().all().first();
    EXPECT_EQ(task->status, STATUS_UP_PAUSE);
    QVector<QString> lsids{task->getlsid(), "unknown"};
    // Takes the paused tasks out of the list and leaves the rest, also an lsid that no task has.
    disk().filterPauseTask(lsids);
    EXPECT_EQ(lsids, QVector<QString>{"unknown"});
}

TEST_F(AccountTasks, WhatFoundNoRoomIsKnownToTheNextLogin) {
    beginUpload();
    // The row is written while there is room, with the upload unfinished. So the table says
    // something else than the book once the disk is full.
    ASSERT_TRUE(writeRows());
    {
        const FullDisk full;
        transfers.unblock();
        ASSERT_TRUE(eventually([&] { return cache().book().all().first()->status == STATUS_UP_FINISH; }));
        // While the disk is full, the row still tells the old status. Both logins have to show the
        // finished one, so it must be kept in memory beyond a logout.
        for (int logins = 0; logins < 2; ++logins) {
            EXPECT_EQ(disk().accountLoginOut(), 0);
            disk().loadListData();
            ASSERT_EQ(taskCount(), 1);
            EXPECT_EQ(cache().book().all().first()->status, STATUS_UP_FINISH);
        }
    }
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    EXPECT_EQ(cache().book().all().first()->status, STATUS_UP_FINISH);
    // One entry in done() shows that none of the logins has uploaded the file again.
    EXPECT_EQ(transfers.done(), QStringList{"a.txt"});
}

// The local disk was too full for the first task's row, so the second task's row got the same id. A stop of the first
// task must leave the second one alone.
TEST_F(AccountTasks, AStopMeansNoneButItsOwn) {
    const auto make = [this](const char* name) {
        return cache().makeUploadNode({}, put(name, "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    };
    const CloudFileBasePtr first = make("a.txt");
    {
        // Ends with this block, so the first task gets no row while the second one does.
        const FullDisk full;
        ASSERT_TRUE(writeRows());
    }
    const CloudFileBasePtr second = make("b.txt");
    cache().rows().addForGood({second});
    // This is the condition for the test: two tasks with one id. Without it, the stop below would
    // prove nothing.
    ASSERT_EQ(first->id, second->id);
    // The stop names the task by its lsid, which is unique. If it went on by the id, the second
    // task would count as deleted, too.
    disk().stop(QVector<QString>{first->getlsid()}, 1, false);
    EXPECT_FALSE(cache().isDeleted(second->id));
}

TEST_F(AccountTasks, AcceptedOnesHaveTheirRows) {
    transfers.block();
    put("folder/b.txt", "text");
    ASSERT_EQ(uploadAll({put("a.txt", "text"), path("folder")}), 0);
    CloudDiskDb& db = *CloudDiskDb::instance();
    // The request has returned 0, so the rows of a.txt and of the folder must be there already,
    // without a call of writeRows().
    EXPECT_GE(db.getDownUpTaskCount(user()), 2);  // the scan may have found b.txt, too
    const CloudFileBasePtr file = cache().book().listed(Direction::Up).first();
    EXPECT_EQ(file->getname(), "a.txt");
    disk().stop(QVector<int>{file->id}, 1, false);
    EXPECT_TRUE(eventually([&] { return writeRows() && db.getDownUpTaskCount(user()) == 2; })) << "folder, b.txt";
}

// The process ended before the download's worker noticed the stop. So the partial file is still there.
TEST_F(AccountTasks, AStoppedDownloadsPartialFileGoesAtTheNextStart) {
    // Writes the row straight into the table, so the tasks are first seen at the restart. The
    // partial file is named after the sid, so two tasks with the same sid share one.
    const auto add = [this](const QString& name, const QString& sid, int status) {
        const auto task = QSharedPointer<CloudFile>::create();
        task->setlsid(name);
        task->setsid(sid);
        task->setname(name);
        task->setlocalPath(put(sid + ".CloudDownload", "some"));
        task->accountId = user();
        task->operType = OperDownload;
        task->status = status;
        CloudDiskDb::instance()->add(task);
        return task->getlocalPath();
    };
    const QString stopped = add("a", "1", STATUS_DOWN_STOP), taken = add("b", "2", STATUS_DOWN_STOP);
    // Has the same sid as the stopped "b" and so the same partial file, 2.CloudDownload. This
    // paused download still needs it, so the restart may delete only the file of "a".
    add("asked for again", "2", STATUS_DOWN_PAUSE);
    restart();
    EXPECT_FALSE(QFile::exists(stopped));
    EXPECT_TRUE(QFile::exists(taken));
}

// The process ended when the folder's row was deleted, but not yet the row of a file that had a run.
TEST_F(AccountTasks, WhatIsLeftOfAStoppedFolderGoesAtTheNextStart) {
    const auto file = QSharedPointer<CloudFile>::create();
    // The file names a folder that has no row any more. Nothing else would ever lead to this row,
    // so the restart has to remove it.
    file->setlsid("file");
    file->setplsid("folder");
    file->setsourceLsid("folder");
    file->nodeType = NodeFile;
    file->accountId = user();
    file->status = STATUS_UP_STOP;
    CloudDiskDb& db = *CloudDiskDb::instance();
    db.add(file);
    ASSERT_EQ(db.getDownUpTaskCount(user()), 1);
    restart();
    EXPECT_TRUE(eventually([&] { return writeRows() && db.getDownUpTaskCount(user()) == 0; }));
}

// Older versions kept transfer tasks in the classic tree, in lists below the account's row.
TEST_F(AccountTasks, ThoseOfAnOlderVersionGoOn) {
    CloudDb& tree = *CloudDb::instance();
    // Adds a row of the old kind and returns its id, which serves as the parent of the next. A row
    // with a local path is a waiting upload; the lists have none.
    const auto add = [&tree](int type, const QString& name, int parent, const QString& localPath = {}) {
        const auto node = QSharedPointer<CloudFile>::create();
        node->type = type;
        node->setname(name);
        node->pid = parent;
        node->setlocalPath(localPath);
        node->setpsid(Root);
        if (!localPath.isEmpty()) node->status = STATUS_UP_WAIT;
        return tree.add(node, false);
    };
    constexpr int Account = 100, List = 103, File = 106;
    // The inner call adds the account's row, and its id becomes the parent of the lists. The three
    // lists below it come in a fixed order: uploads, downloads, finished ones.
    const int lists = add(List, "list", add(Account, Cloud::Account, -2));
    const int uploads = add(List, "upload list", lists);
    add(List, "download list", lists);
    add(List, "finish list", lists);
    add(File, "old.txt", uploads, put("old.txt", "text"));

    restart();
    ASSERT_EQ(taskCount(), 1);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"old.txt"}; }));
    restart();
    EXPECT_EQ(taskCount(), 1);  // the task was moved, not copied
    // The old row has to be gone, or each start would bring the same upload again.
    EXPECT_TRUE(tree.children(uploads, 0, "asc").isEmpty());
    // Removes the instance that holds these rows, so that the next test starts with a new one.
    // `tree` refers to it and can't be used after this.
    CloudDb::destroy();
}
