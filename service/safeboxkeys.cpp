/*
 * Recovers a safe box password, but only if the AES key sent with it decrypts to this service's
 * own key.
 */
#include "service/safeboxkeys.h"

#include <QStringList>

#include "service/crypto.h"

namespace cloudservice {

std::optional<QString> SafeBoxKeys::password(const QString& sent) const {
    const QStringList parts = sent.split("::");
    if (parts.size() != 2) return {};
    if (decryptByPrivateKey(QByteArray::fromBase64(parts[1].toLatin1())) != key) return {};
    const QByteArray text = decrypt(QByteArray::fromBase64(parts[0].toLatin1()), key, vector);
    // Empty text counts as failure.
    return text.isEmpty() ? std::nullopt : std::optional(QString::fromUtf8(text));
}

}  // namespace cloudservice
