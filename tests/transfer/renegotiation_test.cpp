// Servers that ask for a second TLS handshake in the middle of a body.
#include <gtest/gtest.h>

#include <thread>

#include "exchanges.h"
#include "loopback.h"
#include "service/http/authority.h"

namespace {
// A TLS server for one connection.
class TlsServer {
public:
    TlsServer(SSL_CTX* context, const std::function<void(SSL*)>& serve)
        : m_thread([=] {
              const int client = m_listener.accept();
              const std::unique_ptr<SSL, decltype(&SSL_free)> ssl(SSL_new(context), SSL_free);
              SSL_set_fd(ssl.get(), client);
              if (SSL_accept(ssl.get()) == 1) serve(ssl.get());
              SSL_shutdown(ssl.get());
              ::close(client);
          }) {}
    ~TlsServer() {
        m_listener.shutdown();
        m_thread.join();
    }
    QString address() const { return QString("https://127.0.0.1:%1/a").arg(m_listener.port); }

private:
    const LoopbackListener m_listener;
    std::thread m_thread;
};

// Reads until the request has its head and a body of this size. Returns all that has come.
QByteArray readRequest(SSL* ssl, int bodySize, QByteArray text = {}) {
    char bytes[16384];
    while (text.indexOf("\r\n\r\n") < 0 || text.size() < text.indexOf("\r\n\r\n") + 4 + bodySize) {
        const int count = SSL_read(ssl, bytes, sizeof bytes);
        if (count <= 0 && SSL_get_error(ssl, count) != SSL_ERROR_WANT_READ) break;
        text.append(bytes, qMax(count, 0));
    }
    return text;
}

void write(SSL* ssl, const QByteArray& bytes) {
    EXPECT_EQ(bytes.size(), SSL_write(ssl, bytes.constData(), bytes.size()));
}

void shakeHandsAgain(SSL* ssl) {
    char byte;
    EXPECT_EQ(1, SSL_renegotiate(ssl));
    EXPECT_EQ(1, SSL_do_handshake(ssl));  // only asks the client for a handshake
    SSL_peek(ssl, &byte, 1);              // does the handshake, unless the client's data comes first
}

TEST(Renegotiation, DisturbsNoTransfer) {
    TransferKit kit;
    cloudservice::Authority authority("127.0.0.1");
    const auto context = authority.issue(cloudservice::Authority::Certificate::Good);
    SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);  // later versions have no second handshake
    SSL_CTX_clear_mode(context.get(), SSL_MODE_AUTO_RETRY);
    writeFile(kit.path("ca"), authority.pem());
    setExtraCaFile(kit.path("ca"));
    const QByteArray content = noise(3000000);

    TlsServer down(context.get(), [&](SSL* ssl) {
        readRequest(ssl, 0);
        write(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 3000000\r\n\r\n" + content.left(1000000));
        shakeHandsAgain(ssl);
        write(ssl, content.mid(1000000));
    });
    EXPECT_EQ(0, downloadWhole(down.address(), kit.path("a")).code);
    EXPECT_TRUE(content == readFile(kit.path("a")));

    QByteArray received;
    {
        TlsServer up(context.get(), [&](SSL* ssl) {
            received = readRequest(ssl, 1000000);
            shakeHandsAgain(ssl);
            received = readRequest(ssl, content.size(), received);
            write(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        });
        FileUploader uploader(up.address(), kit.path("a"), 0, content.size() - 1, nullptr);
        EXPECT_EQ(0, upload(uploader).code);
    }
    EXPECT_TRUE(received.endsWith("\r\n\r\n" + content));
}
}  // namespace
