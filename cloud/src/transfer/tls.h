#pragma once
// TLS for the sockets of transfers. It uses version 1.2 or later, and always checks the server's certificate and host
// name.
#include <QString>
#include <memory>

#include <openssl/err.h>
#include <openssl/ssl.h>

struct SslDeleter {
    void operator()(SSL* ssl) const { SSL_free(ssl); }
};
using SslPointer = std::unique_ptr<SSL, SslDeleter>;

// Bytes that are waiting for the socket. TLS writes its records here, so that one system call can send many of them.
class SocketOutput {
public:
    void add(const char* data, int size) { m_bytes.append(data, size); }
    bool isEmpty() const { return m_sent == m_bytes.size(); }
    const char* data() const { return m_bytes.constData() + m_sent; }
    int size() const { return m_bytes.size() - m_sent; }
    void take(int count);

    // Returns the BIO by which TLS writes into this SocketOutput. The SSL object that gets the BIO also deletes it, and
    // must be destroyed before the SocketOutput.
    BIO* makeBio();

private:
    static int write(BIO* bio, const char* data, int size);
    static long control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

    QByteArray m_bytes;
    int m_sent = 0;
};

// Prepares TLS with this host over an open socket. Returns null after a failure.
SslPointer newTlsClient(int socket, const QString& host, SocketOutput& output);

QString tlsErrorText(const SSL* ssl);  // also clears the list of TLS errors of this thread
