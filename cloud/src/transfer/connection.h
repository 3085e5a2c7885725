#pragma once
// A connection to one server, plain or TLS, that never blocks: a byte stream without ties to a thread, so
// that the next exchange with the server can go on over it, wherever that runs.
//
// What moves bytes gives their number, 0 when it has to wait, and Ended when the connection is over; error()
// then says why.
#include <QAbstractSocket>
#include <QNetworkProxy>
#include <QString>
#include <memory>

#include "platform/tcpstream.h"
#include "tls.h"

struct Origin {
    QString host;
    quint16 port = 0;
    bool isSecure = false;
    QNetworkProxy proxy{QNetworkProxy::NoProxy};

    QString key() const;  // equal for connections that can stand in for each other
};

class Connection {
public:
    static constexpr qint64 Ended = -1;
    static constexpr qint64 FileFailed = -2;  // the local file doesn't give what it should

    Connection(int socket, const Origin& origin);  // takes the socket over
    ~Connection();
    Q_DISABLE_COPY(Connection)

    int socket() const { return handle; }
    const QString& key() const { return originKey; }

    // Secure connections only, until it gives 1.
    qint64 shakeHands();

    qint64 read(char* data, qint64 size);
    // Read too far; they come first next time.
    void putBack(QByteArray bytes) { putBackBytes = std::move(bytes); }
    bool hasMoreInside() const;  // received already, so that the socket won't announce it

    // The whole head is taken at once, whatever the socket takes now.
    void write(const QByteArray& head);
    qint64 writeFile(int file, qint64 offset, qint64 size);
    qint64 flush(bool moreFollows = false);  // 1 when nothing is left to hand to the socket
    int unflushedBytes() const { return output.size(); }
    qint64 unsentBytes() const;  // taken, not yet with the server

    bool isIdle() const;  // fit for another exchange
    void setWakeSize(int bytes);

    QAbstractSocket::SocketError error() const { return failure; }
    QString errorText() const { return failureText; }

private:
    qint64 fail(QAbstractSocket::SocketError error, const QString& text);
    qint64 failBySystem();
    qint64 failByTls(int result);
    qint64 encryptFile(int file, qint64 offset, qint64 size);

    const int handle;
    const bool isSecure;
    const QString originKey;
    SocketOutput output;  // also holds the head of a plain request until the socket takes it
    SslPointer ssl;
    std::unique_ptr<char[]> clearText;  // of an upload over TLS
    QByteArray putBackBytes;
    int wakeSize = 1;
    QAbstractSocket::SocketError failure = QAbstractSocket::UnknownSocketError;
    QString failureText;
};
