#include <sys/resource.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QTcpServer>
#include <QTcpSocket>
#include <atomic>
#include <future>
#include <thread>

#include "application.h"
#include "base/async/bell.h"
#include "base/ipc/crpcmanager.h"
#include "base/ipc/messagequeue.h"
#include "base/ipc/messagesockets.h"
#include "testkit.h"

using std::chrono::milliseconds;

namespace {
constexpr milliseconds Patient{60000}, Short{50};

// Answers a request with its bytes in reverse order, or as the test says.
class End : public CRpcManager {
public:
    explicit End(std::function<void(End&, void*)> meet = {}) : m_meet(std::move(meet)) {
        connect(this, &CRpcManager::sigconnected, [this](QString, ushort own) { port = own; });
        connect(this, &CRpcManager::sigProcessRequire, [this](void* handle) {
            if (m_meet) return m_meet(*this, handle);
            QByteArray request;
            recvRequire(handle, request);
            std::reverse(request.begin(), request.end());
            sendResponse(handle, request);
        });
        openListener();
        setConnectAddress("127.0.0.1");
    }
    ~End() override { closeLink(); }

    using CRpcManager::checkValid;
    using CRpcManager::closeLink;
    using CRpcManager::refuseRequire;
    using CRpcManager::sendResponse;

    int port = 0;

private:
    const std::function<void(End&, void*)> m_meet;
};

qint64 ask(CRpcManager& from, const End& to, const QByteArray& request, QByteArray& answer,
           milliseconds limit = Patient) {
    from.setConnectPort(to.port);
    return from.sendRequire(request, answer, false, limit);
}

QByteArray counted(quint32 size, const QByteArray& bytes) {
    const char count[] = {char(size), char(size >> 8), char(size >> 16), char(size >> 24)};
    return QByteArray(count, 4) + bytes;
}
}  // namespace

TEST(Ipc, BothEndsAskAndAnswerAtTheSameTime) {
    End one, other;
    std::vector<std::thread> callers;
    for (int i = 0; i < 8; ++i)
        callers.emplace_back([&, i] {
            const QByteArray request = QByteArray(i * 60000, 'x') + QByteArray::number(i);
            QByteArray expected = request, answer;
            std::reverse(expected.begin(), expected.end());
            EXPECT_EQ(i % 2 ? ask(one, other, request, answer) : ask(other, one, request, answer), 0);
            EXPECT_TRUE(answer == expected) << i;
        });
    for (auto& caller : callers) caller.join();
    QByteArray answer;
    EXPECT_EQ(one.sendRequire("ping", answer, true), 0) << "its own end";
    EXPECT_EQ(answer, "gnip");
}

TEST(Ipc, WithoutAnAnswerACallEndsAndSaysWhy) {
    End caller, silent([](End&, void*) {}), refusing([](End&end, void*handle) { end.refuseRequire(handle); });
    QByteArray answer = "untouched";
    EXPECT_EQ(caller.sendRequire("x", answer, false), transport::NotConnected) << "to nobody";
    caller.setConnectAddress("192.0.2.1");
    EXPECT_EQ(ask(caller, refusing, "x", answer), transport::NotConnected) << "never to another machine";
    caller.setConnectAddress("127.0.0.1");
    EXPECT_EQ(ask(caller, silent, "x", answer, Short), transport::TimedOut);
    EXPECT_EQ(ask(caller, refusing, "x", answer), transport::AnswerEmpty);
    silent.closeLink();
    EXPECT_EQ(ask(caller, silent, "x", answer), transport::NotConnected);
    EXPECT_EQ(answer, "untouched");

    qint64 inside = 0;
    End nested([&](End& end, void* handle) {
        inside = end.sendRequire("x", answer, true);  // refused: this thread has to receive the answer
        end.sendResponse(handle, "done");
    });
    EXPECT_EQ(ask(caller, nested, "x", answer), 0);
    EXPECT_EQ(inside, transport::NotConnected);
}

TEST(Ipc, ClosingALinkEndsItsCalls) {
    Bell arrived;
    std::atomic<bool> hasArrived{false};
    End silent([&](End&, void*) { hasArrived = true, arrived.ring(); }), caller;
    auto call = std::async(std::launch::async, [&] {
        QByteArray answer;
        return ask(caller, silent, "x", answer, std::chrono::hours(1));
    });
    ASSERT_TRUE(arrived.await([&] { return hasArrived.load(); }, Patient));
    caller.closeLink();
    EXPECT_EQ(call.get(), transport::NotConnected);
    QByteArray answer;
    EXPECT_EQ(ask(caller, silent, "x", answer), transport::NotConnected) << "closed for good";
}

TEST(Ipc, ALateAnswerReachesNobody) {
    Bell bell;
    std::atomic<void*> first{nullptr}, second{nullptr};
    End impatient, caller;
    End late([&](End&, void* handle) { (first ? second : first) = handle, bell.ring(); });
    auto givenUp = std::async(std::launch::async, [&] {
        QByteArray none;
        return ask(impatient, late, "with a token", none);
    });
    ASSERT_TRUE(bell.await([&] { return first.load(); }, Patient));
    impatient.closeLink();
    EXPECT_EQ(givenUp.get(), transport::NotConnected);
    ASSERT_TRUE(eventually([&] { return !late.checkValid(first); }));
    QByteArray answer;
    auto stranger = std::async(std::launch::async, [&] { return ask(caller, late, "x", answer); });
    ASSERT_TRUE(bell.await([&] { return second.load(); }, Patient));
    late.sendResponse(first, "the token");
    late.sendResponse(second, "nothing");
    EXPECT_EQ(stranger.get(), 0);
    EXPECT_EQ(answer, "nothing");
    EXPECT_FALSE(late.checkValid(second)) << "answered";
}

TEST(Ipc, ACallWaitsWhileThereAreTooManyConnections) {
    End end, caller;
    std::vector<std::unique_ptr<QTcpSocket>> crowd(MessageServer::MostConnections);
    for (auto& socket : crowd) {
        socket = std::make_unique<QTcpSocket>();
        socket->connectToHost(QHostAddress::LocalHost, quint16(end.port));
        ASSERT_TRUE(socket->waitForConnected(int(Patient.count())));
    }
    QByteArray answer;
    EXPECT_EQ(ask(caller, end, "x", answer, Short), transport::TimedOut);
    crowd.pop_back();
    EXPECT_EQ(ask(caller, end, "x", answer), 0);
}

// While the process has no free file descriptor, it can't accept connections. Afterwards it must.
TEST(Ipc, ServesAgainAfterThereWasNoRoomForACaller) {
    QTemporaryDir folder;
    SpdlogBridge::getInstance().logToFile(folder.filePath("log"), level::warning);
    QFile log(folder.filePath("log"));
    ASSERT_TRUE(log.open(QIODevice::ReadOnly));
    End end;
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    QTcpSocket caller;
    caller.bind(QHostAddress::LocalHost);
    const int next = dup(int(caller.socketDescriptor()));
    ::close(next);
    const rlimit full{rlim_t(next), usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &full);
    caller.connectToHost(QHostAddress::LocalHost, quint16(end.port));
    QByteArray lines;
    EXPECT_TRUE(eventually([&] {
        SpdlogBridge::getInstance().flush();
        return (lines += log.readAll()).contains("have to wait");
    }));
    setrlimit(RLIMIT_NOFILE, &usual);
    SpdlogBridge::getInstance().logToConsole(level::warning);
    caller.write(counted(3, "abc"));
    while (caller.waitForReadyRead(int(Patient.count()))) continue;
    EXPECT_EQ(caller.readAll(), counted(3, "cba"));
}

TEST(Ipc, WhatIsNoMessageEndsTheConnection) {
    End end;
    const struct {
        QByteArray sent, answer;
    } cases[] = {{counted(3, "abc"), counted(3, "cba")},
                 {counted(3, "abcdef"), counted(3, "cba")},
                 {counted(0, ""), counted(0, "")},
                 {counted(0xFFFFFFFF, "abc"), ""},
                 {counted((64 << 20) + 1, "abc"), ""}};
    for (const auto& test : cases) {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, quint16(end.port));
        socket.write(test.sent);
        while (socket.waitForReadyRead(int(Patient.count()))) {
        }
        EXPECT_EQ(socket.state(), QAbstractSocket::UnconnectedState);
        EXPECT_EQ(socket.readAll(), test.answer);
    }
}

TEST(Ipc, AnswersOfALiarAreRefused) {
    const struct {
        QByteArray answer;
        qint64 result;
    } cases[] = {{counted(5, "abc"), transport::AnswerCut},
                 {counted(0x7FFFFFFF, "abc"), transport::ReceiveFailed},
                 {"ab", transport::AnswerCut}};
    for (const auto& test : cases) {
        QTcpServer liar;
        ASSERT_TRUE(liar.listen(QHostAddress::LocalHost));
        auto call = std::async(std::launch::async, [&] {
            MessageCaller caller;
            QByteArray answer;
            return caller.call(liar.serverPort(), "x", answer, Patient);
        });
        ASSERT_TRUE(liar.waitForNewConnection(int(Patient.count())));
        QTcpSocket* const socket = liar.nextPendingConnection();
        ASSERT_TRUE(socket->waitForReadyRead(int(Patient.count())));
        socket->write(test.answer);
        socket->disconnectFromHost();
        if (socket->state() != QAbstractSocket::UnconnectedState) socket->waitForDisconnected(int(Patient.count()));
        EXPECT_EQ(call.get(), test.result) << test.answer.toStdString();
    }
}

TEST(Ipc, AQueueBringsEveryTextInItsOrder) {
    struct Receiver : IMQMessageNotify {
        void OnMessage(const QString& message) override { texts << message; }
        QStringList texts;
    } receiver;
    quint16 port;
    {
        QTcpServer probe;
        ASSERT_TRUE(probe.listen(QHostAddress::LocalHost));
        port = probe.serverPort();
    }
    const std::string address = "tcp://127.0.0.1:" + std::to_string(port);
    CServerMQ server(&receiver);
    CClientMQ client;
    EXPECT_NE(client.createClient(), MQEnd::Connected) << "no address";
    client.Addr(address);
    EXPECT_NE(client.createClient(), MQEnd::Connected) << "nobody there";
    EXPECT_NE(client.GetErrorStr(), "");
    server.Addr(address);
    ASSERT_EQ(server.createServer(), MQEnd::Connected);
    ASSERT_EQ(client.createClient(), MQEnd::Connected);

    QStringList sent;
    std::thread sender([&] {
        for (int i = 0; i < 100; ++i) {
            sent << QString("ü%1").arg(i);
            EXPECT_NE(client.sendMessageData(sent.last()), MQEnd::NotSent);
        }
    });
    while (receiver.texts.size() < 100) server.recvServerMessage();
    sender.join();
    EXPECT_EQ(receiver.texts, sent);

    std::thread waiting([&] { EXPECT_EQ(server.recvServerMessage(), 0); });
    server.wake();
    waiting.join();
    server.closeServer();
    EXPECT_EQ(client.sendMessageData("x"), MQEnd::NotSent);
}
