#include <QJsonDocument>

#include "base/async/processend.h"
#include "cloud/src/links/servicechannel.h"

#include "companion/remote.h"
#include "links/serviceipcmanager.h"
#include "linktest.h"
#include "tests/base/testkit.h"

using companion::Remote;

namespace {
CServiceIpcManager& service() { return *CServiceIpcManager::instance(); }

// All tests share one stand-in for the system service, because a process can start its channel to that service only
// once.
struct ServiceChannelTest : LinkTest {
    ServiceChannelTest() {
        static companion::Companion process(companion::ServiceChannel);
        if (!service().isRuning()) service().start(std::to_string(process.port()), "");
        remote = std::make_unique<Remote>(process.port());
        remote->forget();
    }
    ~ServiceChannelTest() override { CServiceIpcManager::destroy(); }
    std::unique_ptr<Remote> remote;
};
}  // namespace

TEST_F(ServiceChannelTest, DoesWhatItIsAsked) {
    SyncDiskConfig config;
    H5OpenGuideNSDReq guide;
    H5OpenGuidNSDVar guided;
    QString text;
    expectOutcomes(*remote, {{"logonAccount", [&] { return service().logonAccount(Account); }},
                             {"updateAccount", [&] { return service().updateAccount(Account); }},
                             {"logoutAccount", [&] { return service().logoutAccount(Account); }},
                             {"setSyncConfig", [&] { return service().setSyncConfig(config); }},
                             {"pushTransferCount", [&] { return service().pushTransferCount("a", 1, 2); }},
                             {"checkOnline", [&] { return service().checkOnline(); }},
                             {"closeMirrorServerExe", [&] { return service().closeMountDiskExe(); }},
                             {"openSyncGuide", [&] { return service().openGuide(guide, guided); }, 1, 1},
                             {"getMountPath", [&] { return service().getMountPath("a", text); }, 1, 1},
                             {"mountReloadProxy", [&] { return service().mountReloadProxy(1); }, 1, 1},
                             {"mountMirror", [&] { return service().mountMirror(guide, guided); }, 3, 3},
                             {"unmountMirror", [&] { return service().unmountMirror(text, 1); }, 3, 3}});
    EXPECT_EQ(service().logonAccount("nobody"), -1);
    EXPECT_FALSE(service().getOnline());
}

TEST_F(ServiceChannelTest, TheMirrorIsUnmountedWhereItWasMounted) {
    for (const char* const word : {"mountMirror", "getMountPath", "unmountMirror"}) remote->answer(word, QJsonObject());
    H5OpenGuideNSDReq request;
    H5OpenGuidNSDVar result;
    QString text = "kept";
    EXPECT_EQ(service().unmountMirror(text, 0), 0);
    request.syncDir = "/mirror";
    result.syncDir = "as before";
    EXPECT_EQ(service().mountMirror(request, result), 0);
    EXPECT_EQ(result.syncDir, "as before") << "the service named none";
    request.syncDir = "/other";
    remote->refuse("mountMirror", "NoRoom", "why");
    EXPECT_EQ(service().mountMirror(request, result), 3);
    EXPECT_EQ(result.errorText, "NoRoom");
    remote->refuse("unmountMirror", "SyncBusyError", "why");
    EXPECT_EQ(service().unmountMirror(text, 1), 4);
    EXPECT_EQ(service().getMountPath("a", text), 0);
    EXPECT_EQ(text, "kept");
    const QVector<QJsonObject> unmounted = remote->waitFor("unmountMirror", 2);
    EXPECT_EQ(unmounted.value(0)["mountPath"], "");
    EXPECT_EQ(unmounted.value(1)["mountPath"], "/mirror");
}

TEST_F(ServiceChannelTest, TheServiceIsAnsweredAlsoWithoutTheLink) {
    const auto failure = [](const char* code, const char* summary) {
        return QByteArray(R"({"code":"S_FAIL","errorCode":")") + code + R"(","summary":")" + summary + "\"}";
    };
    AccountManager::instance()->setMountDiskTotalSize(4000000000000001);
    CServiceIpcManager::destroy();
    const struct {
        const char *word, *body;
        QByteArray answer;
    } cases[] = {
        {"checkOnline", "", R"({"code":"S_OK"})"},
        {"getDiskinfo", R"({"account":"13900000000"})",
         failure("-1", "syncCloudDiskManager::getDiskinfo return failed")},
        {"getMessage", "nonsense", failure("301", "CClientIpcManager::onIpcGetMessage return failed")},
        {"updateToken", "", failure("301", "CClientIpcManager::onIpcUpdateToken return failed")},
        {"updateToken", R"({"UserName":"nobody"})",
         failure("301", "AccountManager::instance()->getAccountInfo return failed")},
        {"updateToken", R"({"UserName":"13900000000"})",
         R"({"var":{"UserName":"13900000000","Token":"token-of-the-test","DeviceId":"device","ChannelSrc":"","DeviceInfo":"","VersionSource":""},"code":"S_OK"})"},
        {"Checkonline", "", failure("-1", R"(unkown cmd, not found ipc_command: Checkonline\r\n)")},
        {"", "x", failure("-1", R"(unkown cmd, cmd isEmpty: \r\nx)")},
        {"pushStatus", R"({"parentSid":"1,,3"})", R"({"code":"S_OK"})"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(remote->push(each.word, QByteArray(each.body)).toStdString(), each.answer.toStdString());
    EXPECT_EQ(told(), QStringList("162 77|-1|1,,3"));

    AccountManager::instance()->setMountDiskFreeSize(5);
    EXPECT_EQ(remote->push("getDiskinfo", QByteArray(R"({"account":"13900000000"})")).toStdString(),
              R"({"var":{"disksize":4000000000000001,"freedisksize":5},"code":"S_OK"})");
    const QByteArray echo = remote->push("getMessage", QByteArray(R"({"content":"ü"})"));
    EXPECT_TRUE(echo.startsWith(R"({"content":"ü","ipcName":")")) << echo.toStdString();
    const auto channelName = [this] {
        const QJsonObject answer = QJsonDocument::fromJson(remote->push("newChannel", QByteArray("{}"))).object();
        EXPECT_EQ(answer["var"]["bufferSize"], 4096);
        return answer["var"]["channelName"].toString();
    };
    const QString name = channelName();
    EXPECT_TRUE(QRegularExpression("^[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}$").match(name).hasMatch());
    EXPECT_NE(channelName(), name);
}

TEST(ServiceChannelEnds, WhatIsAskedWhileTheChannelIsBeingMadeIsAnswered) {
    struct Channel : IpcChannel {
        void start(const std::string&, const std::string&) override {}
        bool isRunning() override { return true; }
        bool RequestAndReply(const std::wstring&, std::wstring&) override { return false; }
        bool Response(const std::string& id, const std::wstring&) override { return answered = id, true; }
        std::string answered;
    };
    static Channel channel;
    ServiceChannel receiver;
    receiver.make([](IpcChannel** made, IRequestNotify* receiver) {
        *made = &channel;
        receiver->OnRequest("first", L"checkOnline\r\n");
    });
    EXPECT_EQ(channel.answered, "first");
}

// When the process ends, the objects that an answer needs are destroyed. So questions must get no answer any more.
TEST(ServiceChannelEnds, NothingIsAnsweredOnceTheProcessEnds) {
    const auto askAtTheEnd = [] {
        HostHooks hooks;
        hooks.execNotify = [](NotifyType, int, void*) { _exit(1); };
        installHostHooks(hooks);
        ProcessEnd::begin(std::chrono::milliseconds(0));
        ServiceChannel::instance().OnRequest("late", L"pushStatus\r\n{}");
        _exit(0);
    };
    // Runs askAtTheEnd() in a new process. A fork would lack the threads for which ProcessEnd::begin() waits.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_EXIT(askAtTheEnd(), testing::ExitedWithCode(0), "");
}
