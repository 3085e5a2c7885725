#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <future>

#include "base/http/transportresult.h"
#include "cloud/src/links/companionprocess.h"
#include "companion/remote.h"
#include "links/cloudbackupzone.h"
#include "linktest.h"
#include "tests/base/testkit.h"
#include "tests/platform/peer.h"

using companion::BackupDisk;
using companion::Manner;
using companion::Program;
using companion::Remote;

namespace {
const char* const Executable = "cloudBackupDisk.exe";

CCloudBackupZone& zone() { return *CCloudBackupZone::instance(); }

void hurry() { CompanionLink::setPace({std::chrono::milliseconds(20), std::chrono::milliseconds(100)}); }

struct BackupDiskTest : LinkTest {
    BackupDiskTest() { hurry(); }
    ~BackupDiskTest() override {
        CCloudBackupZone::destroy();
        endAll();
    }

    static QVector<qint64> processes() {
        QVector<qint64> found;
        for (const QString& id : QDir("/proc").entryList(QDir::Dirs)) {
            if (!QFile::symLinkTarget("/proc/" + id + "/exe").endsWith(Executable)) continue;
            QFile environment("/proc/" + id + "/environ");  // to skip processes of other tests
            if (environment.open(QIODevice::ReadOnly) && environment.readAll().contains(qgetenv("XDG_CONFIG_HOME")))
                found << id.toLongLong();
        }
        return found;
    }
    static void endAll() {
        while (const ProcessEntry process = findProcess(Executable))
            ASSERT_TRUE(endProcess(process) && awaitProcessEnd(process, 60000));
    }

    static void expectLogin(const Remote& process) {
        for (const char* const word : {"logonAccount", "updateAccount"}) {
            const QJsonObject login = process.waitFor(word).value(0);
            EXPECT_EQ(login["UserName"], Account);
            EXPECT_EQ(login["Token"], Token);
        }
        EXPECT_TRUE(eventually([] { return zone().getHasClientConnected(); }));
    }
    // Waits until the backup disk runs in another process than `before`.
    static Remote newProcess(qint64 before) {
        EXPECT_TRUE(eventually([&] { return findProcess(Executable).id != before && findProcess(Executable); }));
        return Remote::published(BackupDisk);
    }
};
}  // namespace

TEST_F(BackupDiskTest, IsStartedOnceAndEndsWhenAsked) {
    EXPECT_EQ(zone().stopCloudSyncDiskExe(), -1) << "there is none";
    std::vector<std::future<int>> hosts;
    for (int i = 0; i < 8; ++i)
        hosts.push_back(std::async(std::launch::async, [] { return zone().resumeCloudSyncDiskExe(); }));
    for (auto& host : hosts) EXPECT_EQ(host.get(), 0);
    EXPECT_EQ(processes().size(), 1);
    const qint64 first = findProcess(Executable).id;
    expectLogin(Remote::published(BackupDisk));

    EXPECT_EQ(zone().callCloudSyncDiskExe(), 0);
    EXPECT_EQ(processes().size(), 1);
    EXPECT_NE(findProcess(Executable).id, first) << "anew";
    expectLogin(newProcess(first));

    const ProcessEntry second = findProcess(Executable);
    EXPECT_EQ(zone().closeCloudSyncDiskExe(), 0);
    EXPECT_TRUE(awaitProcessEnd(second, 60000));
    expectLogin(newProcess(second.id));  // the library starts the program again, until destroy() is called
    CCloudBackupZone::destroy();
    EXPECT_EQ(processes().size(), 1) << "it outlives its hosts";
}

TEST_F(BackupDiskTest, WithoutAProgramNothingIsEnded) {
    const CompanionProcess missing("no such program.exe");
    EXPECT_FALSE(missing.restart());
    EXPECT_FALSE(missing.startUnlessRunning());
    QTemporaryDir elsewhere;
    const QString name = "elsewhere" + QString::number(getpid()) + ".exe";
    ASSERT_TRUE(QFile::copy("/bin/sleep", elsewhere.filePath(name)));
    ASSERT_NE(startProcess(elsewhere.filePath(name), {"600"}), 0);
    const CompanionProcess running(name.toUpper());
    EXPECT_TRUE(running.startUnlessRunning());
    EXPECT_FALSE(running.restart()) << "nothing could take its place";
    EXPECT_TRUE(running.running());
    EXPECT_TRUE(running.stop());
    EXPECT_FALSE(running.running());
}

PEER(SecondHost) {
    qputenv("XDG_CONFIG_HOME", peerArgument().toUtf8());
    hurry();
    zone();
    ASSERT_TRUE(eventually([] { return zone().getHasClientConnected(); }));
    std::cout << "it watches" << std::endl;
    std::cin.get();
}

TEST_F(BackupDiskTest, TwoHostsReplaceADeadOneOnceAndAWellOneNever) {
    zone().resumeCloudSyncDiskExe();
    const qint64 first = findProcess(Executable).id;
    Peer other("SecondHost", qEnvironmentVariable("XDG_CONFIG_HOME"));
    ASSERT_TRUE(other.waitForOutput("it watches"));
    expectLogin(Remote::published(BackupDisk));
    ASSERT_TRUE(endProcess(findProcess(Executable)));
    const Remote second = newProcess(first);
    second.waitFor("logonAccount");
    second.waitFor("checkOnline", 50);  // both hosts check it again and again, but must not replace it
    EXPECT_EQ(processes(), QVector<qint64>{second.process()});
    other.closeInput();
    EXPECT_TRUE(other.succeeds());
}

TEST_F(BackupDiskTest, ASilentOneIsReplacedAfterItsSeventhCheck) {
    zone().resumeCloudSyncDiskExe();
    const Remote first = Remote::published(BackupDisk);
    expectLogin(first);
    const qint64 id = first.process();
    first.meet({"checkOnline", Manner::Says, "nonsense", {}, 0, 6});
    first.waitFor("checkOnline", 20);
    EXPECT_EQ(findProcess(Executable).id, id) << "it has come to itself";
    first.say("checkOnline", "nonsense");
    expectLogin(newProcess(id));
    EXPECT_EQ(processes().size(), 1);
}

TEST_F(BackupDiskTest, OneThatAnswersLateGetsTheLoginThen) {
    const Program process(Executable, {{"checkOnline", Manner::Says, "nonsense", {}, 0, 1},
                                       {"logonAccount", Manner::Says, "cut off", 1000, 0, 1}});
    zone();
    EXPECT_EQ(process.waitFor("logonAccount", 2).size(), 2) << "it may have missed the first one";
    expectLogin(process);
}

// The program answers late when it is asked to close. If the host got an error, it would kill the program.
TEST_F(BackupDiskTest, OneThatStillHasToFinishBeforeItClosesGetsItsTime) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    process.meet({"closeBackupDisk", Manner::Says, R"({"code":"S_OK"})", {}, 5000});
    process.fallSilent("checkOnline");
    EXPECT_EQ(zone().closeCloudSyncDiskExe(), 0);
}

TEST_F(BackupDiskTest, DoesWhatItIsAsked) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    H5NSDBase base, done;
    H5BackupDirReq folder, found;
    H5BackupDirInfoBKDRes folders;
    H5MacroStatusVar status;
    H5TransferInfoNSDRes transfers;
    QString account;
    int number = 0;
    expectOutcomes(process, {{"closeBackupDisk", [&] { return zone().closeCloudSyncDiskExe(); }},
                             {"setConfig", [&] { return zone().setBackupDiskConfig(Account, 1); }},
                             {"getConfig", [&] { return zone().getBackupDiskConfig(Account, number); }},
                             {"getTaskStatus", [&] { return zone().getBackupTaskStatus(base, account, number); }},
                             {"clearBackupTask", [&] { return zone().clearBackupTask("a", 1); }, 17, 1},
                             {"removeBackupTask", [&] { return zone().removeBackupTask("a", "t"); }, 17, 1},
                             {"backupReloadProxy", [&] { return zone().backupReloadProxy(1); }},
                             {"getMacroStatus", [&] { return zone().getMacroStatus(base, status); }},
                             {"getTransferInfo", [&] { return zone().getTransferInfo({}, transfers); }},
                             {"addBackupDir", [&] { return zone().addBackupDir(folder, done); }},
                             {"delBackupDir", [&] { return zone().delBackupDir(folder, done); }},
                             {"modifyBackupDir", [&] { return zone().modifyBackupDir(folder, done); }},
                             {"getBackupCloudPath", [&] { return zone().getBackupCloudPath(folder, found); }},
                             {"isCustomBackupDir", [&] { return zone().isCustomBackupDir(folder, found); }},
                             {"getBackupDirList", [&] { return zone().getBackupDirList(base, folders); }},
                             {"getBackupCloudDirList", [&] { return zone().getBackupCloudDirList(base, folders); }}});
}

TEST_F(BackupDiskTest, ItsCountsAreOfTheAccountThatWorksHere) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    process.push("pushStatus", {{"account", Account}, {"transCount", 4}, {"waitCount", 9}});
    EXPECT_TRUE(eventually([] { return zone().get_nTransListWaitingCnt() == 9; }));
    EXPECT_EQ(zone().logonAccount(Account), 0);
    EXPECT_EQ(zone().get_nTransListSyncingCnt(), 4) << "the same person";
    logIn("another token", "13700000000");
    EXPECT_EQ(zone().logonAccount("13700000000"), 0);
    EXPECT_EQ(zone().get_nTransListSyncingCnt() + zone().get_nTransListWaitingCnt(), 0);
    AccountManager::instance()->deleteLoginAccount("13700000000", true);
}

TEST_F(BackupDiskTest, ItsAnswersFillTheRecords) {
    Program process(Executable);
    zone();
    expectLogin(process);
    H5TransferInfoNSDReq page;
    H5TransferInfoNSDRes transfers;
    process.answer("getTransferInfo",
                   QJsonObject{{"transCount", 4}, {"waitCount", 9}, {"records", QJsonArray{QJsonObject{{"ID", 5}}}}});
    for (const int type : {2, 1}) {
        EXPECT_EQ(zone().get_nTransListSyncingCnt(), 0);
        page.dataType = type;
        EXPECT_EQ(zone().getTransferInfo(page, transfers), 0);
    }
    EXPECT_EQ(zone().get_nTransListSyncingCnt(), 4);
    EXPECT_EQ(zone().get_nTransListWaitingCnt(), 9);
    EXPECT_EQ(transfers.records.size(), 2);

    int operation = 5;
    EXPECT_EQ(zone().getBackupDiskConfig("another", operation), -1);
    EXPECT_EQ(operation, 5);

    H5NSDBase pageOfFolders;
    pageOfFolders.cmdIndex = 3;
    pageOfFolders.sourecCmd = "number";
    H5BackupDirInfoBKDRes folders;
    const QJsonObject folder{{"type", 1}, {"path", "/p"}, {"pathKey", "k"}};
    process.answer("getBackupCloudDirList", QJsonObject{{"list", QJsonArray{folder}}});
    EXPECT_EQ(zone().getBackupCloudDirList(pageOfFolders, folders), 0);
    EXPECT_EQ(zone().getBackupCloudDirList(pageOfFolders, folders), 0);
    ASSERT_EQ(folders.list.size(), 2);
    EXPECT_EQ(folders.list[1].path, "/p");
    const QJsonObject asked = process.waitFor("getBackupCloudDirList").value(0);
    EXPECT_EQ(asked["type"], 3);
    EXPECT_EQ(asked["WXORQQNumber"], "number");

    H5BackupDirReq request, result;
    request.account = "a";
    result.path = "old";
    process.refuse("isCustomBackupDir", "1002", "why");
    EXPECT_EQ(zone().isCustomBackupDir(request, result), -1);
    EXPECT_EQ(result.account, "a");
    EXPECT_EQ(result.errorCode, 1002);
    EXPECT_EQ(result.summary, "why");
    EXPECT_EQ(result.path, "old");
    process.kill();
    result.summary = "kept";
    EXPECT_GT(zone().isCustomBackupDir(request, result), 0);
    EXPECT_EQ(result.summary, "kept");
}

TEST_F(BackupDiskTest, WhatItPushesReachesThePages) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    const QByteArray done = R"({"code":"S_OK","var":{}})";
    const struct {
        const char *word, *body;
        QStringList told;
        int syncing, waiting;
    } cases[] = {
        {"pushStatus",
         R"({"account":"a","enable":1,"status":2,"message":"m","syncCount":-1,"transCount":-3,"waitCount":2})",
         {"160 pushBackupStatus\r\n{\n    \"account\": \"a\",\n    \"enable\": 1,\n    \"message\": \"m\",\n"
          "    \"status\": 2,\n    \"syncCount\": 0,\n    \"transCount\": 0,\n    \"waitCount\": 2\n}\n"},
         0,
         2},
        {"pushBackupCount", R"({"syncingCount":5,"waitCount":0})", {R"(160 {"messageType":1,"userId":77})"}, 5, 2},
        {"pushBackupCount", R"({"syncingCount":0,"waitCount":-1})", {R"(160 {"messageType":1,"userId":77})"}, 5, 2},
        {"pushBackupCount", "nonsense", {}, 5, 2},
        {"pushBackupErrorInfo", R"({ "b" :1,"a":2})", {"160 pushBackupErrorInfo\r\n{ \"b\" :1,\"a\":2}"}, 5, 2},
        {"pushBubbleNotify",
         R"({"finishSize":1,"failedSize":2,"status":3,"head":"h"})",
         {"138 10|1|2|3|0|9999|1|0|0|0|||h|"},
         5,
         2},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(process.push(test.word, QByteArray(test.body)), done) << test.word;
        EXPECT_EQ(told(test.told.size()).join('\n').toStdString(), test.told.join('\n').toStdString());
        EXPECT_EQ(zone().get_nTransListSyncingCnt(), test.syncing) << test.body;
        EXPECT_EQ(zone().get_nTransListWaitingCnt(), test.waiting) << test.body;
    }
    for (const char* const word : {"pushStatus", "pushBackupErrorInfo", "pushRelogin", "updateToken"})
        EXPECT_TRUE(process.push(word, QByteArray("[1]")).isEmpty()) << word;

    process.forget();
    EXPECT_EQ(process.push("pushRelogin", QJsonObject()), done);
    expectLogin(process);
}

TEST_F(BackupDiskTest, MoreThanTheHostTakesInHasToWait) {
    constexpr int Many = 1000;
    const Program process(Executable);
    zone();
    expectLogin(process);
    int pushed = 0;
    {
        const auto hold = holdHost();
        while (++pushed < Many && !process.push("pushBackupErrorInfo", "{}", 2000).isNull()) continue;
        EXPECT_LT(pushed, Many);
    }
    EXPECT_EQ(told(pushed).size(), pushed) << "nothing is lost";
    EXPECT_FALSE(process.push("pushBackupErrorInfo", QJsonObject()).isNull());
}

TEST_F(BackupDiskTest, ItGetsTheLoginsOfKnownAccountsAndNoOtherWordIsServed) {
    const Program process(Executable);
    const LoggedLines log;
    zone();
    expectLogin(process);
    const QJsonObject answer = QJsonDocument::fromJson(process.push("updateToken", {{"UserName", Account}})).object();
    EXPECT_EQ(answer["var"].toObject()["Token"].toString(), Token);
    EXPECT_TRUE(process.push("updateToken", {{"UserName", "somebody else"}}).isEmpty());
    EXPECT_EQ(process.push("checkOnline", QByteArray("x")), "checkOnline\r\nx");
    EXPECT_EQ(process.push("CheckOnline", QByteArray("{}")),
              "{\"code\":\"S_FAIL\",\"errorCode\":\"-1\",\"summary\":\"unkown cmd, not found rpc_command: "
              "CheckOnline\\r\\n{}\"}");
    EXPECT_TRUE(process.push("", QByteArray("x")).contains("unkown cmd, not process: \\r\\nx"));

    process.say("updateAccount", "you said " + QByteArray(Token));
    EXPECT_EQ(zone().updateAccount(Account), -1);
    EXPECT_FALSE(log.text().contains(Token));
}

TEST_F(BackupDiskTest, TheLatestLoginCountsHoweverLateAnAnswerComes) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    process.forget();
    process.meet({"updateAccount", Manner::Says, R"({"code":"S_OK"})", {}, 500, 1});
    auto older = std::async(std::launch::async, [] { return zone().updateAccount(Account); });
    process.waitFor("updateAccount");
    logIn("a newer token");
    EXPECT_EQ(older.get(), 0);
    EXPECT_EQ(process.waitFor("updateAccount", 2).value(1)["Token"], "a newer token");
}

TEST_F(BackupDiskTest, ItIsAnsweredWhileItHandlesARequest) {
    Program process(Executable);
    zone();
    expectLogin(process);
    process.fallSilent("getConfig");
    auto waiting = std::async(std::launch::async, [] {
        int operation = 0;
        return zone().getBackupDiskConfig(Account, operation);
    });
    process.waitFor("getConfig");
    EXPECT_EQ(process.push("pushBackupErrorInfo", QJsonObject()), R"({"code":"S_OK","var":{}})");
    EXPECT_FALSE(told().isEmpty());
    process.kill();
    EXPECT_EQ(waiting.get(), transport::AnswerEmpty);
}

TEST_F(BackupDiskTest, TheHostThatStaysGetsThePushesAgain) {
    const Program process(Executable);
    zone();
    expectLogin(process);
    SharedText published(BackupDisk.hostPort);
    QString own, now;
    ASSERT_TRUE(published.read(own));
    ASSERT_TRUE(published.write("1"));  // the port of a host that has ended
    EXPECT_TRUE(eventually([&] { return published.read(now) && now == own; }));
}
