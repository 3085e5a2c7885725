// words() reads the inner state of a digest. Only the older, deprecated interface of libcrypto shows that state, so
// this file uses it.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "base/files/chainedhash.h"

#include <openssl/md5.h>
#include <openssl/sha.h>

#include <variant>

// Computes a SHA-1, SHA-256 or MD5 digest piece by piece and can show its state words along the
// way. The constructor puts the matching libcrypto context into the variant, and from then on
// std::visit() picks the functions by the type held there. Data goes in through add(), and
// finish() comes last, because it pads and closes the context.
struct ChainedHash::State {
    std::variant<SHA256_CTX, SHA_CTX, MD5_CTX> context;
};

namespace {
struct Adder {
    const char* data;
    size_t size;
    void operator()(SHA_CTX& context) const { SHA1_Update(&context, data, size); }
    void operator()(SHA256_CTX& context) const { SHA256_Update(&context, data, size); }
    void operator()(MD5_CTX& context) const { MD5_Update(&context, data, size); }
};

struct Finisher {
    QByteArray operator()(SHA_CTX& context) const { return result(SHA1_Final, context, SHA_DIGEST_LENGTH); }
    QByteArray operator()(SHA256_CTX& context) const { return result(SHA256_Final, context, SHA256_DIGEST_LENGTH); }
    QByteArray operator()(MD5_CTX& context) const { return result(MD5_Final, context, MD5_DIGEST_LENGTH); }

    template <class Context>
    static QByteArray result(int (*final)(unsigned char*, Context*), Context& context, int size) {
        // The final function writes the whole digest without checking the buffer, so `size` must
        // be the algorithm's full length, such as 20 bytes for SHA-1.
        QByteArray digest(size, '\0');
        final(reinterpret_cast<unsigned char*>(digest.data()), &context);
        return digest;
    }
};

struct WordReader {
    ChainedHash::Words operator()(const SHA_CTX& c) const { return {c.h0, c.h1, c.h2, c.h3, c.h4}; }
    ChainedHash::Words operator()(const SHA256_CTX& c) const {
        return {c.h[0], c.h[1], c.h[2], c.h[3], c.h[4], c.h[5], c.h[6], c.h[7]};
    }
    ChainedHash::Words operator()(const MD5_CTX&) const { return {}; }
};
}  // namespace

ChainedHash::ChainedHash(QCryptographicHash::Algorithm algorithm) : m_state(std::make_unique<State>()) {
    // Release builds drop this assertion, and the last branch below takes every other algorithm as
    // SHA-256, so callers must ask supports() first.
    Q_ASSERT(supports(algorithm));
    if (algorithm == QCryptographicHash::Sha1)
        SHA1_Init(&m_state->context.emplace<SHA_CTX>());
    else if (algorithm == QCryptographicHash::Md5)
        MD5_Init(&m_state->context.emplace<MD5_CTX>());
    else
        SHA256_Init(&m_state->context.emplace<SHA256_CTX>());
}

// Defined here because unique_ptr can delete State only where that type is complete.
ChainedHash::~ChainedHash() = default;

bool ChainedHash::supports(QCryptographicHash::Algorithm algorithm) {
    return algorithm == QCryptographicHash::Sha1 || algorithm == QCryptographicHash::Sha256 ||
           algorithm == QCryptographicHash::Md5;
}

// A negative size would turn into a huge size_t.
void ChainedHash::add(const char* data, qint64 size) {
    std::visit(Adder{data, static_cast<size_t>(size)}, m_state->context);
}

// Covers complete 64-byte blocks only: after 100 bytes, the words reflect the first 64, and 36
// wait in the context.
ChainedHash::Words ChainedHash::words() const { return std::visit(WordReader{}, m_state->context); }

QString ChainedHash::finish() {
    return QString::fromLatin1(std::visit(Finisher{}, m_state->context).toHex().toUpper());
}
