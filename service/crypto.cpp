#include "service/crypto.h"

#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace cloudservice {

static const unsigned char* bytes(const QByteArray& text) {
    return reinterpret_cast<const unsigned char*>(text.constData());
}
static unsigned char* bytes(QByteArray& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

static QByteArray decrypt(const EVP_CIPHER* cipher, const QByteArray& text, const QByteArray& key,
                          const QByteArray& vector) {
    constexpr int KeyLength = 16;
    if (key.size() != KeyLength || text.isEmpty()) return {};
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  &EVP_CIPHER_CTX_free);
    QByteArray plain(text.size() + KeyLength, '\0');
    int most = 0, last = 0;
    if (!EVP_DecryptInit_ex(context.get(), cipher, nullptr, bytes(key),
                            vector.isEmpty() ? nullptr : bytes(vector)) ||
        !EVP_DecryptUpdate(context.get(), bytes(plain), &most, bytes(text), text.size()) ||
        !EVP_DecryptFinal_ex(context.get(), bytes(plain) + most, &last))
        return {};
    return plain.left(most + last);
}

QByteArray decryptBlocks(const QByteArray& cipher, const QByteArray& key) {
    return decrypt(EVP_aes_128_ecb(), cipher, key, {});
}

QByteArray decryptChained(const QByteArray& cipher, const QByteArray& key) {
    constexpr int VectorLength = 16;
    if (cipher.size() <= VectorLength) return {};
    return decrypt(EVP_aes_128_cbc(), cipher.mid(VectorLength), key, cipher.left(VectorLength));
}

EVP_PKEY* KeyPair::pair() {
    std::lock_guard lock(mutex);
    if (!made) made.reset(EVP_RSA_gen(2048));
    return made.get();
}

QByteArray KeyPair::publicKey() {
    unsigned char* der = nullptr;
    const int size = i2d_PUBKEY(pair(), &der);
    const QByteArray key(reinterpret_cast<const char*>(der), size);
    OPENSSL_free(der);
    return key.toBase64();
}

QByteArray KeyPair::decrypt(const QByteArray& cipher) {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new(pair(), nullptr), &EVP_PKEY_CTX_free);
    size_t size = 0;
    const auto length = static_cast<size_t>(cipher.size());
    if (EVP_PKEY_decrypt_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
        EVP_PKEY_decrypt(context.get(), nullptr, &size, bytes(cipher), length) <= 0)
        return {};
    QByteArray plain(static_cast<int>(size), '\0');
    if (EVP_PKEY_decrypt(context.get(), bytes(plain), &size, bytes(cipher), length) <= 0) return {};
    return plain.left(static_cast<int>(size));
}

}  // namespace cloudservice
