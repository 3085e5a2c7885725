#pragma once
// Computes a SHA-1, SHA-256 or MD5 digest step by step. Between two blocks, words() returns the inner state of SHA-1
// and SHA-256.
//
// An upload in parts sends this state with each part but the first, so that the service can check each part by itself.
// An object belongs to one thread at a time.
#include <QCryptographicHash>
#include <QString>
#include <array>
#include <memory>

#include "base/api.h"

class CLOUD_API ChainedHash {
public:
    using Words = std::array<quint32, 8>;  // the inner state; SHA-1 uses five of the words; for MD5, all are 0
    static constexpr qint64 BlockSize = 64;

    explicit ChainedHash(QCryptographicHash::Algorithm algorithm);  // SHA-1, SHA-256 or MD5
    ~ChainedHash();
    Q_DISABLE_COPY(ChainedHash)

    static bool supports(QCryptographicHash::Algorithm algorithm);

    void add(const char* data, qint64 size);
    Words words() const;  // correct only if the number of bytes so far is a multiple of BlockSize
    QString finish();     // returns the digest as upper-case hexadecimal; the object can't be used afterwards

private:
    struct State;
    std::unique_ptr<State> m_state;
};
