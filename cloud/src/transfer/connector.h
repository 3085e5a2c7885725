#pragma once
// Makes a connection to a server: name look-up, proxy, TCP, and for a secure one TLS. Lives on the thread of
// the exchange that wants it, needs its event loop, and says one thing at its end.
#include <QObject>
#include <QSocketNotifier>
#include <QTcpSocket>
#include <memory>

#include "connection.h"

class Connector : public QObject {
    Q_OBJECT

public:
    explicit Connector(const Origin& origin);
    ~Connector() override;

    void start();
    std::unique_ptr<Connection> takeConnection() { return std::move(connection); }
    const QString& errorText() const { return failureText; }

signals:
    void connected();
    void failed(QAbstractSocket::SocketError error);

private:
    void onTcpConnected();
    void shakeHands();
    void fail(QAbstractSocket::SocketError error, const QString& text);

    const Origin origin;
    // Qt looks names up, tries every address and speaks with proxies. What follows needs a plain socket, as
    // Qt's copies the data more often and stays with its thread.
    QTcpSocket tcp;
    std::unique_ptr<Connection> connection;
    QString failureText;
    std::unique_ptr<QSocketNotifier> readable, writable;  // go before the connection
};
