#pragma once
// Encrypts with AES and PKCS #7 padding. A `key` of 16, 24 or 32 bytes chooses AES-128, AES-192 or AES-256. Any thread
// may call these functions.
#include <QByteArray>

#include "base/api.h"

class CLOUD_API QAESEncryption {
public:
    enum Error { None = 0, KeyRefused = 1, VectorRefused = 2, CipherFailed = 3 };

    // Both functions return None, or an error: then `out` stays as it was. Only the first 16 bytes of `iv` are used; a
    // shorter one is refused.
    static int aes_cbc_ecrypt(const QByteArray& in, const QByteArray& key, const QByteArray& iv, QByteArray& out);
    static int aes_ecb_ecrypt(const QByteArray& in, const QByteArray& key, QByteArray& out);
};
