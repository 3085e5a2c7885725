/*
 * Both public functions choose an OpenSSL cipher by key length and pass it to one shared helper,
 * which runs the init, update and final steps in a context of its own.
 */
#include "base/crypto/qaesencryption.h"

#include <openssl/evp.h>

#include <memory>

namespace {
constexpr int BlockSize = 16;

const unsigned char* bytes(const QByteArray& text) { return reinterpret_cast<const unsigned char*>(text.constData()); }

int encrypt(const EVP_CIPHER* cipher, const QByteArray& in, const QByteArray& key, const unsigned char* iv,
            QByteArray& out) {
    if (!cipher) return QAESEncryption::KeyRefused;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  &EVP_CIPHER_CTX_free);
    // Padding adds 1 to 16 bytes, so one extra block is enough: 5 bytes become 16, and 16 become
    // 32.
    QByteArray result(in.size() + BlockSize, '\0');
    auto* target = reinterpret_cast<unsigned char*>(result.data());
    int most = 0, last = 0;
    if (!context || !EVP_EncryptInit_ex2(context.get(), cipher, bytes(key), iv, nullptr) ||
        !EVP_EncryptUpdate(context.get(), target, &most, bytes(in), in.size()) ||
        !EVP_EncryptFinal_ex(context.get(), target + most, &last))
        return QAESEncryption::CipherFailed;
    // For 5 bytes, most is 0 and last is 16, so 16 of the 21 bytes stay.
    result.truncate(most + last);
    out = result;
    return QAESEncryption::None;
}

// Null for other sizes makes encrypt() stop before OpenSSL, which isn't told the key's length,
// reads it.
const EVP_CIPHER* byKeySize(int size, const EVP_CIPHER* with16, const EVP_CIPHER* with24, const EVP_CIPHER* with32) {
    return size == 16 ? with16 : size == 24 ? with24 : size == 32 ? with32 : nullptr;
}
}  // namespace

int QAESEncryption::aes_cbc_ecrypt(const QByteArray& in, const QByteArray& key, const QByteArray& iv, QByteArray& out) {
    // OpenSSL gets only a pointer and would read past a shorter vector.
    if (iv.size() < BlockSize) return VectorRefused;
    return encrypt(byKeySize(key.size(), EVP_aes_128_cbc(), EVP_aes_192_cbc(), EVP_aes_256_cbc()), in, key, bytes(iv),
                   out);
}

int QAESEncryption::aes_ecb_ecrypt(const QByteArray& in, const QByteArray& key, QByteArray& out) {
    // ECB uses no vector, hence the null.
    return encrypt(byKeySize(key.size(), EVP_aes_128_ecb(), EVP_aes_192_ecb(), EVP_aes_256_ecb()), in, key, nullptr,
                   out);
}
