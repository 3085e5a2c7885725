#pragma once
// One accepted connection, plain or TLS. One thread reads and writes; interrupt() may come from any other and
// wakes whatever that thread waits for.
#include <openssl/ssl.h>
#include <sys/types.h>

#include <QtGlobal>
#include <memory>
#include <mutex>

namespace cloudservice {

class Stream {
public:
    explicit Stream(int socket) : socket(socket) {}
    ~Stream();

    bool startTls(SSL_CTX* context);

    qint64 read(char* to, qint64 most);  // 0 and below: nothing more comes
    bool write(const char* from, qint64 size);
    bool canSendFiles() const { return !tls; }
    bool sendFile(int file, qint64 offset, qint64 size);

    // Waits, without an end when the time is below 0; false as soon as the connection is gone.
    bool pause(int milliseconds);
    // Ends the connection so that what was written still arrives, though the peer may not have finished
    // sending.
    void finish();
    // Ends it at once: what was written goes out, what the peer still sends is refused.
    void close();
    // Ends it with a reset, whatever is on its way.
    void reset();
    void interrupt();

private:
    std::mutex mutex;  // guards the closing of socket against interrupt()
    int socket;
    std::unique_ptr<SSL, decltype(&SSL_free)> tls{nullptr, SSL_free};
};

}  // namespace cloudservice
