/*
 * Decrypts AES texts through OpenSSL's EVP functions and keeps the RSA pair of the process. The
 * key's length and the presence of a vector select the AES cipher, and a text that carries its
 * vector in front is split first and then goes the same way. publicKey() hands out the public half
 * of the pair whose private half decryptByPrivateKey() uses, so both have to get it from
 * keyPair().
 */
#include "service/crypto.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <memory>

namespace cloudservice {
namespace {

constexpr int Block = 16;

const unsigned char* bytes(const QByteArray& text) { return reinterpret_cast<const unsigned char*>(text.constData()); }
unsigned char* bytes(QByteArray& text) { return reinterpret_cast<unsigned char*>(text.data()); }

const EVP_CIPHER* cipherFor(int keySize, bool isChained) {
    if (keySize == 32) return isChained ? EVP_aes_256_cbc() : EVP_aes_256_ecb();
    if (keySize == 16) return isChained ? EVP_aes_128_cbc() : EVP_aes_128_ecb();
    return nullptr;
}

// The pair is made by the first call. C++ runs the initializer of a local static once, even if
// several threads arrive together. The static owns the pair, so callers must not free it.
EVP_PKEY* keyPair() {
    static const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> pair(EVP_RSA_gen(2048), EVP_PKEY_free);
    return pair.get();
}

}  // namespace

QByteArray decrypt(const QByteArray& cipher, const QByteArray& key, const QByteArray& vector) {
    const EVP_CIPHER* kind = cipherFor(key.size(), !vector.isEmpty());
    // OpenSSL gets only a pointer to the vector and reads 16 bytes from it, so a vector of another
    // length has to be refused here.
    if (!kind || cipher.isEmpty() || (!vector.isEmpty() && vector.size() != Block)) return {};
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    // EVP_DecryptUpdate() may need up to one block more than the input. It also holds back the
    // last block until the padding is checked: 20 bytes encrypted as 32 come out as 16 from the
    // update and 4 from the final call.
    QByteArray plain(cipher.size() + Block, '\0');
    int most = 0, last = 0;
    if (!EVP_DecryptInit_ex(context.get(), kind, nullptr, bytes(key), bytes(vector)) ||
        !EVP_DecryptUpdate(context.get(), bytes(plain), &most, bytes(cipher), cipher.size()) ||
        !EVP_DecryptFinal_ex(context.get(), bytes(plain) + most, &last))
        return {};
    plain.truncate(most + last);
    return plain;
}

QByteArray decryptBehindVector(const QByteArray& text, const QByteArray& key) {
    // With 16 bytes or fewer nothing is left behind the vector, and decrypt() returns null for the
    // empty cipher.
    return decrypt(text.mid(Block), key, text.left(Block));
}

QByteArray publicKey() {
    unsigned char* der = nullptr;
    // Because der is null, i2d_PUBKEY() allocates the buffer itself. The QByteArray copies it, so
    // it can be freed before the return.
    const int size = i2d_PUBKEY(keyPair(), &der);
    const QByteArray key(reinterpret_cast<const char*>(der), size);
    OPENSSL_free(der);
    return key.toBase64();
}

QByteArray decryptByPrivateKey(const QByteArray& cipher) {
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(keyPair(), nullptr),
                                                                              EVP_PKEY_CTX_free);
    QByteArray plain(EVP_PKEY_get_size(keyPair()), '\0');
    // Goes in as the room in the buffer, 256 bytes for a 2048-bit key, and comes back as the
    // length of the plain text.
    auto size = static_cast<size_t>(plain.size());
    if (EVP_PKEY_decrypt_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
        EVP_PKEY_decrypt(context.get(), bytes(plain), &size, bytes(cipher), static_cast<size_t>(cipher.size())) <= 0)
        return {};
    plain.truncate(static_cast<int>(size));
    return plain;
}

}  // namespace cloudservice
