#include "quickexchange.h"

#include <QElapsedTimer>
#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "base/http/networkmonitor.h"
#include "base/log.h"
#include "idleconnections.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

namespace {

constexpr int askEveryMs = 100;
constexpr int usualHeadSize = 4 * 1024;
// How long an additional connection may take to open. If a firewall drops such connections, the other files of this
// thread shouldn't wait for long.
constexpr int openingMs = 3000;

// An answer while it is received. One buffer holds its head and its body.
class WholeAnswer {
public:
    WholeAnswer(Connection& connection, const QuickExchange& exchange)
        : m_connection(connection),
          m_exchange(exchange),
          m_bytes(int(usualHeadSize + exchange.mostBody), Qt::Uninitialized) {}

    bool hasBegun() const { return m_count > 0; }
    qint64 received() const { return m_bodyBegin < 0 ? 0 : m_count - m_bodyBegin; }
    bool keepsConnection() const { return m_head.keepsConnection() && m_head.bodySize() == received(); }
    AnswerBody takeBody(AnswerHead::Stream stream) {
        if (m_bodyBegin < 0) return {};
        const char* const begin = m_bytes.constData() + m_bodyBegin;
        AnswerBody body = m_head.body(QByteArray::fromRawData(begin, int(received())), stream);
        if (body.state != AnswerBody::Whole) return body;
        // body() may have made a new array, to join an answer's chunks. Otherwise the body still lies in m_bytes.
        if (body.text.constData() != begin) return body;
        m_bytes.truncate(m_bodyBegin + body.text.size());
        body.text = std::move(m_bytes.remove(0, m_bodyBegin));
        return body;
    }

    // Returns false if the answer isn't the expected one, or if the connection has ended.
    bool read() {
        if (m_count == m_bytes.size()) return false;
        const qint64 more = m_connection.read(m_bytes.data() + m_count, m_bytes.size() - m_count);
        if (more < 0) return false;
        m_count += int(more);
        isWaiting = more == 0;
        return m_bodyBegin >= 0 || readHead();
    }
    bool isWaiting = true;  // True if the last read() has found no new byte

private:
    bool readHead() {
        const int end = QByteArray::fromRawData(m_bytes.constData(), m_count).indexOf("\r\n\r\n");
        if (end < 0) return m_count < usualHeadSize;
        if (!m_head.parse(m_bytes.left(end + 2)) || !m_exchange.isWanted(m_head)) return false;
        m_bodyBegin = end + 4;
        return true;
    }

    Connection& m_connection;
    const QuickExchange& m_exchange;
    QByteArray m_bytes;
    int m_count = 0, m_bodyBegin = -1;
    AnswerHead m_head;
};

class Running {
public:
    Running(QuickExchange made, std::unique_ptr<Connection> taken, bool isNew)
        : m_exchange(std::move(made)),
          m_connection(std::move(taken)),
          m_isNew(isNew),
          m_answer(*m_connection, m_exchange),
          m_unsent(m_exchange.request.size()) {
        m_sinceRequest.start();
        m_sinceBytes.start();
        m_connection->setWakeSize(1);
        m_connection->limitUnsent(0);  // an earlier upload's limit may be out of date, and nobody would raise it
        m_flushed = send();
    }

    tcpstream::Wait wait() const { return {m_connection->socket(), m_connection->unflushedBytes() > 0}; }
    std::unique_ptr<Connection> openAnother(const Origin& origin) const {
        return idleconnections::openAnother(*m_connection, origin);
    }

    // Sends and receives as much as possible without waiting. Returns false if the exchange has ended.
    bool goesOn() {
        do {
            m_flushed = send();
            if (m_flushed == Connection::Ended || (m_isAsked && !m_answer.read())) return false;
            if (!m_answer.isWaiting) m_sinceBytes.start();
            const bool isSilent = m_sinceBytes.hasExpired(AnswerHead::SilenceMs);
            m_body = m_answer.takeBody(isSilent ? AnswerHead::Silent : AnswerHead::Open);
            if (m_body.state != AnswerBody::Arriving) return false;
        } while (!m_answer.isWaiting);
        if (m_sinceBytes.hasExpired(askEveryMs)) {
            const qint64 unsentBefore = std::exchange(m_unsent, m_connection->unsentBytes());
            if (m_unsent < unsentBefore) m_sinceBytes.start();  // the server has received some bytes
        }
        // A socket takes no bytes before the server is reached.
        const bool isOpening = m_isNew && m_connection->unflushedBytes() > 0;
        const int patienceMs = isOpening ? std::min(openingMs, m_exchange.patienceMs) : m_exchange.patienceMs;
        if (m_sinceBytes.hasExpired(tcpstream::SilenceAfterChangeMs) && m_connection->isLeftBehind()) return false;
        const bool isSent = m_isAsked && m_connection->hasSentAll();
        return m_exchange.goesOn(m_answer.received(), isSent) && !m_sinceBytes.hasExpired(patienceMs);
    }

    // Ends the exchange. Returns the body of the answer, or nothing if the exchange has failed.
    std::optional<QByteArray> end() {
        // An answer doesn't count if the server sent it before it had the whole request.
        if (m_flushed != 1 || m_body.state != AnswerBody::Whole) {
            CLOUD_LOG(level::info) << " not exchanged at once, url = " << m_exchange.target.path();
            const bool isRefused = m_isNew && !m_answer.hasBegun() && !m_connection->isLeftBehind();
            if (isRefused && m_exchange.goesOn(0, false)) idleconnections::noteRefusal();
            return {};
        }
        if (m_answer.keepsConnection()) idleconnections::give(std::move(m_connection));
        if (!m_isNew) StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(m_sinceRequest.elapsed());
        return std::move(m_body.text);
    }

private:
    // Sends as much as possible without waiting. On a new connection, the request has to wait for the TLS handshake.
    qint64 send() {
        if (!m_isAsked) {
            if (const qint64 ready = m_connection->shakeHands(); ready != 1) return ready;
            m_connection->write(m_exchange.request);
            m_isAsked = true;
        }
        return m_connection->flush();
    }

    const QuickExchange m_exchange;
    std::unique_ptr<Connection> m_connection;
    const bool m_isNew;
    bool m_isAsked = false;  // the request is written
    WholeAnswer m_answer;
    qint64 m_unsent, m_flushed = 0;
    QElapsedTimer m_sinceRequest, m_sinceBytes;
    AnswerBody m_body;
};

}  // namespace

std::optional<QByteArray> QuickExchange::run() const {
    std::optional<QByteArray> answer;
    exchangeTogether(
        1, 1, [this](int) { return *this; }, [&answer](int, const std::optional<QByteArray>& body) { answer = body; });
    return answer;
}

void exchangeTogether(int count, int atATime, const std::function<std::optional<QuickExchange>(int)>& make,
                      const std::function<void(int, const std::optional<QByteArray>&)>& tellEnd) {
    constexpr int msToBegin = 100;
    QElapsedTimer timer;
    timer.start();
    std::map<int, Running> running;
    std::optional<QuickExchange> made;  // the next exchange, while it waits for a connection
    int next = 0;
    const auto beginSome = [&] {
        while (next < count && int(running.size()) < atATime) {
            if (!made) made = make(next);
            if (!made) {
                tellEnd(next++, {});
                continue;
            }
            const Origin origin = originOf(made->target);
            std::unique_ptr<Connection> connection = idleconnections::take(origin);
            const bool isNew = !connection && !running.empty();
            if (isNew) connection = running.begin()->second.openAnother(origin);
            if (!connection) return;  // a running exchange may soon return its connection
            running.try_emplace(next++, std::move(*made), std::move(connection), isNew);
            made.reset();
        }
    };
    const auto leaveRest = [&] {
        while (next < count) tellEnd(--count, {});
    };
    for (beginSome(); !running.empty(); beginSome()) {
        std::vector<tcpstream::Wait> waits;
        for (const auto& [index, one] : running) waits.push_back(one.wait());
        tcpstream::awaitNews(waits, askEveryMs);
        for (auto one = running.begin(); one != running.end();) {
            if (one->second.goesOn()) {
                ++one;
                continue;
            }
            const std::optional<QByteArray> body = one->second.end();
            if (!body) leaveRest();
            tellEnd(one->first, body);
            one = running.erase(one);
        }
        if (timer.hasExpired(msToBegin)) leaveRest();
    }
    leaveRest();
}
