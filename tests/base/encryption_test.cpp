/*
 * Encrypts with the program's own AES and RSA code and decrypts the results through OpenSSL, so a
 * mistake that a matching decryption would cancel out still shows. The AES tests share one
 * decrypting helper, while the RSA test makes its own key pair. Refused input must give a nonzero
 * code, but the output rule differs: QAESEncryption leaves it as it was, EncryptionKit empties it.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "base/crypto/encryptionkit.h"
#include "base/crypto/qaesencryption.h"

namespace {
QByteArray decrypted(const EVP_CIPHER* cipher, const QByteArray& in, const QByteArray& key, const QByteArray& iv) {
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    // One spare block, because EVP_DecryptUpdate may need room for up to a block more than its
    // input.
    QByteArray out(in.size() + 16, '\0');
    auto* target = reinterpret_cast<unsigned char*>(out.data());
    const auto bytes = [](const QByteArray& text) { return reinterpret_cast<const unsigned char*>(text.constData()); };
    int most = 0, last = 0;
    EXPECT_TRUE(EVP_DecryptInit_ex2(context, cipher, bytes(key), bytes(iv), nullptr));
    EXPECT_TRUE(EVP_DecryptUpdate(context, target, &most, bytes(in), in.size()));
    // Checks and strips the padding, writing behind what the update produced. For 5 plain bytes
    // the update yields 0 and this call 5.
    EXPECT_TRUE(EVP_DecryptFinal_ex(context, target + most, &last)) << "padding";
    EVP_CIPHER_CTX_free(context);
    return out.left(most + last);
}
}  // namespace

TEST(Encryption, AesCbcIsReadByOthers) {
    const QByteArray iv = "0123456789abcdef";
    // 0 and 16 sit on block edges, where padding adds a whole block (16 and 32 bytes); 5 and 100
    // are filled up to 16 and 112.
    for (const int length : {0, 5, 16, 100}) {
        const QByteArray plain(length, 'p');
        QByteArray cipher;
        ASSERT_EQ(QAESEncryption::aes_cbc_ecrypt(plain, "Key-of-16-bytes!", iv, cipher), 0);
        EXPECT_EQ(decrypted(EVP_aes_128_cbc(), cipher, "Key-of-16-bytes!", iv), plain);
    }
    QByteArray untouched = "before";
    EXPECT_EQ(QAESEncryption::aes_cbc_ecrypt("x", "short", iv, untouched), QAESEncryption::KeyRefused);
    EXPECT_EQ(QAESEncryption::aes_cbc_ecrypt("x", "Key-of-16-bytes!", "short", untouched),
              QAESEncryption::VectorRefused);
    EXPECT_EQ(untouched, "before");
}

TEST(Encryption, KitEncryptsSignInsAndNeverGivesThePlainText) {
    const EncryptionKit kit;
    // 15 characters but 19 UTF-8 bytes, so a length counted in characters would cut the message.
    const QString message = QString::fromUtf8("{\"dycPwd\":\"密码\"}"), key16 = "Key-of-16-bytes!",
                  key32 = key16 + key16;
    QString out;
    ASSERT_EQ(kit.aes_encrypt(EncryptionKit::Ecb128, message, out, key16), 0);
    EXPECT_EQ(decrypted(EVP_aes_128_ecb(), QByteArray::fromBase64(out.toLatin1()), key16.toLatin1(), ""),
              message.toUtf8());
    ASSERT_EQ(kit.aes_encrypt(EncryptionKit::Cbc256, message, out, key32, "0123456789abcdef"), 0);
    EXPECT_EQ(
        decrypted(EVP_aes_256_cbc(), QByteArray::fromBase64(out.toLatin1()), key32.toLatin1(), "0123456789abcdef"),
        message.toUtf8());
    for (const auto& [mode, key, iv] :
         {std::tuple(0, key32, QString()), {5, key16, "0123456789abcdef"}, {5, key32, ""}, {7, key16, ""}}) {
        // Starting from the message proves that a refused call clears it.
        out = message;
        EXPECT_NE(kit.aes_encrypt(mode, message, out, key, iv), 0);
        EXPECT_EQ(out, "");
    }
}

TEST(Encryption, RsaTakesTheServicesKeyText) {
    const EncryptionKit kit;
    EVP_PKEY* pair = EVP_RSA_gen(1024);
    unsigned char* der = nullptr;
    // With a null der, OpenSSL allocates the buffer, which the caller must free.
    const int size = i2d_PUBKEY(pair, &der);
    const QString bare = QByteArray(reinterpret_cast<char*>(der), size).toBase64();
    OPENSSL_free(der);
    // A copy, since makeNetKey rewrites its argument.
    for (QString key : {bare, "-----BEGIN PUBLIC KEY-----\r\n" + bare + "\r\n-----END PUBLIC KEY-----"}) {
        kit.makeNetKey(key);
        QString out;
        ASSERT_EQ(kit.public_encrypt_rsa("Key-of-16-bytes!", key, out), 0);
        const QByteArray cipher = QByteArray::fromBase64(out.toLatin1());
        EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(pair, nullptr);
        unsigned char plain[128];
        // Goes in as the buffer's size, 128 bytes for a 1024-bit key, and comes back as the plain
        // length.
        size_t length = sizeof plain;
        EVP_PKEY_decrypt_init(context);
        EXPECT_GT(EVP_PKEY_decrypt(context, plain, &length, reinterpret_cast<const unsigned char*>(cipher.constData()),
                                   static_cast<size_t>(cipher.size())),
                  0);
        EXPECT_EQ(QByteArray(reinterpret_cast<char*>(plain), static_cast<int>(length)), "Key-of-16-bytes!");
        EVP_PKEY_CTX_free(context);

        // 200 bytes cannot fit a 128-byte modulus.
        EXPECT_NE(kit.public_encrypt_rsa(QString(200, 'x'), key, out), 0);
        EXPECT_EQ(out, "");
    }
    EVP_PKEY_free(pair);
    // Text without a key becomes empty, and encrypting with that must fail too.
    QString none = "no key", out = "before";
    kit.makeNetKey(none);
    EXPECT_EQ(none, "");
    EXPECT_NE(kit.public_encrypt_rsa("x", none, out), 0);
    EXPECT_EQ(out, "");
}
