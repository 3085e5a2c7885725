#include "base/crypto/encryptionkit.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <QRegularExpression>
#include <memory>

#include "base/crypto/qaesencryption.h"

namespace {
constexpr int Failed = 1;
constexpr int LineLength = 64;

template <class T, void (*Free)(T*)>
struct Freer {
    void operator()(T* object) const { Free(object); }
};
using Key = std::unique_ptr<EVP_PKEY, Freer<EVP_PKEY, EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Freer<EVP_PKEY_CTX, EVP_PKEY_CTX_free>>;

Key readPublicKey(const QByteArray& pem) {
    const std::unique_ptr<BIO, int (*)(BIO*)> source(BIO_new_mem_buf(pem.constData(), pem.size()), &BIO_free);
    return Key(source ? PEM_read_bio_PUBKEY(source.get(), nullptr, nullptr, nullptr) : nullptr);
}
}  // namespace

void EncryptionKit::makeNetKey(QString& key, int) const {
    static const QRegularExpression frameAndSpace("-----[^-]*-----|\\s");
    const QString bare = QString(key).remove(frameAndSpace);
    QString framed = "-----BEGIN PUBLIC KEY-----\n";
    for (int i = 0; i < bare.size(); i += LineLength) framed += bare.mid(i, LineLength) + "\n";
    framed += "-----END PUBLIC KEY-----\n";
    key = readPublicKey(framed.toLatin1()) ? framed : QString();
}

int EncryptionKit::public_encrypt_rsa(const QString& text, const QString& key, QString& out) const {
    out.clear();
    const Key publicKey = readPublicKey(key.toLatin1());
    const KeyContext context(publicKey ? EVP_PKEY_CTX_new(publicKey.get(), nullptr) : nullptr);
    const QByteArray plain = text.toUtf8();
    const auto* source = reinterpret_cast<const unsigned char*>(plain.constData());
    const auto size = static_cast<size_t>(plain.size());
    size_t room = 0;
    if (!context || EVP_PKEY_encrypt_init(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
        EVP_PKEY_encrypt(context.get(), nullptr, &room, source, size) <= 0)
        return Failed;
    QByteArray cipher(static_cast<int>(room), '\0');
    if (EVP_PKEY_encrypt(context.get(), reinterpret_cast<unsigned char*>(cipher.data()), &room, source, size) <= 0)
        return Failed;
    out = QString::fromLatin1(cipher.left(static_cast<int>(room)).toBase64());
    return 0;
}

int EncryptionKit::aes_encrypt(int mode, const QString& text, QString& out, const QString& key,
                               const QString& iv) const {
    out.clear();
    const QByteArray keyBytes = key.toUtf8();
    if (mode < Ecb128 || mode > Cbc256 || keyBytes.size() != 16 + 8 * (mode % 3)) return QAESEncryption::KeyRefused;
    QByteArray cipher;
    const int error = mode < Cbc128 ? QAESEncryption::aes_ecb_ecrypt(text.toUtf8(), keyBytes, cipher)
                                    : QAESEncryption::aes_cbc_ecrypt(text.toUtf8(), keyBytes, iv.toUtf8(), cipher);
    if (error == QAESEncryption::None) out = QString::fromLatin1(cipher.toBase64());
    return error;
}
