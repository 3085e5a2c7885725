#pragma once
// The file server for all contestants, on loopback, with and without TLS. GET /BYTES/anything returns that many bytes,
// or a range of them. PUT and POST read the body and ignore it.
#include <QFile>
#include <random>

#include "service/http/authority.h"
#include "service/http/server.h"

// Returns the bytes of which each download consists. A large download repeats them.
inline const QByteArray& pattern() {
    static const QByteArray bytes = [] {
        // Kept small, because each contestant begins as a copy of this process, and the time for copying counts, too.
        QByteArray made(4 << 20, Qt::Uninitialized);
        std::mt19937_64 random(1);
        for (int i = 0; i < made.size(); i += 8) *reinterpret_cast<quint64*>(made.data() + i) = random();
        return made;
    }();
    return bytes;
}

class LoopServer : cloudservice::Site {
public:
    explicit LoopServer(const QString& caFile) {  // the file gets the certificate that clients have to trust
        cloudservice::Authority authority("127.0.0.1");
        QFile file(caFile);
        if (file.open(QFile::WriteOnly)) file.write(authority.pem());
        ports[0] = m_server.listen({}, 0);
        ports[1] = m_server.listen({}, 0, authority.issue(cloudservice::Authority::Certificate::Good));
        m_server.start();
    }
    int ports[2];  // the second one is for TLS

private:
    struct Pattern : cloudservice::Content {
        explicit Pattern(qint64 size) : Content(size) {}
        std::unique_ptr<Reader> reader() const override {
            struct Copier : Reader {
                bool read(qint64 offset, char* to, qint64 size) override {
                    for (qint64 step = 0; size > 0; offset += step, to += step, size -= step) {
                        const qint64 at = offset % pattern().size();
                        step = std::min(size, pattern().size() - at);
                        memcpy(to, pattern().constData() + at, size_t(step));
                    }
                    return true;
                }
            };
            return std::make_unique<Copier>();
        }
    };
    cloudservice::Trouble trouble(cloudservice::Request&) override { return {}; }
    bool streams(const cloudservice::Request& request) override { return request.method != "GET"; }
    cloudservice::Response answer(cloudservice::Request& request) override {
        if (!streams(request))
            return cloudservice::Response::of(std::make_shared<Pattern>(request.path.section('/', 1, 1).toLongLong()),
                                              request);
        request.stream([](const char*, qint64) { return true; });
        return {};
    }
    void answering(const cloudservice::Request&, int) override {}

    cloudservice::Server m_server{*this};
};
