#include "net/signature.h"

#include <QDateTime>

#include "account/accountnetconfig.h"
#include "base/crypto/qaesencryption.h"
#include "base/log.h"

namespace net {

QString hexDigest(const QString& text, QCryptographicHash::Algorithm algorithm) {
    return QString::fromLatin1(QCryptographicHash::hash(text.toUtf8(), algorithm).toHex());
}

QMap<QString, QString> signedHeaders(const QString& clientId, const QString& clientKey, const char* digitsOfId) {
    constexpr int IdLength = 32;
    const QString time = QString::number(QDateTime::currentMSecsSinceEpoch());
    const QString id = randomText(IdLength, digitsOfId);
    const QString text =
        QStringLiteral("clientId=%1&clientKey=%2&msgId=%3&timeStamp=%4&version=1.1").arg(clientId, clientKey, id, time);
    return {{"Content-Type", "application/json;UTF-8"},
            {"Accept", "application/json"},
            {"clientId", clientId},
            {"msgId", id},
            {"timeStamp", time},
            {"version", "1.1"},
            {"signature", hexDigest(text, QCryptographicHash::Sha256)}};
}

QString logSignature(const QMap<QString, QString>& params, const QString& key, const QString& nonce,
                     WithoutParams rule) {
    const QString time = QString::number(QDateTime::currentMSecsSinceEpoch());
    QString signature;
    if (!params.isEmpty() || rule == WithoutParams::Digest) {
        QStringList pairs;
        for (auto it = params.begin(); it != params.end(); ++it) {
            if (!it.value().isEmpty()) pairs << it.key() + "=" + it.value();
        }
        const QString inner = hexDigest(time + ":" + nonce + ":" + key, QCryptographicHash::Md5);
        signature = hexDigest(pairs.join("&") + "&key=" + inner, QCryptographicHash::Md5).toUpper();
    }
    return QStringList{"", time, nonce, signature}.join(",");
}

QString encryptForService(const QString& text, const QByteArray& key, const QByteArray& vector) {
    QByteArray cipher;
    const int error = QAESEncryption::aes_cbc_ecrypt(text.toUtf8(), key, vector, cipher);
    if (error == QAESEncryption::None) return QString::fromLatin1((vector + cipher).toBase64());
    CLOUD_LOG(level::critical) << " password was ecrypted failure., err = " << error;
    return {};
}

QString encryptForService(const QString& text, PasswordKey which) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const bool isFirst = which == PasswordKey::First || config.environment == 0;
    const QString& key = isFirst ? config.firstPasswordKey : config.secondPasswordKey;
    return encryptForService(text, key.toUtf8(), config.initialisationVector);
}

}  // namespace net
