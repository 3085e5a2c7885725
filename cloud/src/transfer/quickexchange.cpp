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
        : connection(connection),
          exchange(exchange),
          bytes(int(usualHeadSize + exchange.mostBody), Qt::Uninitialized) {}

    bool hasBegun() const { return count > 0; }
    qint64 received() const { return bodyBegin < 0 ? 0 : count - bodyBegin; }
    bool keepsConnection() const { return head.keepsConnection() && head.bodySize() == received(); }
    AnswerBody takeBody(AnswerHead::Stream stream) {
        if (bodyBegin < 0) return {};
        const char* const begin = bytes.constData() + bodyBegin;
        AnswerBody body = head.body(QByteArray::fromRawData(begin, int(received())), stream);
        if (body.state != AnswerBody::Whole) return body;
        // body() may have made a new array, to join an answer's chunks. Otherwise the body still lies in `bytes`.
        if (body.text.constData() != begin) return body;
        bytes.truncate(bodyBegin + body.text.size());
        body.text = std::move(bytes.remove(0, bodyBegin));
        return body;
    }

    // Returns false if the answer isn't the expected one, or if the connection has ended.
    bool read() {
        if (count == bytes.size()) return false;
        const qint64 more = connection.read(bytes.data() + count, bytes.size() - count);
        if (more < 0) return false;
        count += int(more);
        isWaiting = more == 0;
        return bodyBegin >= 0 || readHead();
    }
    bool isWaiting = true;  // True if the last read() has found no new byte

private:
    bool readHead() {
        const int end = QByteArray::fromRawData(bytes.constData(), count).indexOf("\r\n\r\n");
        if (end < 0) return count < usualHeadSize;
        if (!head.parse(bytes.left(end + 2)) || !exchange.isWanted(head)) return false;
        bodyBegin = end + 4;
        return true;
    }

    Connection& connection;
    const QuickExchange& exchange;
    QByteArray bytes;
    int count = 0, bodyBegin = -1;
    AnswerHead head;
};

class Running {
public:
    Running(QuickExchange made, std::unique_ptr<Connection> taken, bool isNew)
        : exchange(std::move(made)),
          connection(std::move(taken)),
          isNew(isNew),
          answer(*connection, exchange),
          unsent(exchange.request.size()) {
        sinceRequest.start();
        sinceBytes.start();
        connection->setWakeSize(1);
        connection->limitUnsent(0);  // an earlier upload's limit may be out of date, and nobody would raise it
        flushed = send();
    }

    tcpstream::Wait wait() const { return {connection->socket(), connection->unflushedBytes() > 0}; }
    std::unique_ptr<Connection> openAnother(const Origin& origin) const {
        return idleconnections::openAnother(*connection, origin);
    }

    // Sends and receives as much as possible without waiting. Returns false if the exchange has ended.
    bool goesOn() {
        do {
            flushed = send();
            if (flushed == Connection::Ended || (isAsked && !answer.read())) return false;
            if (!answer.isWaiting) sinceBytes.start();
            const bool isSilent = sinceBytes.hasExpired(AnswerHead::SilenceMs);
            body = answer.takeBody(isSilent ? AnswerHead::Silent : AnswerHead::Open);
            if (body.state != AnswerBody::Arriving) return false;
        } while (!answer.isWaiting);
        if (sinceBytes.hasExpired(askEveryMs)) {
            const qint64 unsentBefore = std::exchange(unsent, connection->unsentBytes());
            if (unsent < unsentBefore) sinceBytes.start();  // the server has received some bytes
        }
        // A socket takes no bytes before the server is reached.
        const bool isOpening = isNew && connection->unflushedBytes() > 0;
        const int patienceMs = isOpening ? std::min(openingMs, exchange.patienceMs) : exchange.patienceMs;
        if (sinceBytes.hasExpired(tcpstream::SilenceAfterChangeMs) && connection->isLeftBehind()) return false;
        const bool isSent = isAsked && connection->hasSentAll();
        return exchange.goesOn(answer.received(), isSent) && !sinceBytes.hasExpired(patienceMs);
    }

    // Ends the exchange. Returns the body of the answer, or nothing if the exchange has failed.
    std::optional<QByteArray> end() {
        // An answer doesn't count if the server sent it before it had the whole request.
        if (flushed != 1 || body.state != AnswerBody::Whole) {
            CLOUD_LOG(level::info) << " not exchanged at once, url = " << exchange.target.path();
            const bool isRefused = isNew && !answer.hasBegun() && !connection->isLeftBehind();
            if (isRefused && exchange.goesOn(0, false)) idleconnections::noteRefusal();
            return {};
        }
        if (answer.keepsConnection()) idleconnections::give(std::move(connection));
        if (!isNew) StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(sinceRequest.elapsed());
        return std::move(body.text);
    }

private:
    // Sends as much as possible without waiting. On a new connection, the request has to wait for the TLS handshake.
    qint64 send() {
        if (!isAsked) {
            if (const qint64 ready = connection->shakeHands(); ready != 1) return ready;
            connection->write(exchange.request);
            isAsked = true;
        }
        return connection->flush();
    }

    const QuickExchange exchange;
    std::unique_ptr<Connection> connection;
    const bool isNew;
    bool isAsked = false;  // the request is written
    WholeAnswer answer;
    qint64 unsent, flushed = 0;
    QElapsedTimer sinceRequest, sinceBytes;
    AnswerBody body;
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
