#include "connector.h"

#include <QNetworkSession>

#include "platform/freefiles.h"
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
}  // namespace

Connector::Connector(const Origin& origin) : origin(origin) {
    registerSessionType();
    tcp.setProxy(origin.proxy);
    connect(&tcp, &QTcpSocket::connected, this, &Connector::onTcpConnected);
    connect(&tcp, &QTcpSocket::errorOccurred, this, [this](QAbstractSocket::SocketError error) {
        const bool isDenied =
            error == QAbstractSocket::SocketAccessError && this->origin.proxy.type() != QNetworkProxy::NoProxy;
        fail(isDenied ? QAbstractSocket::ProxyConnectionRefusedError : error, tcp.errorString());
    });
}

// Looking up a server's name may start a Qt thread, which opens files. If that fails, Qt ends the process. So this
// function first checks that the process can open more files.
void Connector::start() {
    if (!hasFreeFiles()) return fail(QAbstractSocket::SocketResourceError, "too many open files");
    tcp.connectToHost(origin.host, origin.port);
}

void Connector::fail(QAbstractSocket::SocketError error, const QString& text) {
    failureText = text;
    emit failed(error);
}

Connector::~Connector() { tcp.disconnect(this); }

void Connector::onTcpConnected() {
    // With a proxy, Qt has the connection in a second socket inside the first one.
    const QTcpSocket* holder = tcp.findChild<QTcpSocket*>();
    const int socket = tcpstream::takeOver((holder ? holder : &tcp)->socketDescriptor());
    tcp.disconnect(this);
    tcp.abort();  // closes only Qt's handle, ours is a copy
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
