/*
 * Checks the host's link to the sync folder's program: how the two find each other, what happens
 * when the program hangs, answers late or belongs to another user, and what requests and pushes
 * turn into. Usually a Program plays the other side and records what it is told, while zone()
 * gives the one host object. A test starts both, waits in expectLink() for the login, then makes
 * the program misbehave or asks the zone for something. The link changes in the background, so a
 * change of state is awaited with eventually(). The fixture destroys the zone after each test, so
 * no link is carried over.
 */
#include <unistd.h>

#include <QElapsedTimer>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>

#include "base/regutil.h"
#include "companion/remote.h"
#include "links/cloudsynczone.h"
#include "linktest.h"
#include "tests/base/testkit.h"

using companion::Manner;
using companion::Program;

namespace {

CCloudSyncZone& zone() { return *CCloudSyncZone::instance(); }

struct SyncFolder : LinkTest {
    // The pace is set before a test body first calls zone(). Milliseconds keep the waits of these
    // tests short. A test that needs another pace sets it again before its own first zone().
    SyncFolder() { CompanionLink::setPace({std::chrono::milliseconds(20), std::chrono::milliseconds(100)}); }
    // The zone is a singleton and would outlive the test, so it is destroyed here together with
    // its link and counts.
    ~SyncFolder() override { CCloudSyncZone::destroy(); }

    // Passes once the program has received the current account and token and the host regards
    // itself as connected. Only the first recorded login is compared, so a program that is linked
    // a second time must forget() the earlier one first.
    void expectLink(const companion::Remote& process) {
        const QVector<QJsonObject> logins = process.waitFor("updateAccount");
        // A failed ASSERT leaves only this helper, and the calling test goes on. It is needed here
        // because logins[0] must not be read from an empty list.
        ASSERT_FALSE(logins.isEmpty());
        EXPECT_EQ(logins[0]["UserName"].toString(), Account);
        EXPECT_EQ(logins[0]["Token"].toString(), Token);
        // The program may have the login before the host has noted the success, so the state is
        // awaited and not just read.
        EXPECT_TRUE(eventually([] { return zone().isConnectToSync(); }));
    }
};

}  // namespace

TEST_F(SyncFolder, IsLinkedWhicheverSideStartsFirstOrAgain) {
    zone();
    {
        Program late("syncDisk.exe");
        expectLink(late);
        // Only the host is replaced here, the program keeps running. Its record of logins is
        // cleared before the new host exists, so the next expectLink() can't be satisfied by the
        // old login.
        CCloudSyncZone::destroy();
        late.forget();
        zone();  // must find the program without its signal, which came earlier
        // Once the new host has looked for the first time, it must be connected already. That is
        // why the next line reads the state without waiting.
        EXPECT_TRUE(eventually([] { return zone().hasLooked(); }));
        EXPECT_TRUE(zone().isConnectToSync()) << "a host needn't look twice";
        expectLink(late);
    }
    // The first program ended with the block above. Its loss must be noticed before another one
    // starts, or expectLink() could take the old connected state for the new link.
    EXPECT_TRUE(eventually([] { return !zone().isConnectToSync(); }));
    Program again("syncDisk.exe");
    expectLink(again);
}

TEST_F(SyncFolder, OneThatMissesTheLoginGetsItAgain) {
    // The first login gets an answer that isn't JSON. Later ones are answered normally, so the
    // host can succeed on its second try.
    const Program process("syncDisk.exe", {{"updateAccount", Manner::Says, "cut off", 1000, 0, 1}});
    zone();
    // The element at index 1 is the second login. If it never came, value(1) gives an empty
    // object, and the comparison fails instead of reading past the end of the list.
    EXPECT_EQ(process.waitFor("updateAccount", 2).value(1)["Token"].toString(), Token);
}

// If the sync folder misses the logout, it must be told again. Otherwise it would go on with this account's files.
TEST_F(SyncFolder, OneThatMissesTheLogoutGetsItAgain) {
    const Program process("syncDisk.exe", {{"logoutAccount", Manner::Says, "cut off", 1000, 0, 1}});
    zone();
    expectLink(process);
    // The account is removed from the host's own list first. The logout must still name it, as the
    // last check of this test shows.
    AccountManager::instance()->deleteLoginAccount(Account, true);
    // The caller learns of the failure through a positive result. The second message then comes
    // without another call by the test.
    EXPECT_GT(zone().logoutAccount(Account), 0);
    EXPECT_EQ(process.waitFor("logoutAccount", 2).value(1)["UserName"].toString(), Account);
}

TEST_F(SyncFolder, NobodyWaitsLongForOneThatIsKnownToHang) {
    const Program process("syncDisk.exe");
    zone();
    expectLink(process);
    process.fallSilent();
    // The silence must be known before the clock starts. Otherwise this would measure how a
    // waiting call is cut short, which is the subject of the next test.
    ASSERT_TRUE(eventually([] { return !zone().isConnectToSync(); }));
    QElapsedTimer clock;
    clock.start();
    EXPECT_FALSE(zone().immediatelySync());
    EXPECT_LT(clock.elapsed(), 20000);
    // The request must not even be handed to the silent process. A process that wakes up again
    // would carry it out, although the caller has been told that it failed.
    EXPECT_EQ(process.timesTold("immediatelySync"), 0) << "it would do later what has failed here";
}

// The library doesn't know yet that the program hangs, and waits for its answer. As soon as a regular check fails, this
// wait must end.
TEST_F(SyncFolder, ACheckThatFindsSilenceCutsShortWhatWaits) {
    const Program process("syncDisk.exe");
    zone();
    expectLink(process);
    // Unlike in the test above, nothing waits for the link to be given up. The logout therefore
    // starts while the host still believes in the connection, and the failed check has to end it
    // from outside.
    process.fallSilent();
    QElapsedTimer clock;
    clock.start();
    // The call must report an error, since no answer has come, and it must do so within 20
    // seconds.
    EXPECT_NE(zone().logoutAccount(Account), 0);
    EXPECT_LT(clock.elapsed(), 20000);
}

// The program carries out the command, but answers late. If the host got an error, it would repeat the command.
TEST_F(SyncFolder, WhatALateOneDoesAllTheSameHasNotFailed) {
    const Program process("syncDisk.exe");
    zone();
    expectLink(process);
    // The answer is a success that comes after 5 seconds. With checks 100 milliseconds apart or
    // less, there is ample time for one to fail while the call is waiting.
    process.meet({"startDetection", Manner::Says, R"({"code":"S_OK"})", {}, 5000});
    // Only the checks go unanswered, so the link is given up although the command itself is still
    // being worked on. This is the difference from a program that is silent altogether.
    process.fallSilent("checkOnline");
    // The result must be that of the late answer, and not an error caused by the failed check.
    EXPECT_EQ(zone().startDetection("/Trips", "/home/sync"), 0);
    EXPECT_FALSE(zone().isConnectToSync()) << "a check has failed meanwhile";
}

TEST_F(SyncFolder, OneThatHasGoneAlreadyIsNotThere) {
    // This replaces the fixture's pace before the zone exists. With an hour as the second
    // duration, what it governs can't come round during the test, and only the two signals below
    // make the host act.
    CompanionLink::setPace({std::chrono::milliseconds(20), std::chrono::hours(1)});
    // The log has to be recorded before the zone is created, so that no line about a signal is
    // missed.
    const LoggedLines log;
    SharedText port("SYNC_SHAER_MEMORY");
    // A port is left in the shared memory as if by a program that has ended since. The event alone
    // would then suggest that somebody is there.
    port.write("1");
    NamedEvent ready("Global\\__SYNC_SERVER_READY_EVENT__");
    zone();
    // Signals are handled one after the other. So the second log line shows that the first one is done.
    for (const int times : {1, 2}) {
        ready.set();
        // Each round waits for its own line before the next signal is given, which keeps the two
        // signals apart. In the second round two lines are needed.
        EXPECT_TRUE(eventually([&] { return log.with("a companion has started").size() >= times; }));
    }
    EXPECT_FALSE(zone().isConnectToSync());
}

// When the sync folder's process has ended, a process of another user may get its port. The library must tell that
// process nothing, and ignore its messages.
TEST_F(SyncFolder, AProcessOfAnotherUserGetsNoWordAndHasNone) {
    // Changing the user id with setpriv needs root, so without it the test is skipped and doesn't
    // fail.
    if (geteuid() != 0) GTEST_SKIP() << "only root can play another user";
    QProcess program;
    // The helper program lies beside the test's own executable, whose folder is found through
    // /proc/self/exe. This works from whatever directory the tests are started.
    program.start("setpriv",
                  {"--reuid=65534", "--clear-groups", QFileInfo("/proc/self/exe").canonicalPath() + "/syncDisk.exe"});
    while (!program.canReadLine() && program.waitForReadyRead(-1)) continue;
    // The loop above has waited for a whole line, because a part of it could give a wrong port.
    // The program prints its port as its first line.
    const QByteArray port = program.readLine().trimmed();
    const companion::Remote stranger(port.toUShort());
    // The stranger must really be running and reachable. If it weren't, the refusals below would
    // pass for the wrong reason.
    ASSERT_NE(stranger.process(), 0);

    SharedText ownPort("SYNC_SHAER_MEMORY"), hostPort("CLOUD_SHAER_MEMORY");
    // The port is written before the event is set, since whoever reacts to the event reads the
    // port next.
    ownPort.write(port);
    NamedEvent ready("Global\\__SYNC_SERVER_READY_EVENT__");
    ready.set();
    // This waits until the host has come across the stranger. The calls below are then refused
    // because of who it is, and not because nobody has been found yet.
    EXPECT_TRUE(eventually([] { return zone().hasMetPeer(); }));
    EXPECT_NE(zone().updateAccount(Account), 0);
    EXPECT_FALSE(zone().immediatelySync());
    QString published;
    hostPort.read(published);
    // The stranger gets the host's real port, so its push can reach the host. What must stop it is
    // the host's refusal to answer, which shows as a null result.
    stranger.tellHostPort(published.toUShort());
    EXPECT_TRUE(stranger.push("updateToken", QJsonObject{{"UserName", Account}}).isNull());
    // The sum is zero only if neither request has arrived, so the account's token has not left the
    // host either.
    EXPECT_EQ(stranger.timesTold("updateAccount") + stranger.timesTold("immediatelySync"), 0);
    program.terminate();
    program.waitForFinished();
}

TEST_F(SyncFolder, DoesWhatItIsAsked) {
    Program process("syncDisk.exe");
    zone();
    expectLink(process);

    H5OnOffNSDReq state;
    H5OpenGuideNSDReq guide;
    H5NSDBase done;
    H5OpenGuidNSDVar guided;
    SyncDiskConfig config;
    H5TransferOperateNSDReq operate;
    // The list has two entries whose keys are out of order, so that the request has something to
    // carry.
    operate.syncids = {{5, 2}, {3, 1}};
    QString text;
    QJsonObject object;
    bool isEmpty = false;
    int status = 0;
    // Each row pairs the word that the program must hear with the call that should cause it. The
    // two often differ, as with switchOnOff and "onOffNSD". The outcomes are numbers with 0 for
    // success, so calls that return bool are translated: true becomes 0 for immediatelySync and
    // checkCloudSyncDirEmpty, but -1 for setSyncDiskState. The lambdas refer to the locals above,
    // which therefore have to live until expectOutcomes() returns.
    expectOutcomes(process,
                   {
                       {"closeSyncDisk", [&] { return zone().closeCloudSyncDiskExe(); }},
                       {"syncReloadProxy", [&] { return zone().syncReloadProxy(2); }},
                       {"setSyncConfig", [&] { return zone().setSyncConfig(config); }, 1, 1},
                       {"refixedSyncData", [&] { return zone().refixedSyncData("a", "1"); }},
                       {"getTaskStatus", [&] { return zone().getSyncTaskStatus("a", 1, status); }},
                       {"onOffNSD", [&] { return zone().switchOnOff(state, done); }},
                       {"openSyncGuide", [&] { return zone().openGuide(guide, guided); }},
                       {"getSyncLocalDir", [&] { return zone().getSyncLocalDir("a", "1", text); }},
                       {"getCloudSyncDiskDirInfo",
                        [&] {
                            return zone().getCloudSyncDiskDirInfo({{"any", 1}}, object);
                        }},
                       {"clearSyncTask", [&] { return zone().clearSyncTask("a"); }, 17, 1},
                       {"removeSyncTask", [&] { return zone().removeSyncTask("a", "1"); }, 17, 1},
                       {"removeTransferTask", [&] { return zone().OperateTranslateNSD(operate); }, 17, 1},
                       {"getTaskServerPath", [&] { return zone().getSyncTaskServerPath(7, text); }, 17, 1},
                       {"startDetection", [&] { return zone().startDetection("/c", "/l"); }, 17, 1},
                       {"repairCacheTree", [&] { return zone().repairCacheTree(); }, 17, 1},
                       {"immediatelySync", [&] { return zone().immediatelySync() ? 0 : -1; }},
                       {"checkCloudSyncDirEmpty", [&] { return zone().checkCloudSyncDirEmpty("a", isEmpty) ? 0 : -1; }},
                       {"setSyncDiskState", [&] { return zone().setSyncDiskState(state, done) ? -1 : 0; }},
                   });
}

TEST_F(SyncFolder, TellsHowFarItIs) {
    H5MacroStatusVar status;
    H5NSDBase request;
    request.account = "asked for";
    // Without a program the call still succeeds. It answers from the request itself, with its
    // account and an enable of -1.
    EXPECT_EQ(zone().getMacroStatus(request, status), 0);
    EXPECT_EQ(status.enable, -1);
    EXPECT_EQ(status.account, "asked for");

    Program process("syncDisk.exe");
    expectLink(process);
    EXPECT_EQ(zone().getMacroStatus(request, status), 0);
    EXPECT_EQ(status.account, Account);  // the account that the program got with the login
    EXPECT_EQ(status.enable, 1);
    EXPECT_TRUE(status.isSyncDirExsit);

    H5TransferInfoNSDReq page;
    H5TransferInfoNSDRes list;
    page.dataType = 2;
    const QJsonObject entry{{"ID", 5},           {"name", "n"},      {"oldName", "o"}, {"finishTime", 1700000000000.0},
                            {"totalSize", 12.9}, {"currentSize", 7}, {"status", 2.5}};
    // Both requests get the same answer. Differences in what the host keeps can then come only
    // from the request.
    const QJsonObject answer{{"transCount", 4}, {"waitCount", 9}, {"records", QJsonArray{entry}}};
    process.answer("getTransferInfo", answer);
    process.answer("getOptionRecord", answer);
    EXPECT_EQ(zone().getTransferInfo(page, list), 0);
    // The first request has dataType 2 and leaves the count at 0, although the answer says 4. Only
    // after the second, with dataType 1, are 4 and 9 kept.
    EXPECT_EQ(zone().get_nTransListSyncingCnt(), 0);
    page.dataType = 1;
    EXPECT_EQ(zone().getOptionRecord(page, list), 0);
    EXPECT_EQ(zone().get_nTransListSyncingCnt(), 4);
    EXPECT_EQ(zone().get_nTransListWaitingCnt(), 9);
    // Both calls were given the same list. Each has appended its one record and left the earlier
    // one in place, which makes two.
    ASSERT_EQ(list.records.size(), 2);
    for (const H5TaskInfoNSD& record : list.records) {
        EXPECT_EQ(record.finishTime, 1700000000000);
        // Sizes lose their fraction, so 12.9 becomes 12. The status is read as a strict integer,
        // and 2.5 becomes 0, not 2.
        EXPECT_EQ(record.totalSize, 12);
        EXPECT_EQ(record.status, 0);
    }
    EXPECT_EQ(list.records[0].currentSize, 7);
    EXPECT_EQ(list.records[1].oldName, "o");

    SyncDiskConfig config;
    config.account = Account;
    EXPECT_EQ(zone().getSyncConfig(config), 0);
    EXPECT_EQ(config.SyncDiskPath, "/home/sync");
    // For an account other than the one logged in, the call must fail and leave the caller's
    // structure as it was.
    config.account = "another";
    config.SyncDiskPath = "kept";
    EXPECT_EQ(zone().getSyncConfig(config), -1);
    EXPECT_EQ(config.SyncDiskPath, "kept");

    EXPECT_EQ(zone().logoutAccount(Account), 0);
    // The logout drops the count of 4 from above, so the next account doesn't start with the
    // numbers of this one.
    EXPECT_EQ(zone().get_nTransListSyncingCnt(), 0);
    EXPECT_EQ(regUtil::ReadRegistryValue(regUtil::accountKey(Account), "bLogin"), "0");
}

TEST_F(SyncFolder, WhatItPushesReachesTheHostInItsOrder) {
    Program process("syncDisk.exe");
    zone();
    expectLink(process);
    // Each arg() fills the lowest placeholder that is left, so the three values are given in the
    // order wndType, createNodeNum, conflictNodeNum.
    const QString detection = R"({"wndType": %1, "createNodeNum": %2, "conflictNodeNum": %3, "folderName": "f"})";
    // Most bodies reach the host in another form. pushSyncCount keeps its line breaks and key
    // order, while pushSyncMsg is parsed and printed again, which puts "a" before "b". A userId of
    // 1 is replaced by 77. For pushDetection with wndType 1, the counts choose the message: 0 and
    // 0 give 212 and an additional text, 2 and 0 give 102, 0 and 3 give 101, 2 and 3 give 103.
    // With wndType 7 the counts are ignored.
    const struct {
        const char* word;
        QString body;
        QStringList told;
    } cases[] = {
        {"pushSyncCount", "{\n\"b\": 1,\n\"a\": 2}", {"160 pushSyncCountNSD\r\n{\n\"b\": 1,\n\"a\": 2}"}},
        {"pushSyncErrorInfo", "{}", {"160 pushSyncErrorInfoNSD\r\n{}"}},
        {"pushUpdataList", "{}", {"160 pushUpdateListNSD\r\n{}"}},
        {"pushSyncMsg", "{\"b\": 1, \"a\": 2}", {"160 pushSyncSetMsg\r\n{\n    \"a\": 2,\n    \"b\": 1\n}\n"}},
        {"pushBubbleNotify",
         R"({"finishSize": 1, "failedSize": 2, "status": 3, "head": "h", "body": "b"})",
         {"138 10|1|2|3|0|9999|1|0|0|0|||h|b"}},
        {"pushSyncFinished", R"({"successNumber": 8, "failNumber": 1})", {"138 2|8|1|0|0|9999|1|0|0|0||/home/sync||"}},
        {"pushUpdateTransferCount",
         R"({"transCount": -5, "userId": 1})",
         {R"(160 {"messageType":1,"transCount":-5,"userId":77})"}},
        {"pushDetection", detection.arg(0).arg(0).arg(0), {"138 22|0|0|0|0|202|4|2|0|0||||"}},
        {"pushDetection",
         detection.arg(1).arg(0).arg(0),
         {"160 pushDectectFinishedNSD\r\n" + detection.arg(1).arg(0).arg(0), "138 22|0|0|0|0|212|4|1|0|0|f|||"}},
        {"pushDetection", detection.arg(1).arg(2).arg(0), {"138 22|0|0|0|0|102|8|0|2|0|f|||"}},
        {"pushDetection", detection.arg(1).arg(0).arg(3), {"138 22|0|0|0|0|101|8|0|0|3|f|||"}},
        {"pushDetection", detection.arg(1).arg(2).arg(3), {"138 22|0|0|0|0|103|8|0|2|3|f|||"}},
        {"pushDetection", detection.arg(7).arg(2).arg(3), {"138 22|0|0|0|0|9999|1|0|0|0||||"}},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(process.push(each.word, each.body.toUtf8()), R"({"code":"S_OK","var":{}})") << each.word;
        EXPECT_EQ(told(each.told.size()), each.told) << each.word;
        // An array is valid JSON but not an object. It gets no answer at all, whichever word it
        // comes with.
        EXPECT_TRUE(process.push(each.word, QByteArray("[]")).isNull()) << each.word;
    }
    // The count from pushUpdateTransferCount is kept as it came, even when negative. The counts in
    // pushStatus are treated differently, as the messages below show.
    EXPECT_EQ(zone().get_m_nTransListSyncingStatusCnt(), -5);

    zone().openedByExplorer();
    EXPECT_EQ(told(), QStringList("138 2|0|0|0|4|9999|1|0|0|0||||"));
    // The status goes to 1, stays there, falls to 0 and returns to 1. This shows whether the host
    // is told of a repetition or of a return.
    for (const int status : {1, 1, 0, 1})
        process.push("pushStatus",
                     QJsonObject{{"status", status}, {"transCount", -3}, {"waitCount", 2}, {"syncCount", -1}});
    const QStringList news = told(9);
    // Status 1 was pushed three times, yet this message comes once among the nine.
    EXPECT_EQ(news.filter("138 2|0|0|0|5|").size(), 1);
    EXPECT_TRUE(news[0].contains("\"transCount\": 0") && news[0].contains("\"isSyncDirExsit\": false"))
        << news[0].toStdString();
    // The negative numbers have become 0: transCount -3 in the first message, and syncCount -1 in
    // the eighth field here.
    EXPECT_EQ(news[1], "184 ||0|0|0|1||0||0|0|false");
    EXPECT_EQ(zone().get_nTransListWaitingCnt(), 2);

    const QJsonObject login =
        QJsonDocument::fromJson(process.push("updateToken", QJsonObject{{"UserName", Account}}))["var"].toObject();
    // The program can ask for the login again by itself. It gets the current token only for the
    // account that is logged in, and no answer for another.
    EXPECT_EQ(login["Token"].toString(), Token);
    EXPECT_TRUE(login.contains("CutoverStatus"));
    EXPECT_TRUE(process.push("updateToken", QJsonObject{{"UserName", "another"}}).isNull());
    // An unknown word is answered with a failure, whereas a known word with an unsuitable body
    // gets no answer.
    EXPECT_TRUE(process.push("pushNothing", QByteArray("{}")).contains("S_FAIL"));
}
