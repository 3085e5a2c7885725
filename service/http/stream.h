#pragma once
// One accepted connection, plain or TLS. Only one thread uses it. Other threads may call interrupt(), which ends the
// connection and wakes the thread that uses it.
#include <openssl/ssl.h>
#include <sys/types.h>

#include <QtGlobal>
#include <memory>
#include <mutex>

namespace cloudservice {

class Stream {
public:
    explicit Stream(int socket) : m_socket(socket) {}
    ~Stream();

    bool startTls(SSL_CTX* context);

    qint64 read(char* to, qint64 most);  // returns 0 or less if nothing more comes
    bool write(const char* from, qint64 size);
    bool canSendFiles() const { return !m_tls; }
    bool sendFile(int file, qint64 offset, qint64 size);

    // Waits for this time, or forever if it is negative. Returns false as soon as the client closes the connection.
    bool pause(int milliseconds);
    // Closes the connection so that the client still gets everything that was written, even if it is still sending.
    void finish();
    // Closes the connection at once. A client that is still sending may not get everything that was written.
    void close();
    // Closes the connection with a reset. Bytes that are on their way get lost.
    void reset();
    void interrupt();

private:
    std::mutex m_mutex;  // so that interrupt() never uses a socket that close() has closed
    int m_socket;
    std::unique_ptr<SSL, decltype(&SSL_free)> m_tls{nullptr, SSL_free};
};

}  // namespace cloudservice
