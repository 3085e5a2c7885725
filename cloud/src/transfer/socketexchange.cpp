#include "transfer/socketexchange.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QSocketNotifier>
#include <QTimerEvent>
#include <algorithm>

#include "answer.h"
#include "base/async/guarded.h"
#include "base/http/cproxywrapper.h"
#include "base/http/networkmonitor.h"
#include "base/http/routedetector.h"
#include "base/log.h"
#include "connection.h"
#include "connector.h"
#include "idleconnections.h"
#include "platform/freefiles.h"
#include "transferrequest.h"

namespace {
constexpr int longestTickMs = 250;
constexpr int headReadSize = 16 * 1024;

Guarded<SocketExchange::Timing> currentTiming;
}  // namespace

SocketExchange::Timing SocketExchange::timing() { return currentTiming.get(); }
void SocketExchange::setTiming(const Timing& timing) { currentTiming.hold().value = timing; }

SocketExchange::SocketExchange(const QString& url, const FailureRules& rules, StopTest stopTest, QObject* parent)
    : QObject(parent),
      ownTiming(timing()),
      rules(rules),
      stopTest(std::move(stopTest)),
      retryDelay(ownTiming.firstRetryMs) {
    initUrl(url, false);
}

SocketExchange::~SocketExchange() = default;

void SocketExchange::initUrl(const QString& address, bool forceHttps) {
    target = transferUrl(address);
    if (!forceHttps || target.scheme() == "https") return;
    target.setScheme("https");
    target.setPort(443);
}

bool SocketExchange::shouldStop() {
    if (!stopped && stopTest && stopTest()) stopped = true;
    return stopped;
}

void SocketExchange::requestStop() {
    stopped = true;
    notify();
}

void SocketExchange::notify() { QCoreApplication::postEvent(this, new QEvent(QEvent::User)); }

void SocketExchange::customEvent(QEvent*) {
    if (stopped) closeAfterStop();
    onNews();
}

void SocketExchange::closeAfterStop() { closeSocket(End::Given, TransferResult::StopRequested); }

void SocketExchange::start() {
    if (stage != Stage::Idle) return;
    tick.start(qBound(1, ownTiming.inactivityMs / 4, longestTickMs), this);
    beginAttempt();
}

void SocketExchange::beginAttempt() {
    stage = Stage::Connecting;
    isHeadRead = false;
    headText.clear();
    isReused = false;
    isSpent = true;
    unsentAtTick = 0;
    noteActivity();
    if (shouldStop()) return closeAfterStop();
    if ((target.scheme() != "https" && target.scheme() != "http") || target.host().isEmpty()) return closeSocket();
    if (const int result = openLocalFile()) {
        const bool lacksFiles = result == TransferResult::Failed && !hasFreeFiles();
        return closeSocket(End::Given, lacksFiles ? TransferResult::NoFreeFile : result);
    }
    if (stage != Stage::Connecting) return;  // openLocalFile() has found that nothing is left to do

    CLOUD_LOG(level::info) << describe() << ", socket start, url = " << target.path();
    initSocket();
    if (link) return onConnected();
    connector->start();
}

void SocketExchange::initSocket() {
    if (isExchanging()) return;
    const Origin origin = originOf(target);
    // This function may run inside a signal of the old connector. So the connector is only disconnected here, and
    // deleted later.
    if (connector) {
        connector->disconnect(this);
        connector.release()->deleteLater();
    }
    link = idleconnections::take(origin);
    isReused = link != nullptr;
    if (link) return;
    connector = std::make_unique<Connector>(origin);
    connect(connector.get(), &Connector::connected, this,
            origin.isSecure ? &SocketExchange::onEncrypted : &SocketExchange::onConnected);
    connect(connector.get(), &Connector::failed, this, &SocketExchange::onErrorOccurred);
}

void SocketExchange::onConnected() {
    if (stage != Stage::Connecting) return;
    if (!link && connector) link = connector->takeConnection();
    if (!link) return;
    stage = Stage::Exchanging;
    noteActivity();
    readable = std::make_unique<QSocketNotifier>(link->socket(), QSocketNotifier::Read);
    connect(readable.get(), &QSocketNotifier::activated, this, &SocketExchange::onReadyRead);
    link->setWakeSize(1);
    sinceRequest.start();
    link->write(makeRequest());
    send();
}

void SocketExchange::flush() {
    const qint64 flushed = link->flush();
    if (flushed == Connection::Ended) return closeAfterWriting();
    notifyWhenWritable(flushed == 0);
}

void SocketExchange::notifyWhenWritable(bool wanted) {
    if (writable && writable->isEnabled() != wanted) writable->setEnabled(wanted);
    if (writable || !wanted) return;
    writable = std::make_unique<QSocketNotifier>(link->socket(), QSocketNotifier::Write);
    connect(writable.get(), &QSocketNotifier::activated, this, [this] {
        if (isExchanging()) send();
    });
}

void SocketExchange::continueSoon() {
    if (!link->hasMoreInside()) return;  // further bytes come from the socket, whose notifier reports them
    QMetaObject::invokeMethod(this, &SocketExchange::onReadyRead, Qt::QueuedConnection);
}

void SocketExchange::onReadyRead() {
    if (isExchanging() && (isHeadRead || readHead())) receive();
}

int SocketExchange::getHeader(const QByteArray& response) {
    const int end = response.indexOf("\r\n\r\n");
    auto found = std::make_unique<AnswerHead>();
    if (!found->parse(end < 0 ? response : response.left(end + 2))) return -1;
    if (!isHeadRead) head = std::move(found);
    return 0;
}

// Reads the head of the answer. Returns true if it is complete and the exchange goes on.
bool SocketExchange::readHead() {
    char bytes[headReadSize];
    const qint64 count = link->read(bytes, headReadSize);
    if (count == 0) return false;
    if (count == Connection::Ended) {
        onDisconnected();
        return false;
    }
    noteActivity();
    headText.append(bytes, int(count));
    do {
        const int end = headText.indexOf("\r\n\r\n");
        if (end < 0 && headText.size() <= AnswerHead::MaxSize) {
            continueSoon();
            return false;
        }
        if (end < 0 || getHeader(headText) != 0) {
            CLOUD_LOG(level::critical) << describe() << ", the answer isn't one of HTTP";
            closeSocket();
            return false;
        }
        headText.remove(0, end + 4);
    } while (head->status() / 100 == 1);  // a status 1xx only announces the real answer

    CLOUD_LOG(level::info) << describe() << ", socket get header, status = " << head->status();
    StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(sinceRequest.elapsed());
    isHeadRead = true;
    link->putBack(std::move(headText));
    onHeader();
    return isExchanging();
}

void SocketExchange::closeAfterWriting() {
    onReadyRead();
    onDisconnected();
}

void SocketExchange::onDisconnected() {
    if (isExchanging()) onErrorOccurred(link->error());
}

void SocketExchange::onErrorOccurred(QAbstractSocket::SocketError error) {
    if (stage != Stage::Connecting && stage != Stage::Exchanging) return;
    if (!isStale()) diagnose(error, link ? link->errorText() : connector ? connector->errorText() : "no socket");
    closeSocket(End::Socket, error);
}

// Returns true if an earlier exchange has used this connection, and no byte of the new answer has arrived. If the
// server closes such a connection, it was probably unused for too long. Then errorHandle() tries again at once.
bool SocketExchange::isStale() const { return isReused && !isHeadRead && headText.isEmpty(); }

void SocketExchange::closeSocket() { closeSocket(End::Given, TransferResult::Failed); }

void SocketExchange::closeSocket(End end, int code) {
    if (stage == Stage::Idle || stage == Stage::Closed || stage == Stage::Ended) return;
    const bool wasExchanging = isExchanging();
    stage = Stage::Closed;
    endKind = end;
    endCode = code;
    retryTimer.stop();
    // This function may run inside a signal of these notifiers. So they are only disabled here, and deleted later.
    if (readable) readable->setEnabled(false);
    if (writable) writable->setEnabled(false);
    if (wasExchanging) {
        if (const int failure = onAttemptEnded(end)) {
            endKind = End::Given;
            endCode = failure;
        }
        if (endKind == End::Complete && !isSpent && head->keepsConnection()) idleconnections::give(std::move(link));
        link.reset();
    }
    QMetaObject::invokeMethod(this, &SocketExchange::handleDisconnectComplete, Qt::QueuedConnection);
}

void SocketExchange::handleDisconnectComplete() {
    if (stage != Stage::Closed) return;
    readable.reset();
    writable.reset();
    connector.reset();
    if (stopped) return finish(TransferResult::StopRequested);
    switch (endKind) {
        case End::Complete: stage = Stage::Completing; return complete();
        case End::Given: return finish(endCode);
        case End::Status:
        case End::Socket: return errorHandle(endCode);
        case End::Again: return beginAttempt();
    }
}

void SocketExchange::errorHandle(int result) {
    if (stage != Stage::Closed) return;
    if (isStale() && result == QAbstractSocket::RemoteHostClosedError) return beginAttempt();
    CLOUD_LOG(level::critical) << describe() << ", socket end, url = " << target.path() << ",result = " << result;
    const auto& retryable = rules.retryable;
    if (std::find(retryable.begin(), retryable.end(), result) == retryable.end()) return finish(checkError(result));
    if (moveToOtherAddress()) return beginAttempt();
    if (retries == rules.retries) return finish(checkError(result));
    ++retries;
    stage = Stage::Pausing;
    retryTimer.start(retryDelay, this);
    retryDelay *= 2;
}

int SocketExchange::checkError(int result) const {
    if (result >= QAbstractSocket::ProxyConnectionRefusedError && result <= QAbstractSocket::ProxyProtocolError) {
        Singleton<CProxyWrapper>::instance()->ResetProxyCache();
        return TransferResult::ProxyFailure;
    }
    if (result == TransferResult::TimedOut) return TransferResult::NetworkFailure;
    if (result == 403) return TransferResult::UrlExpired;
    if (endKind == End::Status && result >= 500) return TransferResult::ServiceFailed;
    const auto other = rules.reportedAs.find(result);
    return other == rules.reportedAs.end() ? result : other->second;
}

void SocketExchange::finish(int result) {
    if (stage == Stage::Ended) return;
    stage = Stage::Ended;
    tick.stop();
    onOutcome();
    CLOUD_LOG(level::info) << describe() << ", ended with " << result;
    if (result == TransferResult::Success)
        emit finished();
    else
        emit errorOccurred(result);
}

void SocketExchange::onTimeoutTimer() {
    if (stage != Stage::Connecting && stage != Stage::Exchanging) return;
    diagnose(TransferResult::TimedOut, "timeout");
    closeSocket(End::Socket, TransferResult::TimedOut);
}

void SocketExchange::diagnose(int code, const QString& text) {
    StdSingleton<NetworkMonitor>::getInstance().reportSocketError();
    const QString details =
        describe() + ", socket error,socketErrorCode = " + QString::number(code) + ",socketErrorString = " + text;
    CLOUD_LOG(level::critical) << details;
    base::RouteDetector::GetInstance().AddDetectTask(target.host(), "uploadDownload", details,
                                                     QDateTime::currentSecsSinceEpoch(), target.port(443));
}

void SocketExchange::checkActivity() {
    if (isExchanging()) {
        const qint64 unsent = link->unsentBytes();
        if (unsent < unsentAtTick) noteActivity();  // the server has received some bytes
        unsentAtTick = unsent;
    }
    if (sinceActivity.hasExpired(ownTiming.inactivityMs)) return onTimeoutTimer();
    if (!sinceActivity.hasExpired(tcpstream::SilenceAfterChangeMs)) return;
    const bool isLeftBehind = isExchanging() ? link->isLeftBehind() : connector && connector->isLeftBehind();
    if (!isLeftBehind) return;
    CLOUD_LOG(level::info) << describe() << ", the network has changed";
    closeSocket(End::Again);  // this isn't a failure, so it costs no retry and no pause
}

void SocketExchange::timerEvent(QTimerEvent* event) {
    if (event->timerId() == retryTimer.timerId()) {
        retryTimer.stop();
        return beginAttempt();
    }
    if (event->timerId() != tick.timerId()) return;
    if (shouldStop()) return closeAfterStop();
    onTick();
    if (stage == Stage::Connecting || stage == Stage::Exchanging) checkActivity();
}
