#pragma once
// Connector opens a connection to a server: name look-up, proxy, TCP and, if wanted, TLS. It lives on the thread of the
// exchange that needs the connection, and uses the event loop there. In the end it sends one signal, connected() or
// failed().
//
// A server or proxy can have several addresses, and some of them may not answer. That is common where IPv6 is broken. So
// if an address hasn't answered after a moment, the next one is tried, too. The first connection is used.
#include <QHostAddress>
#include <QHostInfo>
#include <QObject>
#include <QSocketNotifier>
#include <QTcpSocket>
#include <QTimer>
#include <memory>
#include <vector>

#include "connection.h"

class Connector : public QObject {
    Q_OBJECT

public:
    explicit Connector(const Origin& origin);
    ~Connector() override;

    void start();
    std::unique_ptr<Connection> takeConnection() { return std::move(m_connection); }
    // True if the network has changed
    bool isLeftBehind() const { return tcpstream::hasNetworkChanged({}, m_addressAtStart); }
    const QString& errorText() const { return m_failureText; }

signals:
    void connected();
    void failed(QAbstractSocket::SocketError error);

private slots:
    void onFound(const QHostInfo& host);

private:
    void tryNextAddress();
    void useOnly(const QTcpSocket& answered, const QHostAddress& address);  // ends the attempts with other addresses
    void onTcpFailed(QTcpSocket& tcp, QAbstractSocket::SocketError error);
    void onTcpConnected(QTcpSocket& tcp);
    void shakeHands();
    void fail(QAbstractSocket::SocketError error, const QString& text);

    const Origin m_origin;
    const bool m_usesProxy;
    const QString m_peer;             // name of the server, or of the proxy if there is one
    QList<QHostAddress> m_addresses;  // those of m_peer that haven't been tried yet
    QTimer m_patience;                // when it ends, the next address is tried
    // Qt's sockets only make the connection, one for each address that is tried. They also talk to proxies. Then
    // m_connection takes over, because it copies the data less often and can be used on other threads.
    std::vector<std::unique_ptr<QTcpSocket>> m_attempts;
    int m_openAttempts = 0;  // those that haven't failed
    const std::string m_addressAtStart = tcpstream::ownAddress();
    std::unique_ptr<Connection> m_connection;
    QString m_failureText;
    std::unique_ptr<QSocketNotifier> m_readable, m_writable;  // declared last, to be destroyed before the connection
};
