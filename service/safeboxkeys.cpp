#include "service/safeboxkeys.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <QStringList>
#include <memory>

namespace cloudservice {
namespace {

// One for the whole process: making it takes a while.
EVP_PKEY* keyPair() {
    static const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> pair(EVP_RSA_gen(2048), EVP_PKEY_free);
    return pair.get();
}

const unsigned char* bytes(const QByteArray& array) {
    return reinterpret_cast<const unsigned char*>(array.constData());
}
unsigned char* bytes(QByteArray& array) {
    return reinterpret_cast<unsigned char*>(array.data());
}

QByteArray decryptKey(const QByteArray& encrypted) {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(keyPair(), nullptr), EVP_PKEY_CTX_free);
    size_t size = size_t(EVP_PKEY_get_size(keyPair()));
    QByteArray key(int(size), '\0');
    const bool done =
        EVP_PKEY_decrypt_init(context.get()) > 0 &&
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) > 0 &&
        EVP_PKEY_decrypt(context.get(), bytes(key), &size, bytes(encrypted), size_t(encrypted.size())) > 0;
    return done ? key.left(int(size)) : QByteArray();
}

QByteArray decryptText(const QByteArray& encrypted, const QByteArray& key, const QByteArray& vector) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    QByteArray text(encrypted.size() + EVP_MAX_BLOCK_LENGTH, '\0');
    int first = 0, last = 0;
    const bool done =
        EVP_DecryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, bytes(key), bytes(vector)) > 0 &&
        EVP_DecryptUpdate(context.get(), bytes(text), &first, bytes(encrypted), encrypted.size()) > 0 &&
        EVP_DecryptFinal_ex(context.get(), bytes(text) + first, &last) > 0;
    return done ? text.left(first + last) : QByteArray();
}

}  // namespace

QString SafeBoxKeys::publicKey() {
    unsigned char* der = nullptr;
    const int size = i2d_PUBKEY(keyPair(), &der);
    const QByteArray copy(reinterpret_cast<const char*>(der), size);
    OPENSSL_free(der);
    return QString::fromLatin1(copy.toBase64());
}

std::optional<QString> SafeBoxKeys::password(const QString& sent) const {
    const QStringList parts = sent.split("::");
    if (parts.size() != 2) return {};
    if (decryptKey(QByteArray::fromBase64(parts[1].toLatin1())) != key) return {};
    const QByteArray text = decryptText(QByteArray::fromBase64(parts[0].toLatin1()), key, vector);
    return text.isEmpty() ? std::nullopt : std::optional(QString::fromUtf8(text));
}

}  // namespace cloudservice
