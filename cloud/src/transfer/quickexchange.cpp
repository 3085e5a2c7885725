#include "quickexchange.h"

#include <QElapsedTimer>
#include <utility>

#include "base/http/networkmonitor.h"
#include "base/log.h"
#include "idleconnections.h"
#include "transfer/socketexchange.h"
#include "transferrequest.h"

namespace {

constexpr int askEveryMs = 100;
constexpr int usualHeadSize = 4 * 1024;

// The answer's bytes as they come: its head, and in the same buffer its body.
class WholeAnswer {
public:
    WholeAnswer(Connection& connection, const QuickExchange& exchange)
        : connection(connection),
          exchange(exchange),
          bytes(int(usualHeadSize + exchange.mostBody), Qt::Uninitialized) {}

    qint64 received() const { return bodyBegin < 0 ? 0 : count - bodyBegin; }
    bool keepsConnection() const { return head.keepsConnection() && head.bodySize() == received(); }
    std::optional<QByteArray> takeBody() {
        if (bodyBegin < 0) return {};
        const char* const begin = bytes.constData() + bodyBegin;
        const auto whole = head.body(QByteArray::fromRawData(begin, int(received())), false);
        if (!whole) return {};
        if (whole->constData() != begin) return QByteArray(whole->constData(), whole->size());  // it came in pieces
        bytes.truncate(bodyBegin + whole->size());
        return std::move(bytes.remove(0, bodyBegin));
    }

    // False: this isn't the answer that was hoped for, or the connection has ended.
    bool read() {
        if (count == bytes.size()) return false;
        const qint64 more = connection.read(bytes.data() + count, bytes.size() - count);
        if (more < 0) return false;
        count += int(more);
        isWaiting = more == 0;
        return bodyBegin >= 0 || readHead();
    }
    bool isWaiting = true;  // for the server, which has only just got the request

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

}  // namespace

std::optional<QByteArray> QuickExchange::run(const QUrl& target) const {
    std::unique_ptr<Connection> connection = idleconnections::take(originOf(target));
    if (!connection) return {};
    QElapsedTimer sinceRequest, sinceBytes;
    sinceRequest.start();
    sinceBytes.start();
    connection->setWakeSize(1);
    connection->write(request);
    const int patienceMs = SocketExchange::timing().inactivityMs;
    qint64 unsent = request.size();
    for (WholeAnswer answer(*connection, *this);;) {
        const qint64 flushed = connection->flush();
        if (flushed == Connection::Ended) break;
        if (answer.isWaiting) {
            if (sinceBytes.hasExpired(askEveryMs)) {
                const qint64 unsentBefore = std::exchange(unsent, connection->unsentBytes());
                if (unsent < unsentBefore) sinceBytes.start();  // the server has taken some
            }
            if (!goesOn(answer.received()) || sinceBytes.hasExpired(patienceMs)) break;
            tcpstream::awaitNews(connection->socket(), flushed == 0, askEveryMs);
        }
        if (!answer.read()) break;
        if (const std::optional<QByteArray> body = answer.takeBody()) {
            if (flushed != 1) break;  // an answer to what the server hasn't got yet
            if (answer.keepsConnection()) idleconnections::give(std::move(connection));
            StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(sinceRequest.elapsed());
            return body;
        }
        if (!answer.isWaiting) sinceBytes.start();
    }
    CLOUD_LOG(level::info) << " not exchanged at once, url = " << target.path();
    return {};
}
