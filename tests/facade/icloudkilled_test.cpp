// Runs the classic façade in processes of their own. Most are killed in the middle of a request, and the next one has
// to finish it.
#include <signal.h>

#include <QJsonArray>
#include <QJsonDocument>
#include <QProcess>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "facade/icloud.h"
#include "schedule/taskqueuemanager.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"
#include "tests/platform/peer.h"
#include "wiring/connectrooms.h"

namespace {

// The environment variable that carries the order as JSON: start() fills it, and the separate
// process reads it.
constexpr char Order[] = "CLASSIC_ORDER";

// The open scans count as well, because both lists can be empty for a moment while a scan is still
// about to add files.
bool isAllDone(int account) {
    const CloudCache& tree = *CloudCache::instance();
    return tree.openScanNumber(account) == 0 && tree.uploadList(account).isEmpty() &&
           tree.downloadList(account).isEmpty();
}

// Kills the process when the first file of a folder has arrived. The scan may not have found all others yet.
void killInBetween(int account) {
    // The first loop is needed because, before the download begins, no scan is open and the second
    // loop would end at once. The second one also ends when the scan is over without a finished
    // file, so the thread can't wait forever for a scan that has ended. SIGKILL leaves the process
    // no chance to write anything more.
    const CloudCache& tree = *CloudCache::instance();
    while (tree.downloadList(account).isEmpty()) std::this_thread::yield();
    while (tree.finishList(account).isEmpty() && tree.openScanNumber(account) > 0) std::this_thread::yield();
    ::kill(getpid(), SIGKILL);
}

}  // namespace

// Not a test: this is what the separate process runs. It ends when nothing is left to transfer.
TEST(ClassicProcess, DISABLED_TransfersWhatItIsTold) {
    const QJsonObject order = QJsonDocument::fromJson(qgetenv(Order)).object();
    const QString data = order["data"].toString();
    // Failed requests are repeated without pauses, which keeps the runs short.
    NetClient::setPausePercent(0);
    // The killed process and the next one get the same folder. What is stored in it is all that
    // the next one knows about the transfer.
    DbBase::setDataFolder(data);
    SettingsSingleton::instance()->open(data + "/settings.json");
    ASSERT_TRUE(AccountNetConfig::instance()->load(order["service"].toObject()));
    connectRooms();
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = Cloud::Password;
    ASSERT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "ClassicProcess", true));
    const int user = AccountManager::instance()->getCurrentUserID();
    MailAccount::remember(user, Cloud::Account);
    ICloud::h5SetCurrentUserId(user);
    ICloud& classic = *ICloud::instance();
    int account = user;
    // Each try starts again from the user's id, because the same variable is handed to the call
    // that turns it into the classic tree's account.
    ASSERT_TRUE(eventually([&] { return classic.onH5MailAccIdToCloudAccId(account = user) == 0; }));

    const QString local = order["local"].toString(), folder = order["folder"].toString();
    if (order["isUpload"].toBool()) classic.h5UploadEx(folder, account, {local}, PersonalSpace, 0, {}, {}, 0, "batch");
    if (order["isDownload"].toBool()) {
        CloudH5DownloadRequest request;
        request.sid = folder;
        request.name = "a";
        request.type = CloudH5DownloadRequest::Folder;
        // The watcher starts before the download is requested, so it sees the list from its first
        // entry. It is detached because it ends together with the process.
        if (order["isKilledInBetween"].toBool()) std::thread(killInBetween, account).detach();
        classic.downloadEx({request}, account, local);
    }
    // The pools are stopped right after the request. The classic tree has to finish its files
    // without them.
    if (order["endsDisk"].toBool()) TaskQueueManager::instance()->stopAllPools();
    EXPECT_TRUE(eventually([&] { return isAllDone(account); }));
    const int arrived = CloudCache::instance()->finishList(account).size();
    // Without "files" in the order, the default makes this compare the number with itself. With
    // it, a file that is listed twice or is missing makes the process fail.
    EXPECT_EQ(arrived, order["files"].toInt(arrived));
}

// The service lives in the test's own process. It outlasts the killed client, and the next client
// meets it exactly as the first one left it.
class KilledClassic : public ServiceTest {
protected:
    // The order is a copy, so the service's settings can be added here. The standard error output
    // is forwarded, so failed checks of the separate process show up in the test's output.
    void start(QProcess& process, QJsonObject order) {
        order["service"] = service.clientSettings();
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        startPeer(process, "ClassicProcess.*", {{Order, QJsonDocument(order).toJson(QJsonDocument::Compact)}});
        ASSERT_TRUE(process.waitForStarted());
    }
    // Kills a process when the service has got this many requests for `path`, but hasn't carried out the last one. Then
    // a second process has to finish the transfer.
    void killAndGoOn(int request, QJsonObject order, const char* path = "/ICatalog") {
        // Each run has a new data folder, so tasks of an earlier round can't mix with this one.
        const QString data = dir.filePath(QString("data%1").arg(++m_runs));
        QDir().mkpath(data);
        order["data"] = data;
        QProcess killed, next;
        // The hook may run before the test has stored the process id, because the process can send
        // requests as soon as it has started. Until then it waits at 0, since kill() with 0 would
        // hit the test's own process group.
        std::atomic<qint64> id{0};
        service.before({path, {}, request}, [&] {
            while (!id) std::this_thread::yield();
            ::kill(pid_t(id.load()), SIGKILL);
        });
        start(killed, order);
        id = killed.processId();
        ASSERT_TRUE(killed.waitForFinished(60'000));
        service.clearFaults();
        EXPECT_TRUE(wasKilled(killed)) << "there are fewer requests than " << request;
        // This order names only the data folder and asks for no transfer. Whatever the process
        // still transfers must come from the stored tasks.
        start(next, {{"data", data}});
        ASSERT_TRUE(next.waitForFinished(60'000));
        EXPECT_EQ(next.exitCode(), 0);
    }
    QString path(const QString& name) const { return dir.filePath(name); }

private:
    int m_runs = 0;
};

TEST_F(KilledClassic, GoesOnWithTheFoldersThatItHadntLookedInto) {
    // The 24 files are spread over 6 folders with 4 files each; number 7, for example, becomes
    // "up/a/1/1/f7". Together with "a" and its 3 direct subfolders, this makes 10 folders.
    for (int i = 0; i < 24; ++i) put(QString("up/a/%1/%2/f%3").arg(i % 3).arg(i % 2).arg(i), QByteArray::number(i));
    for (const int request : {1, 4, 10}) {
        killAndGoOn(request, {{"isUpload", true}, {"folder", Root}, {"local", path("up/a")}});
        EXPECT_EQ(service.tree(), localTree(path("up"))) << "killed at request " << request;

        QDir().mkpath(path("down"));
        // The source of this download is the folder that the upload above has just made at the
        // service.
        killAndGoOn(request, {{"isDownload", true}, {"folder", service.drive().id("a")}, {"local", path("down")}});
        EXPECT_EQ(localTree(path("down")), localTree(path("up"))) << "killed at request " << request;
        // Both sides are emptied again, so that the next round has to make each folder and file
        // anew.
        service.drive().remove("a");
        QDir(path("down")).removeRecursively();
    }
}

TEST_F(KilledClassic, BringsEachFileOfALongFolderOnce) {
    constexpr int Files = 3000;
    for (int i = 0; i < Files; ++i) service.drive().put(QString("a/%1").arg(i), QByteArray::number(i));
    QDir().mkpath(path("down"));
    QDir().mkpath(path("data"));
    QJsonObject order{{"isDownload", true}, {"folder", service.drive().id("a")}, {"local", path("down")}};
    order["data"] = path("data");
    // Here the process kills itself, since the right moment depends on its own lists and not on a
    // number of requests. That is why this test doesn't use killAndGoOn().
    order["isKilledInBetween"] = true;
    QProcess killed, next;
    start(killed, order);
    ASSERT_TRUE(killed.waitForFinished(60'000));
    EXPECT_TRUE(wasKilled(killed));
    // The trees alone wouldn't show a file that was brought twice, because it would have replaced
    // itself. The number of finished entries does.
    start(next, {{"data", path("data")}, {"files", Files}});
    ASSERT_TRUE(next.waitForFinished(60'000));
    EXPECT_EQ(next.exitCode(), 0);
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// At the kill, some downloads have their final names, and others still wait to be written to the local disk.
TEST_F(KilledClassic, FilesThatWereBeingPlacedTogetherArriveOnce) {
    for (int i = 0; i < 150; ++i) {
        // The local copy is never uploaded here. It only serves as the tree that the download must
        // equal.
        put(QString("up/a/f%1").arg(i), QByteArray::number(i));
        service.put(QString("a/f%1").arg(i), QByteArray::number(i));
    }
    for (const int request : {20, 110}) {
        QDir().mkpath(path("down"));
        const QJsonObject order{{"isDownload", true}, {"folder", service.drive().id("a")}, {"local", path("down")}};
        killAndGoOn(request, order, "/download/");
        EXPECT_EQ(localTree(path("down")), localTree(path("up"))) << "killed at request " << request;
        QDir(path("down")).removeRecursively();
    }
}

TEST_F(KilledClassic, FilesStillComeWhenTheDisksFacadeHasEnded) {
    for (int i = 0; i < 300; ++i) {
        put(QString("up/a/f%1").arg(i), QByteArray::number(i));
        service.put(QString("a/f%1").arg(i), QByteArray::number(i));
    }
    const QJsonObject order{{"isDownload", true},
                            {"folder", service.drive().id("a")},
                            {"local", path("down")},
                            {"endsDisk", true},
                            {"data", path("data")}};
    for (const char* folder : {"down", "data"}) QDir().mkpath(path(folder));
    QProcess process;
    start(process, order);
    ASSERT_TRUE(process.waitForFinished(60'000));
    // This process isn't killed. It exits with 0 only if its lists became empty although the
    // disk's pools had been stopped.
    EXPECT_EQ(process.exitCode(), 0);
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
}

// At the kill, some files have arrived, others have an address for their bytes or have only been announced.
TEST_F(KilledClassic, EachSmallFileIsUploadedOnceHoweverFarItHadCome) {
    for (const int request : {30, 110}) {
        const QString folder = QString("up/%1").arg(request);
        // The content differs between files and rounds: 30000 to 30149 in the first round, 110000
        // to 110149 in the second. Equal contents could spare the service an upload and hide a
        // lost file.
        for (int i = 0; i < 150; ++i) put(QString("%1/f%2").arg(folder).arg(i), QByteArray::number(1000 * request + i));
        killAndGoOn(request, {{"isUpload", true}, {"folder", Root}, {"local", path(folder)}}, "/upload/");
        // The first round's folder stays, so the second comparison also shows that the later kill
        // has done it no harm.
        EXPECT_EQ(service.tree(), localTree(path("up"))) << "killed at request " << request;
    }
}
