#include <gtest/gtest.h>

#include <dlfcn.h>

#include <QFileInfo>
#include <QTemporaryDir>

#include "companion/remote.h"

using namespace companion;

namespace {
struct CompanionProgram : testing::Test {
    QTemporaryDir home;
    // The variable is inherited by the programs started later, so their settings land in the
    // temporary folder.
    CompanionProgram() { qputenv("XDG_CONFIG_HOME", home.path().toUtf8()); }

    // Reads the port anew for each question, since each test starts its own program. The result is
    // empty if no complete answer comes.
    static std::optional<QByteArray> say(const QByteArray& message) {
        QString port;
        SharedText(SyncFolder.ownPort).read(port);
        return wire::ask(port.toUShort(), message, 60000);
    }
};
}  // namespace

// The interfaces of ipcmodule.dll, as in base/ipc/ipcchannel.h.
struct IpcChannel {
    // Calls into the library go through the virtual table, so the order and signatures of these
    // methods must match its own.
    virtual void start(const std::string&, const std::string&) = 0;
    virtual bool isRunning() = 0;
    virtual bool RequestAndReply(const std::wstring& request, std::wstring& reply) = 0;
    virtual bool Response(const std::string& requestId, const std::wstring& message) = 0;
};
struct IRequestNotify {
    virtual void OnRequest(const std::string& id, const std::wstring& message) {
        channel->Response(id, message + L"!");
    }
    // Filled in by CreateIpcInterface, before any request can arrive.
    IpcChannel* channel = nullptr;
};

TEST_F(CompanionProgram, IsFoundAndRefusesWhatIsNotAsAgreed) {
    NamedEvent ready(SyncFolder.readyEvent);
    Program sync("syncDisk.exe");
    // The port and process can be read only after the program has signalled that it is ready.
    EXPECT_EQ(ready.wait(60000), NamedEvent::Wait::Signalled);
    EXPECT_EQ(Remote::published(SyncFolder).process(), sync.process());

    const char* const asAgreed = "getSyncLocalDir\r\n{\n    \"account\": \"a\",\n    \"sid\": \"1\"\n}\n";
    EXPECT_TRUE(say(asAgreed)->contains("S_OK"));
    // Each variant departs from the agreed form: compact JSON, no body, a wrong letter case, a
    // missing key, an unexpected body, a number instead of a string, an extra key.
    for (const char* const other :
         {"getSyncLocalDir\r\n{\"account\":\"a\",\"sid\":\"1\"}", "getSyncLocalDir\r\n", "getSyncLocaldir\r\n{\n}\n",
          "getSyncLocalDir\r\n{\n    \"account\": \"a\"\n}\n", "closeSyncDisk\r\n{\n}\n",
          "getSyncLocalDir\r\n{\n    \"account\": \"a\",\n    \"sid\": 1\n}\n",
          "getSyncLocalDir\r\n{\n    \"account\": \"a\",\n    \"more\": \"\",\n    \"sid\": \"1\"\n}\n"})
        EXPECT_TRUE(say(other)->contains("S_FAIL")) << other;
    EXPECT_EQ(sync.waitFor("getSyncLocalDir").value(0).value("sid").toString(), "1");
}

TEST_F(CompanionProgram, SpeaksThroughTheChannelLibraryBothWays) {
    void* const library = dlopen((QFileInfo("/proc/self/exe").canonicalPath() + "/ipcmodule.dll").toUtf8(), RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    using Create = void (*)(IpcChannel**, IRequestNotify*);
    static IRequestNotify receiver;  // the channel keeps it for the life of the process
    reinterpret_cast<Create>(dlsym(library, "CreateIpcInterface"))(&receiver.channel, &receiver);
    Companion service(ServiceChannel);
    receiver.channel->start(std::to_string(service.port()), {});
    std::wstring reply;
    // The umlaut shows that text survives the change between wide strings and UTF-8.
    ASSERT_TRUE(receiver.channel->RequestAndReply(L"getMountPath\r\n{\"account\":\"ä\",\"operType\":0}", reply));
    EXPECT_NE(reply.find(L"S_OK"), std::wstring::npos);
    const Remote remote(service.port());
    EXPECT_EQ(remote.waitFor("getMountPath").value(0).value("account").toString(), QString::fromUtf8("ä"));
    // The other direction: the message reaches OnRequest() in the library's receiver, whose added
    // "!" proves the round trip.
    EXPECT_EQ(remote.push("getMessage", QByteArray("ö")), "getMessage\r\nö!");
}

TEST_F(CompanionProgram, HangsLiesComesLateAndEndsWhenToldTo) {
    Program sync("syncDisk.exe", {{"immediatelySync", Manner::Says, "no", {}, 0, 1}});
    const QByteArray question = "immediatelySync\r\n";
    // The scripted answer serves one question; the next one gets the usual S_OK.
    EXPECT_EQ(say(question), QByteArray("no"));
    EXPECT_TRUE(say(question)->contains("S_OK"));
    sync.meet({"immediatelySync", Manner::Says, "half", 1000});
    EXPECT_FALSE(say(question));
    sync.fallSilent();
    std::thread asks([&] { EXPECT_FALSE(say(question)); });
    // Three questions were asked before, so the fourth is the one from the thread. Waiting for it
    // makes sure that it hangs in the program when the program dies.
    sync.waitFor("immediatelySync", 4);
    sync.meet({"checkOnline", Manner::Dies});
    EXPECT_FALSE(say("checkOnline\r\n"));
    // The death of the program breaks the connection, which ends the thread's wait without an
    // answer.
    asks.join();
    EXPECT_EQ(sync.process(), 0);
}
