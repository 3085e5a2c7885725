#pragma once
// A plain HTTP server on 127.0.0.1. The test chooses each byte of the answers, so that it can also lie, break off and
// stall. Each connection has a thread, and lasts until an answer closes it.
#include <QByteArray>
#include <QMap>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <limits>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

class LoopbackServer {
public:
    struct Request {
        QByteArray method, target, body;
        QMap<QByteArray, QByteArray> headers;  // names in lower case
    };
    struct Answer {
        QByteArray bytes;
        bool close = false;  // true: the connection is closed after these bytes
        // If it is set, it is called for further bytes, until it returns none or the client has gone.
        std::function<QByteArray()> more = nullptr;
    };
    using Handler = std::function<Answer(const Request&)>;

    // `mostOfABody`: how many bytes of a body are read at most before the answer.
    explicit LoopbackServer(Handler handler, int mostOfABody = std::numeric_limits<int>::max());
    ~LoopbackServer();

    QString url(const QString& path = "/") const { return QString("http://127.0.0.1:%1%2").arg(port).arg(path); }
    int connections() const { return m_accepted; }
    void waitUntilClosed();  // until no connection is left; ten seconds at most

    static QByteArray ok(const QByteArray& body, const QByteArray& status = "200 OK", const QByteArray& headers = {}) {
        return "HTTP/1.1 " + status + "\r\n" + headers + "Content-Length: " + QByteArray::number(body.size()) +
               "\r\n\r\n" + body;
    }

    quint16 port = 0;

private:
    void accept();
    void serve(int socket);

    Handler m_handler;
    const int m_mostOfABody;
    int m_listener;
    std::atomic<int> m_accepted{0};
    std::mutex m_mutex;  // guards m_open
    std::set<int> m_open;
    std::condition_variable m_closed;
    std::vector<std::thread> m_workers;
    std::thread m_acceptor;
};
