/*
 * Checks the link that talks to the sync folder through message queues. Each side runs a server
 * queue and sends through a client queue to the other's port, which it learns from shared memory
 * or from a sendServerPort message. Peer plays the sync folder: a thread collects what the host
 * sends, next() hands it out in order, and say() sends messages back. The tests follow both
 * directions, from the host's calls to JSON messages and from messages to the texts that the host
 * is told. Before peer.connect(), the host must have published its port.
 */
#include <QJsonDocument>
#include <QJsonObject>
#include <thread>

#include "links/cloudsyncdisk.h"
#include "linktest.h"

namespace {

CCloudSyncDisk& link() { return *CCloudSyncDisk::instance(); }

// Plays the message queues of the sync folder's process.
class Peer : IMQMessageNotify {
public:
    // The thread starts while the members are being initialised. This works only because m_thread
    // is declared last, so everything that receive() uses exists by then.
    Peer() : m_thread([this] { receive(); }) {
        std::string free;
        link().getFreePort(free);
        port = QString::fromStdString(free);
        m_server.Addr("tcp://127.0.0.1:" + free);
        EXPECT_EQ(m_server.createServer(), MQEnd::Connected);
        // All three memories are set up here, because publish(), connect() and the tests use them
        // without any further preparation.
        for (syncShareMemory* const memory : {&ownPort, &hostPort, &transfers}) memory->initSharedMemory();
    }
    ~Peer() {
        // The order matters. The flag is set before the wake, or the thread could wake up, find it
        // still false and wait again, and join() would never return. The join must come before the
        // members that the thread uses are destroyed.
        m_isOver = true;
        m_server.wake();
        m_thread.join();
    }

    // Leaves this side's port where a host that starts later finds it. A peer that doesn't call
    // this stays unknown until it connects and names its port itself.
    void publish() { ownPort.writeMemory(port); }
    void connect() {
        // The host's port is read at the moment of the call, so a peer created long after the host
        // can still connect.
        QString host;
        hostPort.readMemory(host);
        m_client.Addr("tcp://127.0.0.1:" + host.toStdString());
        EXPECT_EQ(m_client.createClient(), MQEnd::Connected);
    }
    void say(const QString& message) { EXPECT_NE(m_client.sendMessageData(message), MQEnd::NotSent); }
    void say(const QJsonObject& message) { say(QString::fromUtf8(QJsonDocument(message).toJson())); }
    QJsonObject next() {
        // After two minutes without a message the result is an empty object, so the comparison in
        // the test fails and the run doesn't hang. The mutex is taken only after the wait, because
        // isEmpty() locks it too and a std::mutex can't be locked twice by one thread.
        m_bell.await([this] { return !isEmpty(); }, std::chrono::seconds(120));
        const std::lock_guard lock(m_mutex);
        return m_got.isEmpty() ? QJsonObject() : m_got.takeFirst();
    }
    bool isEmpty() {
        const std::lock_guard lock(m_mutex);
        return m_got.isEmpty();
    }

    QString port;
    syncShareMemory ownPort{"SYNC_SHAER_MEMORY"}, hostPort{"CLOUD_SHAER_MEMORY"},
        transfers{"SYNC_CLOUD_TRANSFERINFO_SHARE_MEMORY"};

private:
    void OnMessage(const QString& message) override {
        {
            // The inner block releases the mutex before the bell rings, so that a woken next()
            // doesn't have to wait for it. Text that is no JSON object is kept as an empty one and
            // still counts as a message.
            const std::lock_guard lock(m_mutex);
            m_got.append(QJsonDocument::fromJson(message.toUtf8()).object());
        }
        m_bell.ring();
    }
    void receive() {
        while (!m_isOver) m_server.recvServerMessage();
    }

    std::mutex m_mutex;  // guards m_got
    QVector<QJsonObject> m_got;
    Bell m_bell;
    // Written by the destructor and read by the receiving thread, hence atomic.
    std::atomic<bool> m_isOver{false};
    // The queue reports to this object through OnMessage(). The base class is private, so only
    // code inside Peer can pass itself on like this.
    CServerMQ m_server{this};
    CClientMQ m_client;
    std::thread m_thread;
};

struct SyncQueue : LinkTest {
    // The link is a singleton. Without this, its connection and port would still be there in the
    // next test.
    ~SyncQueue() override { CCloudSyncDisk::destroy(); }
};

const QJsonObject Alive{{"Function", "KeepAlive_CXMQ_KeepAlive"}};

}  // namespace

TEST_F(SyncQueue, BothSidesConnectWhicheverStartsFirstAndTheAccountIsSent) {
    // Takes the next message from the peer, so it also checks that nothing else came before the
    // login.
    const auto expectLogin = [](Peer& peer, const QString& token) {
        const QJsonObject login = peer.next();
        EXPECT_EQ(login["Function"].toString(), "AccountData");
        EXPECT_EQ(login["UserName"].toString(), Account);
        EXPECT_EQ(login["Token"].toString(), token);
    };
    {
        Peer early;
        // The port is there before the host starts, so here the host has to find the peer. In the
        // second half the peer goes to the host.
        early.publish();
        link().startServer();
        link().start();
        expectLogin(early, Token);
        QString port;
        early.hostPort.readMemory(port);
        // The host sends its port as text, and it must be the same one that it has put into the
        // shared memory.
        EXPECT_EQ(early.next(), (QJsonObject{{"Function", "sendServerPort"}, {"ServerPort", port}}));
        early.connect();
        // The token changes on the host first. When the peer then reports its token as invalid,
        // the login that follows must carry the new one.
        logIn("newer");
        early.say({{"Function", "tokenInvalidNSD"}, {"account", Account}});
        expectLogin(early, "newer");
    }
    // The early peer has gone with its block, so a request has nobody to go to and must say so.
    EXPECT_FALSE(link().immediatelySync());
    Peer late;
    late.connect();
    late.say({{"Function", "sendServerPort"}, {"ServerPort", 5123}});  // ignored, because the port isn't a text
    late.say({{"Function", "sendServerPort"}, {"ServerPort", late.port}});
    // Only one of the two port messages may lead to a login, the one with the port as text.
    expectLogin(late, "newer");
    EXPECT_TRUE(link().checkKeepAlive());
    EXPECT_EQ(late.next(), Alive);
    link().closeLink();
    // The peer is told before the link closes. Afterwards requests fail, although the peer itself
    // is still running.
    EXPECT_EQ(late.next(), (QJsonObject{{"Function", "ForkInfo"}, {"ForkOpenAndClose", 1}}));
    EXPECT_FALSE(link().immediatelySync());
}

TEST_F(SyncQueue, RequestsBecomeMessages) {
    H5TransferInfoNSDReq page;
    page.Function = "getTransferInfo";
    page.account = Account;
    page.sourecCmd = "page";
    page.cmdIndex = 4;
    page.index = 10;
    page.count = 20;
    page.dataType = 1;
    page.dataRange = 2;
    H5OnOffNSDReq state;
    // The cast copies only the part that both request types share, such as account and cmdIndex.
    // The fields of the target's own type are filled in separately.
    static_cast<H5NSDBase&>(state) = page;
    state.operation = 3;
    state.SyncDiskPath = "/sync";
    H5TransferOperateNSDReq operate;
    static_cast<H5NSDBase&>(operate) = page;
    operate.operate = 5;
    // The keys are out of order on purpose. The message carries only the values, sorted by key: 1
    // gives 10 and 3 gives 30, hence [10,30].
    operate.syncids = {{3, 30}, {1, 10}};
    SyncDiskConfig config;
    config.account = Account;
    config.status = 1;
    config.reason = 2;
    config.SyncDiskPath = "/sync";

    EXPECT_EQ(link().getMacroStatus(page), 0);  // no sync folder is connected yet
    EXPECT_EQ(told(), QStringList("179 13900000000|page|4|0|-1|0||0||0|0|false"));
    // Setting the configuration needs a peer and reports 1 without one, whereas the status above
    // can be answered by the host alone.
    EXPECT_EQ(link().setSyncConfig(config), 1);

    Peer peer;
    link().connectClient(peer.port);
    // The first message after connecting isn't part of the cases. It is taken out here, or each
    // case would be compared with the message before it.
    peer.next();
    // Some calls send the Function of the request, which is why getMacroStatus and switchOnOff
    // send "getTransferInfo" here. Others, such as getSyncTaskStatus and setSyncConfig, put in a
    // name of their own. The same field can also change its name: operation stays "operation" in
    // switchOnOff but becomes "optType" in getSyncTaskStatus, whose bool result is turned into 0
    // for success.
    const struct {
        std::function<qint64()> call;
        const char* message;
    } cases[] = {
        {[&] { return link().getTransferInfo(page); },
         R"({"Function":"getTransferInfo","account":"13900000000","sourecCmd":"page","cmdIndex":4,"index":10,
             "count":20,"dataType":1,"dataRange":2})"},
        {[&] { return link().getMacroStatus(page); },
         R"({"Function":"getTransferInfo","account":"13900000000","sourecCmd":"page","cmdIndex":4})"},
        {[&] { return link().switchOnOff(state); },
         R"({"Function":"getTransferInfo","account":"13900000000","sourecCmd":"page","cmdIndex":4,"operation":3,
             "syncDir":"/sync"})"},
        {[&] { return link().getSyncTaskStatus(state) ? 0 : 1; },
         R"({"Function":"SyncTaskStatus","account":"13900000000","sourecCmd":"page","cmdIndex":4,"optType":3})"},
        {[&] { return link().OperateTranslateNSD(operate); },
         R"({"Function":"getTransferInfo","account":"13900000000","sourecCmd":"page","cmdIndex":4,"operate":5,
             "ids":[10,30]})"},
        {[&] { return link().setSyncConfig(config); },
         R"({"Function":"setSyncDiskConfig","account":"13900000000","status":1,"reason":2,"SyncDiskPath":"/sync"})"},
        {[&] { return link().getSyncConfig(config); }, R"({"Function":"getSyncDiskConfig","account":"13900000000"})"},
        {[&] { return link().clearSyncTask(R"({"account": "a"})"); },
         R"({"Function":"clearSyncTaskRec","account":"a"})"},
        {[&] { return link().sendMessage(R"({"any": 1})"); }, R"({"any": 1})"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(each.call(), 0) << each.message;
        // Both sides are compared as parsed objects, so spaces, line breaks and the order of keys
        // don't count.
        EXPECT_EQ(peer.next(), QJsonDocument::fromJson(each.message).object()) << each.message;
    }
    // An array has no place for the Function that clearSyncTask adds. The call is refused with 1,
    // and nothing is sent.
    EXPECT_EQ(link().clearSyncTask("[1]"), 1);
    EXPECT_TRUE(peer.isEmpty());
}

TEST_F(SyncQueue, AnswersAndPushesReachTheHost) {
    // The host starts first, because peer.connect() reads the port that the host has published.
    link().init();
    link().start();
    Peer peer;
    peer.connect();
    // The list of transfers doesn't travel through the queue. The message getTransferInfoNSD only
    // announces it, and the host reads it from here. The size 5000000000.7 loses its fraction and
    // must survive beyond 32 bits. The entry 7 is no object, but still becomes a record, with
    // zeros and an empty name.
    peer.transfers.writeMemory(R"({"var": {"account": "a", "transCount": 2, "waitCount": 1,
        "records": [{"ID": 5, "name": "n", "currentSize": 5000000000.7, "finishTime": 1700000000000}, 7]}})");
    // One message can lead to two texts, as pushSyncCountNSD and pushMacroStatusNSD do, and their
    // order counts. Some answers have their fields inside "var", while the pushes of counts and
    // status have them at the top level. The quote in the account x"y must be escaped again when
    // the host's text is put together.
    const struct {
        const char* message;
        QStringList told;
    } cases[] = {
        {R"({"Function": "getTransferInfoNSD", "error": 3})", {"177 3|a|2|1 5|n|5000000000|1700000000000 0||0|0"}},
        {R"({"Function": "pushSyncErrorInfoNSD", "error": 1, "var": {"account": "a", "count": 1, "records":
            [{"name": "n", "type": 2, "localPath": "/p", "errorCode": 4, "errorInfo": "i"}]}})",
         {"183 1|a|1 n|2|/p|4|i"}},
        {R"({"Function": "pushSyncCountNSD", "account": "x\"y", "transCount": 2, "waitCount": 1})",
         {"160 pushSyncCountNSD\r\n{\"syncing\":2,\"waitSync\":1,\"user\":\"x\\\"y\"}",
          "160 {\"messageType\":1,\"userId\":0}"}},
        {R"({"Function": "pushUpdataListNSD", "message": "1,,2"})", {"162 77|-1|1,,2"}},
        {R"({"Function": "getMacroStatusNSD", "error": 2, "var": {"account": "a", "sourecCmd": "p", "cmdIndex": 4,
            "enable": 1, "status": 3, "message": "m"}})",
         {"179 a|p|4|2|1|3|m|0||0|0|false"}},
        {R"({"Function": "pushMacroStatusNSD", "account": "a", "enable": 1, "status": 3, "message": "m",
            "syncCount": 6})",
         {"160 pushMacroStatusNSD\r\n{\"enable\":1,\"status\":3,\"message\":\"m\"}", "184 a||0|0|1|3|m|6||0|0|false"}},
        {R"({"Function": "onOffNSD", "error": 5, "var": {"account": "a", "summary": "s"}})", {"178 a||0|0|s"}},
        {R"({"Function": "openSyncGuide", "error": 5, "var": {"account": "a", "status": 1, "syncDir": "/s"}})",
         {"180 5|a|1|/s"}},
        {R"({"Function": "getSyncDiskConfig"})", {"181 {\"Function\": \"getSyncDiskConfig\"} of type 43"}},
        {R"({"Function": "getSyncLocalDir"})", {"182 {\"Function\": \"getSyncLocalDir\"}"}},
        {R"({"Function": "SyncTaskStatus"})", {"185 {\"Function\": \"SyncTaskStatus\"}"}},
        {R"({"Function": "syncDiskFinished", "successNumber": 8, "failNumber": 1})",
         {"138 2|8|1|0|0|9999|1|0|0|0||/home/sync||"}},
    };
    for (const auto& each : cases) {
        // Text that can't be parsed comes before each case. It must neither tell the host anything
        // nor keep the next message from being handled.
        peer.say("no JSON");
        peer.say(QString::fromUtf8(each.message));
        EXPECT_EQ(told(each.told.size()), each.told) << each.message;
    }
}
