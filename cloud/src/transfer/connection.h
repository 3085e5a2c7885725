#pragma once
// Connection is a connection to one server, with or without TLS, that never blocks. It isn't bound to a thread: the
// next exchange with this server can use it on any other thread.
//
// read() and writeFile() return the number of bytes. They return 0 if they would have to wait, and Ended if the
// connection is over; error() then tells the reason.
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

    QString key() const;  // origins with the same key can use the same connection
};

class Connection {
public:
    static constexpr qint64 Ended = -1;
    static constexpr qint64 FileFailed = -2;  // the local file can't be read, or is too short

    Connection(int socket, const Origin& origin);  // the destructor closes the socket
    ~Connection();
    Q_DISABLE_COPY(Connection)

    int socket() const { return m_handle; }
    const QString& key() const { return m_originKey; }

    // Does the TLS handshake, if the connection has TLS. Call it each time when the socket is ready, until it returns 1
    // or Ended.
    qint64 shakeHands();

    qint64 read(char* data, qint64 size);
    // Takes back bytes that the caller doesn't need yet. The next read() returns them first.
    void putBack(QByteArray bytes) { m_putBackBytes = std::move(bytes); }
    // True if received bytes are waiting in this object. The socket's notifier doesn't report them.
    bool hasMoreInside() const;

    // Takes the whole head of a request. flush() sends it.
    void write(const QByteArray& head);
    qint64 writeFile(int file, qint64 offset, qint64 size);
    qint64 flush(bool moreFollows = false);  // returns 1 when the socket has taken everything
    int unflushedBytes() const { return m_output.size(); }
    qint64 unsentBytes() const;  // written, but not yet received by the server
    // True if everything written has left this computer. Otherwise the destructor can still keep the rest back.
    bool hasSentAll() const { return m_output.isEmpty() && tcpstream::waitingBytes(m_handle) == 0; }
    // Keeps the queue before a slow line short (sendlimits.h). Call it several times a second as long as an upload has
    // more to write. At its end few bytes are on their way, which doesn't mean that the line is slow.
    void limitQueue();
    tcpstream::Flight flight() const { return tcpstream::flight(m_handle); }
    void limitUnsent(qint64 limit);  // limits unsentBytes(); 0: no limit

    bool isIdle() const;  // True if another exchange can use this connection
    bool isLeftBehind() const { return tcpstream::hasNetworkChanged(m_handle); }  // True if the network has changed
    void setWakeSize(int bytes);

    QAbstractSocket::SocketError error() const { return m_failure; }
    QString errorText() const { return m_failureText; }

private:
    qint64 fail(QAbstractSocket::SocketError error, const QString& text);
    qint64 failBySystem();
    qint64 failByTls(int result);
    qint64 encryptFile(int file, qint64 offset, qint64 size);

    const int m_handle;
    const bool m_isSecure;
    const QString m_originKey;
    SocketOutput m_output;  // bytes that the socket hasn't taken yet
    SslPointer m_ssl;
    std::unique_ptr<char[]> m_clearText;  // file bytes that are to be encrypted
    QByteArray m_putBackBytes;
    int m_wakeSize = 1;
    qint64 m_sendLimit = 0;  // of limitUnsent()
    QAbstractSocket::SocketError m_failure = QAbstractSocket::UnknownSocketError;
    QString m_failureText;
};
