#pragma once
// TLS for the transfer engine's sockets: version 1.2 or later, the server's certificate and host name
// checked.
#include <QString>
#include <memory>

#include <openssl/err.h>
#include <openssl/ssl.h>

struct SslDeleter {
    void operator()(SSL* ssl) const { SSL_free(ssl); }
};
using SslPointer = std::unique_ptr<SSL, SslDeleter>;

// What is on its way to the socket. Collects the records that TLS makes, so that many of them leave with one
// call to the system.
class SocketOutput {
public:
    void add(const char* data, int size) { bytes.append(data, size); }
    bool isEmpty() const { return sent == bytes.size(); }
    const char* data() const { return bytes.constData() + sent; }
    int size() const { return bytes.size() - sent; }
    void take(int count);

    BIO* makeBio();  // owned by the SSL object it is given to, which must not outlive this one

private:
    static int write(BIO* bio, const char* data, int size);
    static long control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

    QByteArray bytes;
    int sent = 0;
};

// For a connection to this host over an open socket. Null on failure.
SslPointer newTlsClient(int socket, const QString& host, SocketOutput& output);

QString tlsErrorText(const SSL* ssl);  // also empties this thread's queue of errors
