#pragma once
// Encrypts logins and passwords for the service with AES. The AES key is sent with them, encrypted with the service's
// public RSA key. The encrypted texts are Base64. If the encryption fails, the result is empty.
//
// Any thread may use this class.
#include <QString>

#include "base/api.h"

class CLOUD_API EncryptionKit {
public:
    // The number in each name is the length of the AES key in bits. ECB encrypts each block by itself. CBC chains the
    // blocks and needs an initialization vector (`iv`).
    enum AES_Mode { Ecb128 = 0, Ecb192 = 1, Ecb256 = 2, Cbc128 = 3, Cbc192 = 4, Cbc256 = 5 };

    // Changes the public RSA key from the service's form into the PEM text that public_encrypt_rsa() needs. The service
    // sends Base64, with or without the "BEGIN" and "END" lines. If that isn't a valid key, `key` becomes empty. The
    // second parameter is ignored.
    void makeNetKey(QString& key, int = 1) const;

    // Returns 0, or 1 on failure, for example if the text is too long for the RSA key.
    int public_encrypt_rsa(const QString& text, const QString& key, QString& out) const;

    int aes_encrypt(int mode, const QString& text, QString& out, const QString& key, const QString& iv = {}) const;
};
