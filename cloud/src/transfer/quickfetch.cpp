#include "transfer/quickfetch.h"

#include <QElapsedTimer>

#include "answer.h"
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
    WholeAnswer(Connection& connection, qint64 size)
        : connection(connection), size(size), bytes(int(usualHeadSize + size), Qt::Uninitialized) {}

    bool isComplete() const { return bodyBegin >= 0 && received() == size; }
    qint64 received() const { return bodyBegin < 0 ? 0 : count - bodyBegin; }
    bool keepsConnection() const { return head.keepsConnection(); }
    QByteArray body() const { return bytes.mid(bodyBegin, int(size)); }

    // False: this isn't the answer that was hoped for, or the connection has ended.
    bool read() {
        const qint64 room = bodyBegin < 0 ? bytes.size() - count : bodyBegin + size - count;
        const qint64 more = connection.read(bytes.data() + count, room);
        if (more < 0) return false;
        count += int(more);
        isWaiting = more == 0;
        return bodyBegin >= 0 || readHead();
    }
    bool isWaiting = false;

private:
    bool readHead() {
        const int end = QByteArray::fromRawData(bytes.constData(), count).indexOf("\r\n\r\n");
        if (end < 0) return count < usualHeadSize;
        if (!head.parse(bytes.left(end + 2)) || head.status() != 200) return false;
        bodyBegin = end + 4;
        return matchRange(head, {0, -1}).size == size && received() <= size;
    }

    Connection& connection;
    const qint64 size;
    QByteArray bytes;
    int count = 0, bodyBegin = -1;
    AnswerHead head;
};

}  // namespace

std::optional<QByteArray> quickFetch(const QString& url, qint64 size, const std::function<bool(qint64)>& goesOn) {
    const QUrl target = transferUrl(url);
    std::unique_ptr<Connection> connection = idleconnections::take(originOf(target));
    if (!connection) return {};
    QElapsedTimer sinceRequest, sinceBytes;
    sinceRequest.start();
    sinceBytes.start();
    connection->setWakeSize(1);
    connection->write(downloadHead(target, {}).toUtf8());
    if (connection->flush() != 1) return {};

    const int patienceMs = SocketExchange::timing().inactivityMs;
    for (WholeAnswer answer(*connection, size); answer.read();) {
        if (answer.isComplete()) {
            if (answer.keepsConnection()) idleconnections::give(std::move(connection));
            StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(sinceRequest.elapsed());
            return answer.body();
        }
        if (!answer.isWaiting) {
            sinceBytes.start();
            continue;
        }
        if (!goesOn(answer.received()) || sinceBytes.hasExpired(patienceMs)) break;
        tcpstream::awaitBytes(connection->socket(), askEveryMs);
    }
    CLOUD_LOG(level::info) << " not fetched at once, url = " << target.path();
    return {};
}
