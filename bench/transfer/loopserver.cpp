/*
 * Answers HTTP/1.1 requests on two loopback ports, one plain and one with TLS. A GET gets a
 * repeated random pattern, and the body of other requests is read and dropped. The constructor
 * prepares the certificate and the pattern before it starts an accepting thread for each port,
 * which in turn gives each connection a thread that runs serve. These threads use the TLS context
 * and the pattern, so the destructor frees both only after it has joined them all. The mutex
 * guards the list of open sockets.
 */
#include "loopserver.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <stdexcept>

namespace {
// The certificate is its own issuer and signed with its own key, so a client that trusts caFile
// accepts it. The context holds its own references, so both objects are freed here.
void makeCertificate(SSL_CTX* context, const std::string& caFile) {
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    // Versions count from zero, so 2 means version 3, which extensions need.
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 86400);
    X509_set_pubkey(certificate, key);
    X509_NAME* name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("127.0.0.1"), -1, -1,
                               0);
    X509_set_issuer_name(certificate, name);
    for (const auto& [id, value] : {std::pair{NID_subject_alt_name, "IP:127.0.0.1,DNS:localhost"},
                                    std::pair{NID_basic_constraints, "critical,CA:TRUE"}}) {
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, id, value);
        X509_add_ext(certificate, extension, -1);
        X509_EXTENSION_free(extension);
    }
    X509_sign(certificate, key, EVP_sha256());
    SSL_CTX_use_certificate(context, certificate);
    SSL_CTX_use_PrivateKey(context, key);
    FILE* file = std::fopen(caFile.c_str(), "w");
    if (!file) throw std::runtime_error("can't write " + caFile);
    PEM_write_X509(file, certificate);
    std::fclose(file);
    X509_free(certificate);
    EVP_PKEY_free(key);
}

// The value of a header field, whatever the case of its name.
std::string field(const std::string& head, const char* name) {
    const std::size_t length = std::strlen(name);
    for (std::size_t line = head.find("\r\n"); line != std::string::npos; line = head.find("\r\n", line + 2))
        if (strncasecmp(head.c_str() + line + 2, name, length) == 0 && head[line + 2 + length] == ':') {
            // Skips the line break, the name and the colon, but keeps a space after it, which
            // strstr and atoll in serve tolerate.
            const std::size_t begin = line + 3 + length;
            return head.substr(begin, head.find("\r\n", begin) - begin);
        }
    return {};
}
}  // namespace

// Lets serve and sendBody treat plain and TLS connections alike. It owns ssl but not the socket,
// which the connection's thread closes.
struct LoopServer::Peer {
    int socket;
    SSL* ssl = nullptr;
    std::vector<char> buffer = std::vector<char>(1 << 20);

    ~Peer() { SSL_free(ssl); }
    long read() {
        return ssl ? SSL_read(ssl, buffer.data(), int(buffer.size())) : ::recv(socket, buffer.data(), buffer.size(), 0);
    }
    // One call may take only a part, so it repeats until all is sent. On false, some bytes may
    // already have gone out.
    bool write(const char* data, std::int64_t size) {
        while (size > 0) {
            const long n = ssl ? SSL_write(ssl, data, int(std::min<std::int64_t>(size, 1 << 20)))
                               : ::send(socket, data, std::size_t(size), MSG_NOSIGNAL);
            if (n <= 0) return false;
            data += n;
            size -= n;
        }
        return true;
    }
};

LoopServer::LoopServer(const std::string& caFile) {
    std::signal(SIGPIPE, SIG_IGN);  // clients may leave in the middle of an answer
    context = SSL_CTX_new(TLS_server_method());
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_read_ahead(context, 1);
    makeCertificate(context, caFile);

    patternFile = memfd_create("pattern", 0);
    if (patternFile < 0 || ftruncate(patternFile, PatternSize) != 0) throw std::runtime_error("no memory file");
    // The mapping is shared, so that sendfile finds in patternFile what is written here. With a
    // private one the file would stay all zeros.
    patternBytes = static_cast<char*>(mmap(nullptr, PatternSize, PROT_READ | PROT_WRITE, MAP_SHARED, patternFile, 0));
    std::mt19937_64 random(1);
    for (std::int64_t i = 0; i < PatternSize; i += 8) *reinterpret_cast<std::uint64_t*>(patternBytes + i) = random();

    plain = listenOn(false);
    tls = listenOn(true);
}

LoopServer::~LoopServer() {
    // Set before the shutdown, because that makes accept4 fail, and the loop then looks at this
    // flag.
    ending = true;
    for (Listener* listener : {&plain, &tls}) {
        ::shutdown(listener->socket, SHUT_RDWR);
        // Joined before closing, so the thread can't use a descriptor number that was given out
        // again. Afterwards no connection can be added to the lists.
        listener->thread.join();
        ::close(listener->socket);
    }
    {
        // The lock ends before the joins below, since each connection's thread needs it to remove
        // its entry.
        std::lock_guard lock(mutex);
        for (int socket : connections) ::shutdown(socket, SHUT_RDWR);
    }
    for (std::thread& thread : threads) thread.join();
    munmap(patternBytes, PatternSize);
    ::close(patternFile);
    SSL_CTX_free(context);
}

LoopServer::Listener LoopServer::listenOn(bool secure) {
    Listener listener;
    listener.socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    if (::bind(listener.socket, reinterpret_cast<sockaddr*>(&address), length) != 0 ||
        ::listen(listener.socket, 256) != 0 ||
        ::getsockname(listener.socket, reinterpret_cast<sockaddr*>(&address), &length) != 0)
        throw std::runtime_error("can't listen");
    listener.port = ntohs(address.sin_port);
    listener.thread = std::thread([this, socket = listener.socket, secure] { accept(socket, secure); });
    return listener;
}

void LoopServer::accept(int socket, bool secure) {
    while (!ending) {
        const int connection = ::accept4(socket, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection < 0) continue;
        const int on = 1;
        ::setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::lock_guard lock(mutex);
        connections.push_back(connection);
        threads.emplace_back([this, connection, secure] {
            serve(connection, secure);
            // Removal and closing share one lock, so the destructor can't shut down a number that
            // already belongs to something else.
            std::lock_guard lock(mutex);
            connections.erase(std::find(connections.begin(), connections.end(), connection));
            ::close(connection);
        });
    }
}

void LoopServer::serve(int socket, bool secure) {
    Peer peer{socket};
    if (secure) {
        peer.ssl = SSL_new(context);
        SSL_set_fd(peer.ssl, socket);
        if (SSL_accept(peer.ssl) != 1) return;
    }
    std::string head;
    for (;;) {
        std::size_t end;
        while ((end = head.find("\r\n\r\n")) == std::string::npos) {
            const long n = peer.read();
            if (n <= 0) return;
            head.append(peer.buffer.data(), std::size_t(n));
        }
        std::string answer = "HTTP/1.1 200 OK\r\n";
        if (head.compare(0, 4, "GET ") == 0) {
            // In "GET /1000/1" the number starts at index 5, and atoll stops at the next slash.
            const std::int64_t total = std::atoll(head.c_str() + 5);
            std::int64_t first = 0, last = total - 1;
            const std::string range = field(head, "Range");
            if (const char* bytes = std::strstr(range.c_str(), "bytes=")) {
                char* dash = nullptr;
                // With a total of 1000, "bytes=100-199" gives first 100, last 199 and a length of
                // 100. "bytes=100-" leaves last at 999, and a larger end is cut to 999.
                first = std::strtoll(bytes + 6, &dash, 10);
                if (dash[1] >= '0' && dash[1] <= '9') last = std::min<std::int64_t>(last, std::atoll(dash + 1));
                answer = "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes " + std::to_string(first) + "-" +
                         std::to_string(last) + "/" + std::to_string(total) + "\r\n";
            }
            answer += "Accept-Ranges: bytes\r\nContent-Length: " + std::to_string(last - first + 1) + "\r\n\r\n";
            head.erase(0, end + 4);
            if (!peer.write(answer.data(), std::int64_t(answer.size())) || !sendBody(peer, first, last - first + 1))
                return;
        } else {
            // Body bytes may have come along with the head. With 1000 announced, 500 bytes in head
            // and end at 196, 300 are here and 700 are missing.
            std::int64_t missing =
                std::atoll(field(head, "Content-Length").c_str()) - std::int64_t(head.size() - end - 4);
            // A client that sends Expect may hold back the body until this arrives, so it goes out
            // before the reading.
            if (!field(head, "Expect").empty() && !peer.write("HTTP/1.1 100 Continue\r\n\r\n", 25)) return;
            while (missing > 0) {
                const long n = peer.read();
                if (n <= 0) return;
                missing -= n;
            }
            head.clear();
            answer += "Content-Length: 0\r\n\r\n";
            if (!peer.write(answer.data(), std::int64_t(answer.size()))) return;
        }
    }
}

// Byte n of a download is byte n % PatternSize of the pattern, so a range has the same bytes as
// that part of the whole.
bool LoopServer::sendBody(Peer& peer, std::int64_t from, std::int64_t size) {
    while (size > 0) {
        off_t offset = from % PatternSize;
        std::int64_t count = std::min(size, PatternSize - offset);
        if (peer.ssl) {
            if (!peer.write(patternBytes + offset, count)) return false;
        } else {
            // sendfile may send less than asked, so count becomes what was sent and the loop goes
            // on from there. A 0 must end it, or it would run forever.
            count = ::sendfile(peer.socket, patternFile, &offset, std::size_t(count));
            if (count <= 0) return false;
        }
        from += count;
        size -= count;
    }
    return true;
}
