#include "base/ipc/messagesockets.h"

#include <QCoreApplication>
#include <QEvent>
#include <QHostAddress>
#include <QNetworkProxy>
#include <QPointer>
#include <QTcpServer>
#include <QTcpSocket>
#include <QThread>
#include <QTimer>
#include <QtEndian>
#include <condition_variable>
#include <deque>
#include <future>
#include <map>
#include <mutex>
#include <set>

#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "base/log.h"
#include "platform/loopback.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {
constexpr quint32 LargestMessage = 64 << 20;
constexpr milliseconds WholeRequestLimit{10000}, FetchedAnswerLimit{5000}, AfterAcceptError{1000};

using Job = std::function<void()>;

// The thread that owns all sockets. It starts with the first job. It ends with the process or its QCoreApplication:
// without a QCoreApplication, Qt delivers no events.
class SocketThread {
public:
    static SocketThread& instance() {  // never destroyed: other threads may still need it while the process ends
        static auto& only = *new SocketThread;
        return only;
    }

    bool isCurrent() const { return QThread::currentThread() == &m_thread; }
    QObject* home() { return &m_home; }  // parent of all listeners and outgoing sockets

    // Runs the job on the thread "links", without waiting for it. Returns false if the thread has ended: then the job
    // doesn't run.
    bool run(Job job) {
        const std::lock_guard lock(m_mutex);
        return accept(std::move(job));
    }

    // Runs the job on the thread "links" and waits until it is done. Returns false if the thread has ended.
    bool runAndWait(const Job& job) {
        if (isCurrent()) return job(), true;
        // Shared with the thread "links", whose set_value() may still use the promise when this function returns.
        const auto done = std::make_shared<std::promise<void>>();
        const bool isTaken = run([&job, done] {
            job();
            done->set_value();
        });
        if (isTaken) done->get_future().wait();
        return isTaken;
    }

private:
    class Home : public QObject {
    public:
        explicit Home(SocketThread& owner) : m_owner(owner) {}
        void customEvent(QEvent*) override { m_owner.runNextJob(); }

    private:
        SocketThread& m_owner;
    };

    SocketThread() : m_home(*this) {
        m_thread.setObjectName("links");
        m_home.moveToThread(&m_thread);
    }

    // The caller holds m_mutex.
    bool accept(Job job) {
        if (m_hasEnded || !QCoreApplication::instance()) return false;
        if (!m_thread.isRunning()) begin();
        m_jobs.push_back(std::move(job));
        QCoreApplication::postEvent(&m_home, new QEvent(QEvent::User));
        return true;
    }

    void begin() {
        startThread(m_thread);
        qAddPostRoutine([] { instance().end(); });
        ProcessEnd::atEnd(ProcessEnd::StopWork, [this] { end(); });
    }

    void runNextJob() {
        Job job;
        {
            const std::lock_guard lock(m_mutex);
            job = std::move(m_jobs.front());
            m_jobs.pop_front();
        }
        job();
    }

    // Ends the thread when it has done its jobs. All sockets are deleted, and the calls that wait for them fail.
    void end() {
        {
            const std::lock_guard lock(m_mutex);
            accept([this] {
                qDeleteAll(m_home.findChildren<QObject*>(QString(), Qt::FindDirectChildrenOnly));
                m_thread.quit();
            });
            m_hasEnded = true;
        }
        if (!isCurrent()) m_thread.wait();
    }

    std::mutex m_mutex;  // guards m_jobs and m_hasEnded
    std::deque<Job> m_jobs;
    bool m_hasEnded = false;
    QThread m_thread;
    Home m_home;
};

QByteArray framed(const QByteArray& message) {
    QByteArray frame(4, Qt::Uninitialized);
    qToLittleEndian(quint32(message.size()), frame.data());
    return frame + message;
}

// Collects the bytes of a message that arrives on a connection.
class MessageReader {
public:
    enum State { Begun, Whole, Unusable };

    State take(QIODevice& from) {
        m_arrived += from.readAll();
        if (m_arrived.size() < 4) return Begun;
        const auto size = qFromLittleEndian<quint32>(m_arrived.constData());
        if (size > LargestMessage) return Unusable;
        return quint32(m_arrived.size() - 4) < size ? Begun : Whole;
    }
    bool hasNothing() const { return m_arrived.isEmpty(); }
    QByteArray message() const { return m_arrived.mid(4, int(qFromLittleEndian<quint32>(m_arrived.constData()))); }

private:
    QByteArray m_arrived;
};
}  // namespace

// A listener and its connections live on the thread "links".
class MessageServer::Listener : public QTcpServer {
public:
    explicit Listener(Receive receive) : QTcpServer(SocketThread::instance().home()), m_receive(std::move(receive)) {
        setProxy(QNetworkProxy::NoProxy);
        connect(this, &QTcpServer::newConnection, this, &Listener::admitNext);
        connect(this, &QTcpServer::acceptError, this, [this] {
            CLOUD_LOG(level::warning) << " callers have to wait: " << errorString();
            QTimer::singleShot(AfterAcceptError, this, [this] { resumeAccepting(); });  // Qt has stopped accepting
        });
    }

    bool awaitsAnswer(quint64 connection) const {
        const auto found = m_connections.find(connection);
        return found != m_connections.end() && !found->second.isAnswered;
    }
    QByteArray request(quint64 connection) const { return m_connections.at(connection).reader.message(); }

    void answer(quint64 number, const QByteArray& message) {
        Connection& connection = m_connections.at(number);
        connection.isAnswered = true;
        connection.socket->write(framed(message));
        connection.limit->start(FetchedAnswerLimit);
        connection.socket->disconnectFromHost();  // closes the connection when all is written
    }

    void drop(quint64 number) {
        const auto found = m_connections.find(number);
        if (found == m_connections.end()) return;
        QTcpSocket* const socket = found->second.socket;
        m_connections.erase(found);
        discard(socket);
        QTimer::singleShot(0, this, &Listener::admitNext);
    }

    // Ends the listener: it receives nothing more. It isn't deleted at once, because this function may run inside a
    // signal of one of its sockets.
    void retire() {
        close();
        while (!m_connections.empty()) drop(m_connections.begin()->first);
        disconnect();
        deleteLater();
    }

private:
    struct Connection {
        QTcpSocket* socket;
        QTimer* limit;  // deleted together with the socket
        MessageReader reader;
        bool isReceived = false, isAnswered = false;
    };

    static void discard(QTcpSocket* socket) {
        socket->disconnect();
        socket->abort();
        socket->deleteLater();
    }

    // Serves waiting callers, up to MostConnections at a time. The others have to wait, because each connection takes
    // one of the file descriptors that this process may have.
    void admitNext() {
        while (m_connections.size() < MostConnections) {
            QTcpSocket* const socket = nextPendingConnection();
            if (!socket) return;
            admit(socket);
        }
    }

    void admit(QTcpSocket* socket) {
        static quint64 lastNumber = 0;
        if (!loopback::isTrustedCaller(socket->localPort(), socket->peerPort())) {
            CLOUD_LOG(level::warning) << " a caller is refused that isn't this user's, or has gone";
            return discard(socket);
        }
        const quint64 number = ++lastNumber;
        auto* const limit = new QTimer(socket);
        m_connections.insert({number, {socket, limit, {}}});
        connect(socket, &QTcpSocket::readyRead, this, [this, number] { takeFrom(number); });
        connect(socket, &QTcpSocket::disconnected, this, [this, number] { drop(number); });
        connect(limit, &QTimer::timeout, this, [this, number] { drop(number); });
        limit->setSingleShot(true);
        limit->start(WholeRequestLimit);
        takeFrom(number);
    }

    void takeFrom(quint64 number) {
        Connection& connection = m_connections.at(number);
        if (connection.isReceived) return;
        const auto state = connection.reader.take(*connection.socket);
        if (state == MessageReader::Unusable) return drop(number);
        if (state != MessageReader::Whole) return;
        connection.isReceived = true;
        connection.limit->stop();
        m_receive(number);
    }

    const Receive m_receive;
    std::map<quint64, Connection> m_connections;
};

struct MessageServer::Own {
    Receive receive;
    QPointer<Listener> listener;  // used only on the thread "links"

    // Runs the function on the thread "links" and waits for it. Does nothing if there is no listener.
    template <class Function>
    void withListener(Function&& function) {
        SocketThread::instance().runAndWait([&] {
            if (listener) function(*listener);
        });
    }
    template <class Function>
    void withConnection(quint64 connection, Function&& function) {
        withListener([&](Listener& own) {
            if (own.awaitsAnswer(connection)) function(own);
        });
    }
};

MessageServer::MessageServer(Receive receive) : m_own(new Own{std::move(receive), {}}) {}
MessageServer::~MessageServer() { close(); }

quint16 MessageServer::listen(quint16 port) {
    quint16 result = 0;
    SocketThread::instance().runAndWait([&] {
        if (m_own->listener) return;
        m_own->listener = new Listener(m_own->receive);
        if (m_own->listener->listen(QHostAddress::LocalHost, port)) {
            result = m_own->listener->serverPort();
        } else {
            CLOUD_LOG(level::error) << " can't listen: " << m_own->listener->errorString();
            delete m_own->listener;
        }
    });
    return result;
}

void MessageServer::close() {
    m_own->withListener([this](Listener& listener) {
        listener.retire();
        m_own->listener.clear();
    });
}

bool MessageServer::read(quint64 connection, QByteArray& request) const {
    bool isThere = false;
    m_own->withConnection(connection, [&](Listener& listener) {
        request = listener.request(connection);
        isThere = true;
    });
    return isThere;
}

bool MessageServer::isOpen(quint64 connection) const {
    bool isThere = false;
    m_own->withConnection(connection, [&](Listener&) { isThere = true; });
    return isThere;
}

void MessageServer::answer(quint64 connection, const QByteArray& message) {
    m_own->withConnection(connection, [&](Listener& listener) { listener.answer(connection, message); });
}

void MessageServer::refuse(quint64 connection) {
    m_own->withConnection(connection, [&](Listener& listener) { listener.drop(connection); });
}

// One running call. The thread that waits for the answer shares this object with the call's socket. The first result
// counts, such as an answer or a timeout.
class MessageCaller::Call {
public:
    void finish(transport::Result result, const QByteArray& answer = {}) {
        {
            const std::lock_guard lock(m_mutex);
            if (m_isOver) return;
            m_isOver = true;
            m_result = result;
            m_answer = answer;
        }
        m_finished.notify_all();
    }

    explicit Call(milliseconds limit) : m_limit(limit) {}

    transport::Result await(QByteArray& answer) {
        std::unique_lock lock(m_mutex);
        while (!m_isOver && steady_clock::now() < m_begun + m_limit) m_finished.wait_until(lock, m_begun + m_limit);
        if (!m_isOver) {
            m_isOver = true;
            m_result = transport::TimedOut;
        }
        if (m_result == transport::AnswerArrived) answer = m_answer;
        return m_result;
    }

    void shorten(milliseconds usual, milliseconds limit) {
        {
            const std::lock_guard lock(m_mutex);
            if (m_limit > usual || m_limit < limit) return;
            m_limit = limit;
        }
        m_finished.notify_all();
    }

    QPointer<QObject> socket;  // used only on the thread "links"

private:
    const steady_clock::time_point m_begun = steady_clock::now();
    std::mutex m_mutex;  // guards the members below
    milliseconds m_limit;
    std::condition_variable m_finished;
    bool m_isOver = false;
    transport::Result m_result = transport::NotConnected;
    QByteArray m_answer;
};

// The socket of one call. It lives on the thread "links" until the call has ended.
class MessageCaller::Outgoing : public QTcpSocket {
public:
    Outgoing(std::shared_ptr<Call> call, quint16 port, const QByteArray& request)
        : QTcpSocket(SocketThread::instance().home()), m_call(std::move(call)) {
        setProxy(QNetworkProxy::NoProxy);
        connect(this, &QTcpSocket::connected, this, [this, port, request] {
            if (!loopback::isTrustedListener(localPort(), port)) {
                CLOUD_LOG(level::warning) << " nothing is sent to port " << port << ": somebody else listens there";
                return end(transport::SendFailed);
            }
            m_isSent = true;
            write(framed(request));
        });
        connect(this, &QTcpSocket::readyRead, this, [this] { take(); });
        connect(this, &QTcpSocket::errorOccurred, this, [this] {
            take();  // bytes that arrived before the error
            end(!m_isSent               ? transport::NotConnected
                : m_reader.hasNothing() ? transport::AnswerEmpty
                                        : transport::AnswerCut);
        });
        connectToHost(QHostAddress::LocalHost, port);
    }
    ~Outgoing() override {
        disconnect();
        m_call->finish(transport::NotConnected);
    }

private:
    void take() {
        const auto state = m_reader.take(*this);
        if (state == MessageReader::Whole) end(transport::AnswerArrived);
        if (state == MessageReader::Unusable) end(transport::ReceiveFailed);
    }

    void end(transport::Result result) {
        m_call->finish(result, result == transport::AnswerArrived ? m_reader.message() : QByteArray());
        disconnect();
        deleteLater();
    }

    const std::shared_ptr<Call> m_call;
    MessageReader m_reader;
    bool m_isSent = false;
};

MessageCaller::MessageCaller() = default;
MessageCaller::~MessageCaller() { breakOff(); }

transport::Result MessageCaller::call(quint16 port, const QByteArray& request, QByteArray& answer, milliseconds limit) {
    SocketThread& sockets = SocketThread::instance();
    if (port == 0 || sockets.isCurrent()) return transport::NotConnected;
    const auto call = std::make_shared<Call>(limit);
    {
        const std::lock_guard lock(m_mutex);
        if (m_isBrokenOff) return transport::NotConnected;
        m_calls.insert(call);
    }
    if (!sockets.run([call, port, request] { call->socket = new Outgoing(call, port, request); }))
        call->finish(transport::NotConnected);
    const transport::Result result = call->await(answer);
    if (result == transport::TimedOut) abandon(call);
    const std::lock_guard lock(m_mutex);
    m_calls.erase(call);
    return result;
}

void MessageCaller::abandon(const std::shared_ptr<Call>& call) {
    SocketThread::instance().run([call] { delete call->socket; });
}

void MessageCaller::shorten(milliseconds usual, milliseconds limit) {
    const std::lock_guard lock(m_mutex);
    for (const auto& call : m_calls) call->shorten(usual, limit);
}

void MessageCaller::breakOff() {
    std::set<std::shared_ptr<Call>> calls;
    {
        const std::lock_guard lock(m_mutex);
        m_isBrokenOff = true;
        calls = m_calls;
    }
    for (const auto& call : calls) {
        call->finish(transport::NotConnected);
        abandon(call);
    }
}
