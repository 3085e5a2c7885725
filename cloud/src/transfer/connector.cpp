#include "connector.h"

#include <QHash>
#include <QNetworkSession>

#include "base/async/guarded.h"
#include "platform/freefiles.h"
#include "platform/lasting.h"
#include "platform/tcpstream.h"

namespace {
// Qt registers this type when it creates a socket for the first time. If two threads do that at once, Qt prints a
// warning. So we register it before.
QT_WARNING_PUSH
QT_WARNING_DISABLE_DEPRECATED
void registerSessionType() {
    static const int type = qRegisterMetaType<QSharedPointer<QNetworkSession>>();
    Q_UNUSED(type)
}
QT_WARNING_POP

constexpr int PatienceMs = 250;  // what RFC 8305 recommends
constexpr int MaxRememberedNames = 256;

// The addresses that have answered although they weren't tried first, by the name of their server. From then on they
// are tried first. Otherwise each new connection would wait for the same dead address.
// Never destroyed, because transfers may still be running when the process exits.
Guarded<QHash<QString, QHostAddress>>& answering() { return lasting<answering>(); }

void remember(const QString& name, const QHostAddress& address) {
    const auto known = answering().hold();
    if (known->size() >= MaxRememberedNames) known->clear();
    known->insert(name, address);
}

// Returns the addresses in the order in which they are to be tried. If IPv6 is broken, none of a server's addresses for
// IPv6 answers. So the addresses for IPv4 and IPv6 take turns.
QList<QHostAddress> inOrder(const QString& name, const QList<QHostAddress>& found) {
    QList<QHostAddress> ofFirstKind, others, result;
    for (const QHostAddress& each : found)
        (each.protocol() == found.first().protocol() ? ofFirstKind : others).append(each);
    for (int i = 0; i < found.size(); ++i) result << ofFirstKind.mid(i, 1) << others.mid(i, 1);
    const QHostAddress best = answering()->value(name);
    if (result.removeOne(best)) result.prepend(best);
    return result;
}

// Returns the socket that has the connection. With a proxy, Qt has it in a second socket inside the first one.
const QTcpSocket& holderOf(const QTcpSocket& tcp) {
    const QTcpSocket* inner = tcp.findChild<QTcpSocket*>();
    return inner ? *inner : tcp;
}
}  // namespace

Connector::Connector(const Origin& origin)
    : m_origin(origin),
      m_usesProxy(origin.proxy.type() != QNetworkProxy::NoProxy),
      m_peer(m_usesProxy ? origin.proxy.hostName() : origin.host) {
    registerSessionType();
    m_patience.setSingleShot(true);
    connect(&m_patience, &QTimer::timeout, this, &Connector::tryNextAddress);
}

// Looking up a server's name may start a Qt thread, which opens files. If that fails, Qt ends the process. So this
// function first checks that the process can open more files.
void Connector::start() {
    if (!hasFreeFiles()) return fail(QAbstractSocket::SocketResourceError, "too many open files");
    m_addresses = {QHostAddress(m_peer)};
    if (!m_addresses.first().isNull()) return tryNextAddress();
    QHostInfo::lookupHost(m_peer, this, SLOT(onFound(QHostInfo)));
}

void Connector::onFound(const QHostInfo& host) {
    m_addresses = inOrder(m_peer, host.addresses());
    if (!m_addresses.isEmpty()) return tryNextAddress();
    fail(m_usesProxy ? QAbstractSocket::ProxyNotFoundError : QAbstractSocket::HostNotFoundError, host.errorString());
}

void Connector::tryNextAddress() {
    if (m_addresses.isEmpty() || (m_openAttempts > 0 && !hasFreeFiles())) return;
    const QHostAddress address = m_addresses.takeFirst();
    m_attempts.push_back(std::make_unique<QTcpSocket>());
    QTcpSocket& tcp = *m_attempts.back();
    const auto useOnlyThis = [this, &tcp, address] { useOnly(tcp, address); };
    connect(&tcp, &QTcpSocket::connected, this, useOnlyThis);
    connect(&tcp, &QTcpSocket::connected, this, [this, &tcp] { onTcpConnected(tcp); });
    connect(&tcp, &QTcpSocket::errorOccurred, this,
            [this, &tcp](QAbstractSocket::SocketError error) { onTcpFailed(tcp, error); });
    ++m_openAttempts;
    if (!m_addresses.isEmpty()) m_patience.start(PatienceMs);
    QNetworkProxy proxy = m_origin.proxy;
    if (m_usesProxy) proxy.setHostName(address.toString());
    tcp.setProxy(proxy);
    tcp.connectToHost(m_usesProxy ? m_origin.host : address.toString(), m_origin.port);
    // A proxy that has answered may still need long to reach the server, or refuse. Its other addresses wouldn't help.
    if (m_usesProxy) connect(&holderOf(tcp), &QTcpSocket::connected, this, useOnlyThis);
}

void Connector::useOnly(const QTcpSocket& answered, const QHostAddress& address) {
    if (&answered != m_attempts.front().get()) remember(m_peer, address);
    m_addresses.clear();
    for (const auto& tcp : m_attempts) {
        if (tcp.get() == &answered) continue;
        tcp->disconnect(this);
        tcp->abort();
    }
    m_openAttempts = 1;
}

void Connector::onTcpFailed(QTcpSocket& tcp, QAbstractSocket::SocketError error) {
    tcp.disconnect(this);
    --m_openAttempts;
    if (!m_addresses.isEmpty()) return tryNextAddress();
    if (m_openAttempts > 0) return;
    const bool isDenied = error == QAbstractSocket::SocketAccessError && m_usesProxy;
    fail(isDenied ? QAbstractSocket::ProxyConnectionRefusedError : error, tcp.errorString());
}

void Connector::fail(QAbstractSocket::SocketError error, const QString& text) {
    m_failureText = text;
    emit failed(error);
}

Connector::~Connector() {
    for (const auto& tcp : m_attempts) tcp->disconnect(this);
}

void Connector::onTcpConnected(QTcpSocket& tcp) {
    const int socket = tcpstream::takeOver(holderOf(tcp).socketDescriptor());
    tcp.disconnect(this);
    tcp.abort();  // closes only Qt's handle, ours is a copy
    if (socket < 0) {
        return fail(QAbstractSocket::SocketResourceError, "no handle for the connection");
    }
    m_connection = std::make_unique<Connection>(socket, m_origin);
    if (!m_origin.isSecure) {
        emit connected();
        return;
    }
    m_readable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Read);
    m_writable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Write);
    connect(m_readable.get(), &QSocketNotifier::activated, this, &Connector::shakeHands);
    connect(m_writable.get(), &QSocketNotifier::activated, this, &Connector::shakeHands);
    shakeHands();
}

void Connector::shakeHands() {
    const qint64 result = m_connection->shakeHands();
    m_writable->setEnabled(result == 0 && m_connection->unflushedBytes() > 0);
    if (result == 0) return;
    m_readable->setEnabled(false);
    if (result == Connection::Ended)
        fail(m_connection->error(), m_connection->errorText());
    else
        emit connected();
}
