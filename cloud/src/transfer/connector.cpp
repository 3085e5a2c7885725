#include "connector.h"

#include <QHash>
#include <QNetworkSession>
#include <algorithm>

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
    : origin(origin),
      usesProxy(origin.proxy.type() != QNetworkProxy::NoProxy),
      peer(usesProxy ? origin.proxy.hostName() : origin.host) {
    registerSessionType();
    patience.setSingleShot(true);
    connect(&patience, &QTimer::timeout, this, [this] {
        // A proxy that has answered may need longer to reach the server. Then another address of it wouldn't help.
        const bool hasAnswer = std::any_of(attempts.begin(), attempts.end(), [](const auto& tcp) {
            return holderOf(*tcp).state() == QAbstractSocket::ConnectedState;
        });
        if (!hasAnswer) tryNextAddress();
    });
}

// Looking up a server's name may start a Qt thread, which opens files. If that fails, Qt ends the process. So this
// function first checks that the process can open more files.
void Connector::start() {
    if (!hasFreeFiles()) return fail(QAbstractSocket::SocketResourceError, "too many open files");
    addresses = {QHostAddress(peer)};
    if (!addresses.first().isNull()) return tryNextAddress();
    QHostInfo::lookupHost(peer, this, SLOT(onFound(QHostInfo)));
}

void Connector::onFound(const QHostInfo& host) {
    addresses = inOrder(peer, host.addresses());
    if (!addresses.isEmpty()) return tryNextAddress();
    fail(usesProxy ? QAbstractSocket::ProxyNotFoundError : QAbstractSocket::HostNotFoundError, host.errorString());
}

void Connector::tryNextAddress() {
    if (addresses.isEmpty() || (openAttempts > 0 && !hasFreeFiles())) return;
    const QHostAddress address = addresses.takeFirst();
    attempts.push_back(std::make_unique<QTcpSocket>());
    QTcpSocket& tcp = *attempts.back();
    connect(&tcp, &QTcpSocket::connected, this, [this, &tcp, address] {
        if (&tcp != attempts.front().get()) remember(peer, address);
        onTcpConnected(tcp);
    });
    connect(&tcp, &QTcpSocket::errorOccurred, this,
            [this, &tcp](QAbstractSocket::SocketError error) { onTcpFailed(tcp, error); });
    ++openAttempts;
    if (!addresses.isEmpty()) patience.start(PatienceMs);
    QNetworkProxy proxy = origin.proxy;
    if (usesProxy) proxy.setHostName(address.toString());
    tcp.setProxy(proxy);
    tcp.connectToHost(usesProxy ? origin.host : address.toString(), origin.port);
}

void Connector::onTcpFailed(QTcpSocket& tcp, QAbstractSocket::SocketError error) {
    tcp.disconnect(this);
    --openAttempts;
    if (!addresses.isEmpty()) return tryNextAddress();
    if (openAttempts > 0) return;
    const bool isDenied = error == QAbstractSocket::SocketAccessError && usesProxy;
    fail(isDenied ? QAbstractSocket::ProxyConnectionRefusedError : error, tcp.errorString());
}

void Connector::fail(QAbstractSocket::SocketError error, const QString& text) {
    failureText = text;
    emit failed(error);
}

Connector::~Connector() {
    for (const auto& tcp : attempts) tcp->disconnect(this);
}

void Connector::onTcpConnected(const QTcpSocket& tcp) {
    const int socket = tcpstream::takeOver(holderOf(tcp).socketDescriptor());
    patience.stop();
    for (const auto& each : attempts) {
        each->disconnect(this);
        each->abort();  // closes only Qt's handle, ours is a copy
    }
    if (socket < 0) {
        return fail(QAbstractSocket::SocketResourceError, "no handle for the connection");
    }
    connection = std::make_unique<Connection>(socket, origin);
    if (!origin.isSecure) {
        emit connected();
        return;
    }
    readable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Read);
    writable = std::make_unique<QSocketNotifier>(socket, QSocketNotifier::Write);
    connect(readable.get(), &QSocketNotifier::activated, this, &Connector::shakeHands);
    connect(writable.get(), &QSocketNotifier::activated, this, &Connector::shakeHands);
    shakeHands();
}

void Connector::shakeHands() {
    const qint64 result = connection->shakeHands();
    writable->setEnabled(result == 0 && connection->unflushedBytes() > 0);
    if (result == 0) return;
    readable->setEnabled(false);
    if (result == Connection::Ended)
        fail(connection->error(), connection->errorText());
    else
        emit connected();
}
