#pragma once
// Encrypts a sign-in for the service: the message with AES, the AES key with the service's public RSA key.
// All texts out are Base64; one that couldn't be made is empty, never what went in. Stateless: any thread may
// use it.
#include <QString>

#include "base/api.h"

class CLOUD_API EncryptionKit {
public:
    // Without a vector blocks stand for themselves (ECB), with one they are chained (CBC); the number is the
    // key's length in bits.
    enum AES_Mode { Ecb128 = 0, Ecb192 = 1, Ecb256 = 2, Cbc128 = 3, Cbc192 = 4, Cbc256 = 5 };

    // From the key as the service sends it, Base64 with or without its frame, to the form that
    // public_encrypt_rsa takes. Empty when it is no key.
    void makeNetKey(QString& key, int = 1) const;

    // 0 on success. A text longer than the key allows is refused.
    int public_encrypt_rsa(const QString& text, const QString& key, QString& out) const;

    int aes_encrypt(int mode, const QString& text, QString& out, const QString& key, const QString& iv = {}) const;
};
