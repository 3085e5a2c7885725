#pragma once
// A running SHA-1, SHA-256 or MD5 whose inner state can be read between two blocks.
//
// The upload of a file in parts sends that state with each part, so that the service can check every part by
// itself. An object belongs to one thread at a time.
#include <QCryptographicHash>
#include <QString>
#include <array>
#include <memory>

#include "base/api.h"

class CLOUD_API ChainedHash {
public:
    using Words = std::array<quint32, 8>;  // SHA-1 fills five of them, MD5 none
    static constexpr qint64 BlockSize = 64;

    explicit ChainedHash(QCryptographicHash::Algorithm algorithm);  // one of the three named above
    ~ChainedHash();
    Q_DISABLE_COPY(ChainedHash)

    static bool supports(QCryptographicHash::Algorithm algorithm);

    void add(const char* data, qint64 size);
    Words words() const;  // whole only when the bytes so far are a multiple of BlockSize
    QString finish();     // upper-case hexadecimal; ends the object's work

private:
    struct State;
    std::unique_ptr<State> state;
};
