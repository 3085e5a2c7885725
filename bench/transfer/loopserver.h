#pragma once
// The file server that every contestant talks to: HTTP/1.1 on loopback, plain and TLS, kept connections.
//
// GET /BYTES/anything answers that many bytes of a fixed pattern, or the range asked for; PUT and POST read
// the body away and answer 200. It does as little as a server can, so that the clients make the difference.
// One thread a connection; everything ends with the object.
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

struct ssl_ctx_st;
struct ssl_st;

class LoopServer {
public:
    explicit LoopServer(const std::string& caFile);  // writes its certificate there
    ~LoopServer();

    int plainPort() const { return plain.port; }
    int tlsPort() const { return tls.port; }

    // What a download has to hold.
    static constexpr std::int64_t PatternSize = 64 << 20;
    const char* pattern() const { return patternBytes; }

private:
    struct Listener {
        int socket = -1;
        int port = 0;
        std::thread thread;
    };
    struct Peer;
    Listener listenOn(bool secure);
    void accept(int socket, bool secure);
    void serve(int socket, bool secure);
    bool sendBody(Peer& peer, std::int64_t from, std::int64_t size);

    ssl_ctx_st* context = nullptr;
    int patternFile = -1;
    char* patternBytes = nullptr;
    std::atomic<bool> ending{false};
    std::mutex mutex;  // guards connections and threads
    std::vector<int> connections;
    std::vector<std::thread> threads;
    Listener plain, tls;
};
