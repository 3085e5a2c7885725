#pragma once
// The service's side of what clients encrypt for it.
#include <openssl/evp.h>

#include <QByteArray>
#include <memory>
#include <mutex>

namespace cloudservice {

// Both are empty for anything that wasn't made with this key.
QByteArray decryptBlocks(const QByteArray& cipher, const QByteArray& key);   // AES-128, each block for itself
QByteArray decryptChained(const QByteArray& cipher, const QByteArray& key);  // behind its vector

// An RSA key pair, made when somebody first asks for it. Thread-safe.
class KeyPair {
public:
    QByteArray publicKey();  // Base64 without frame
    QByteArray decrypt(const QByteArray& cipher);

private:
    EVP_PKEY* pair();

    std::mutex mutex;  // guards made
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> made{nullptr, &EVP_PKEY_free};
};

}  // namespace cloudservice
