#pragma once
// AES with the last block filled up as PKCS #7 says. The key's length, 16, 24 or 32 bytes, chooses the
// strength. Stateless: any thread may call it.
#include <QByteArray>

#include "base/api.h"

class CLOUD_API QAESEncryption {
public:
    enum Error { None = 0, KeyRefused = 1, VectorRefused = 2, CipherFailed = 3 };

    // The first 16 bytes of iv are used; a shorter one is refused. out is untouched unless the result is
    // None.
    static int aes_cbc_ecrypt(const QByteArray& in, const QByteArray& key, const QByteArray& iv, QByteArray& out);
    static int aes_ecb_ecrypt(const QByteArray& in, const QByteArray& key, QByteArray& out);
};
