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
      m_ownTiming(timing()),
      m_rules(rules),
      m_stopTest(std::move(stopTest)),
      m_retryDelay(m_ownTiming.firstRetryMs) {
    initUrl(url, false);
}

SocketExchange::~SocketExchange() = default;

void SocketExchange::initUrl(const QString& address, bool forceHttps) {
    m_target = transferUrl(address);
    if (!forceHttps || m_target.scheme() == "https") return;
    m_target.setScheme("https");
    m_target.setPort(443);
}

bool SocketExchange::shouldStop() {
    if (!m_stopped && m_stopTest && m_stopTest()) m_stopped = true;
    return m_stopped;
}

void SocketExchange::requestStop() {
    m_stopped = true;
    notify();
}

void SocketExchange::notify() { QCoreApplication::postEvent(this, new QEvent(QEvent::User)); }

void SocketExchange::customEvent(QEvent*) {
    if (m_stopped) closeAfterStop();
    onNews();
}

void SocketExchange::closeAfterStop() { closeSocket(End::Given, TransferResult::StopRequested); }

void SocketExchange::start() {
    if (m_stage != Stage::Idle) return;
    m_tick.start(qBound(1, m_ownTiming.inactivityMs / 4, longestTickMs), this);
    beginAttempt();
}

void SocketExchange::beginAttempt() {
    m_stage = Stage::Connecting;
    m_isHeadRead = false;
    m_headText.clear();
    m_isReused = false;
    m_isSpent = true;
    m_unsentAtTick = 0;
    noteActivity();
    if (shouldStop()) return closeAfterStop();
    if ((m_target.scheme() != "https" && m_target.scheme() != "http") || m_target.host().isEmpty())
        return closeSocket();
    if (const int result = openLocalFile()) {
        const bool lacksFiles = result == TransferResult::Failed && !hasFreeFiles();
        return closeSocket(End::Given, lacksFiles ? TransferResult::NoFreeFile : result);
    }
    if (m_stage != Stage::Connecting) return;  // openLocalFile() has found that nothing is left to do

    CLOUD_LOG(level::info) << describe() << ", socket start, url = " << m_target.path();
    initSocket();
    if (m_link) return onConnected();
    m_connector->start();
}

void SocketExchange::initSocket() {
    if (isExchanging()) return;
    const Origin origin = originOf(m_target);
    // This function may run inside a signal of the old connector. So the connector is only disconnected here, and
    // deleted later.
    if (m_connector) {
        m_connector->disconnect(this);
        m_connector.release()->deleteLater();
    }
    m_link = idleconnections::take(origin);
    m_isReused = m_link != nullptr;
    if (m_link) return;
    m_connector = std::make_unique<Connector>(origin);
    connect(m_connector.get(), &Connector::connected, this,
            origin.isSecure ? &SocketExchange::onEncrypted : &SocketExchange::onConnected);
    connect(m_connector.get(), &Connector::failed, this, &SocketExchange::onErrorOccurred);
}

void SocketExchange::onConnected() {
    if (m_stage != Stage::Connecting) return;
    if (!m_link && m_connector) m_link = m_connector->takeConnection();
    if (!m_link) return;
    m_stage = Stage::Exchanging;
    noteActivity();
    m_readable = std::make_unique<QSocketNotifier>(m_link->socket(), QSocketNotifier::Read);
    connect(m_readable.get(), &QSocketNotifier::activated, this, &SocketExchange::onReadyRead);
    m_link->setWakeSize(1);
    m_sinceRequest.start();
    m_link->write(makeRequest());
    send();
}

void SocketExchange::flush() {
    const qint64 flushed = m_link->flush();
    if (flushed == Connection::Ended) return closeAfterWriting();
    notifyWhenWritable(flushed == 0);
}

void SocketExchange::notifyWhenWritable(bool wanted) {
    if (m_writable && m_writable->isEnabled() != wanted) m_writable->setEnabled(wanted);
    if (m_writable || !wanted) return;
    m_writable = std::make_unique<QSocketNotifier>(m_link->socket(), QSocketNotifier::Write);
    connect(m_writable.get(), &QSocketNotifier::activated, this, [this] {
        if (isExchanging()) send();
    });
}

void SocketExchange::continueSoon() {
    if (!m_link->hasMoreInside()) return;  // further bytes come from the socket, whose notifier reports them
    QMetaObject::invokeMethod(this, &SocketExchange::onReadyRead, Qt::QueuedConnection);
}

void SocketExchange::onReadyRead() {
    if (isExchanging() && (m_isHeadRead || readHead())) receive();
}

int SocketExchange::getHeader(const QByteArray& response) {
    const int end = response.indexOf("\r\n\r\n");
    auto found = std::make_unique<AnswerHead>();
    if (!found->parse(end < 0 ? response : response.left(end + 2))) return -1;
    if (!m_isHeadRead) m_head = std::move(found);
    return 0;
}

// Reads the head of the answer. Returns true if it is complete and the exchange goes on.
bool SocketExchange::readHead() {
    char bytes[headReadSize];
    const qint64 count = m_link->read(bytes, headReadSize);
    if (count == 0) return false;
    if (count == Connection::Ended) {
        onDisconnected();
        return false;
    }
    noteActivity();
    m_headText.append(bytes, int(count));
    do {
        const int end = m_headText.indexOf("\r\n\r\n");
        if (end < 0 && m_headText.size() <= AnswerHead::MaxSize) {
            continueSoon();
            return false;
        }
        if (end < 0 || getHeader(m_headText) != 0) {
            CLOUD_LOG(level::critical) << describe() << ", the answer isn't one of HTTP";
            closeSocket();
            return false;
        }
        m_headText.remove(0, end + 4);
    } while (m_head->status() / 100 == 1);  // a status 1xx only announces the real answer

    CLOUD_LOG(level::info) << describe() << ", socket get header, status = " << m_head->status();
    StdSingleton<NetworkMonitor>::getInstance().reportRequestFinished(m_sinceRequest.elapsed());
    m_isHeadRead = true;
    m_link->putBack(std::move(m_headText));
    onHeader();
    return isExchanging();
}

void SocketExchange::closeAfterWriting() {
    onReadyRead();
    onDisconnected();
}

void SocketExchange::onDisconnected() {
    if (isExchanging()) onErrorOccurred(m_link->error());
}

void SocketExchange::onErrorOccurred(QAbstractSocket::SocketError error) {
    if (m_stage != Stage::Connecting && m_stage != Stage::Exchanging) return;
    if (!isStale())
        diagnose(error, m_link ? m_link->errorText() : m_connector ? m_connector->errorText() : "no socket");
    closeSocket(End::Socket, error);
}

// Returns true if an earlier exchange has used this connection, and no byte of the new answer has arrived. If the
// server closes such a connection, it was probably unused for too long. Then errorHandle() tries again at once.
bool SocketExchange::isStale() const { return m_isReused && !m_isHeadRead && m_headText.isEmpty(); }

void SocketExchange::closeSocket() { closeSocket(End::Given, TransferResult::Failed); }

void SocketExchange::closeSocket(End end, int code) {
    if (m_stage == Stage::Idle || m_stage == Stage::Closed || m_stage == Stage::Ended) return;
    const bool wasExchanging = isExchanging();
    m_stage = Stage::Closed;
    m_endKind = end;
    m_endCode = code;
    m_retryTimer.stop();
    // This function may run inside a signal of these notifiers. So they are only disabled here, and deleted later.
    if (m_readable) m_readable->setEnabled(false);
    if (m_writable) m_writable->setEnabled(false);
    if (wasExchanging) {
        if (const int failure = onAttemptEnded(end)) {
            m_endKind = End::Given;
            m_endCode = failure;
        }
        if (m_endKind == End::Complete && !m_isSpent && m_head->keepsConnection())
            idleconnections::give(std::move(m_link));
        m_link.reset();
    }
    QMetaObject::invokeMethod(this, &SocketExchange::handleDisconnectComplete, Qt::QueuedConnection);
}

void SocketExchange::handleDisconnectComplete() {
    if (m_stage != Stage::Closed) return;
    m_readable.reset();
    m_writable.reset();
    m_connector.reset();
    if (m_stopped) return finish(TransferResult::StopRequested);
    switch (m_endKind) {
        case End::Complete: m_stage = Stage::Completing; return complete();
        case End::Given: return finish(m_endCode);
        case End::Status:
        case End::Socket: return errorHandle(m_endCode);
        case End::Again: return beginAttempt();
    }
}

void SocketExchange::errorHandle(int result) {
    if (m_stage != Stage::Closed) return;
    if (isStale() && result == QAbstractSocket::RemoteHostClosedError) return beginAttempt();
    CLOUD_LOG(level::critical) << describe() << ", socket end, url = " << m_target.path() << ",result = " << result;
    const auto& retryable = m_rules.retryable;
    if (std::find(retryable.begin(), retryable.end(), result) == retryable.end()) return finish(checkError(result));
    if (moveToOtherAddress()) return beginAttempt();
    if (m_retries == m_rules.retries) return finish(checkError(result));
    ++m_retries;
    m_stage = Stage::Pausing;
    m_retryTimer.start(m_retryDelay, this);
    m_retryDelay *= 2;
}

int SocketExchange::checkError(int result) const {
    if (result >= QAbstractSocket::ProxyConnectionRefusedError && result <= QAbstractSocket::ProxyProtocolError) {
        Singleton<CProxyWrapper>::instance()->ResetProxyCache();
        return TransferResult::ProxyFailure;
    }
    if (result == TransferResult::TimedOut) return TransferResult::NetworkFailure;
    if (result == 403) return TransferResult::UrlExpired;
    if (m_endKind == End::Status && result >= 500) return TransferResult::ServiceFailed;
    const auto other = m_rules.reportedAs.find(result);
    return other == m_rules.reportedAs.end() ? result : other->second;
}

void SocketExchange::finish(int result) {
    if (m_stage == Stage::Ended) return;
    m_stage = Stage::Ended;
    m_tick.stop();
    onOutcome();
    CLOUD_LOG(level::info) << describe() << ", ended with " << result;
    if (result == TransferResult::Success)
        emit finished();
    else
        emit errorOccurred(result);
}

void SocketExchange::onTimeoutTimer() {
    if (m_stage != Stage::Connecting && m_stage != Stage::Exchanging) return;
    diagnose(TransferResult::TimedOut, "timeout");
    closeSocket(End::Socket, TransferResult::TimedOut);
}

void SocketExchange::diagnose(int code, const QString& text) {
    StdSingleton<NetworkMonitor>::getInstance().reportSocketError();
    const QString details =
        describe() + ", socket error,socketErrorCode = " + QString::number(code) + ",socketErrorString = " + text;
    CLOUD_LOG(level::critical) << details;
    base::RouteDetector::GetInstance().AddDetectTask(m_target.host(), "uploadDownload", details,
                                                     QDateTime::currentSecsSinceEpoch(), m_target.port(443));
}

void SocketExchange::checkActivity() {
    if (isExchanging()) {
        const qint64 unsent = m_link->unsentBytes();
        if (unsent < m_unsentAtTick) noteActivity();  // the server has received some bytes
        m_unsentAtTick = unsent;
    }
    if (m_sinceActivity.hasExpired(m_ownTiming.inactivityMs)) return onTimeoutTimer();
    if (!m_sinceActivity.hasExpired(tcpstream::SilenceAfterChangeMs)) return;
    const bool isLeftBehind = isExchanging() ? m_link->isLeftBehind() : m_connector && m_connector->isLeftBehind();
    if (!isLeftBehind) return;
    CLOUD_LOG(level::info) << describe() << ", the network has changed";
    closeSocket(End::Again);  // this isn't a failure, so it costs no retry and no pause
}

void SocketExchange::timerEvent(QTimerEvent* event) {
    if (event->timerId() == m_retryTimer.timerId()) {
        m_retryTimer.stop();
        return beginAttempt();
    }
    if (event->timerId() != m_tick.timerId()) return;
    if (shouldStop()) return closeAfterStop();
    onTick();
    if (m_stage == Stage::Connecting || m_stage == Stage::Exchanging) checkActivity();
}
