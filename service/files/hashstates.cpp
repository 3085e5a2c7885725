// Only OpenSSL's old hash functions show the state of a hash. They are deprecated, so the warnings are switched off.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "service/files/hashstates.h"

#include <openssl/sha.h>

#include <algorithm>
#include <vector>

namespace cloudservice {
namespace {

struct Sha1 {
    SHA_CTX context;
    Sha1() { SHA1_Init(&context); }
    void add(const char* data, qint64 size) { SHA1_Update(&context, data, size_t(size)); }
    QVector<quint32> state() const { return {context.h0, context.h1, context.h2, context.h3, context.h4}; }
    // Ends the hash. SHA1_Final() pads the data inside the context itself, so add() and state()
    // must not be called after it.
    QByteArray result() {
        QByteArray bytes(SHA_DIGEST_LENGTH, Qt::Uninitialized);
        SHA1_Final(reinterpret_cast<unsigned char*>(bytes.data()), &context);
        return bytes;
    }
};

struct Sha256 {
    SHA256_CTX context;
    Sha256() { SHA256_Init(&context); }
    void add(const char* data, qint64 size) { SHA256_Update(&context, data, size_t(size)); }
    QVector<quint32> state() const { return QVector<quint32>(context.h, context.h + 8); }
    QByteArray result() {
        QByteArray bytes(SHA256_DIGEST_LENGTH, Qt::Uninitialized);
        SHA256_Final(reinterpret_cast<unsigned char*>(bytes.data()), &context);
        return bytes;
    }
};

// Hashes the content in blocks of at most 1 MiB and compares the inner state with the client's at
// each offset in `states`. This relies on QMap, which yields the offsets in ascending order.
template <class Hash>
QByteArray run(const Content& content, const HashStates& states) {
    Hash hash;
    const auto source = content.reader();
    std::vector<char> block(size_t(std::min<qint64>(content.size(), 1 << 20)));
    auto next = states.begin();
    for (qint64 at = 0; at < content.size();) {
        if (next != states.end() && next.key() == at) {
            if (next.value() != hash.state()) return {};
            ++next;
        }
        // A read ends at the next offset, because the state must be compared before later bytes go
        // in. With 3 MiB and a state at 1.5 MiB, the reads are 1, 0.5, 1 and 0.5 MiB.
        const qint64 stop = next == states.end() ? content.size() : std::min(content.size(), next.key());
        const qint64 size = std::min(stop - at, qint64(block.size()));
        if (!source->read(at, block.data(), size)) return {};
        hash.add(block.data(), size);
        at += size;
    }
    // A state at or beyond the content's end is never reached, so it is left over here and counts
    // as wrong.
    return next == states.end() ? hash.result().toHex().toUpper() : QByteArray();
}

}  // namespace

QByteArray hashWithStates(const Content& content, Digest kind, const HashStates& states) {
    return kind == Digest::Sha1 ? run<Sha1>(content, states) : run<Sha256>(content, states);
}

}  // namespace cloudservice
