#pragma once
// Connector opens a connection to a server: name look-up, proxy, TCP and, if wanted, TLS. It lives on the thread of the
// exchange that needs the connection, and uses the event loop there. In the end it sends one signal, connected() or
// failed().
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
    // Qt's socket only makes the connection: it looks up names, tries every address and talks to proxies. Then
    // `connection` takes over, because it copies the data less often and can be used on other threads.
    QTcpSocket tcp;
    std::unique_ptr<Connection> connection;
    QString failureText;
    std::unique_ptr<QSocketNotifier> readable, writable;  // declared last, to be destroyed before the connection
};
