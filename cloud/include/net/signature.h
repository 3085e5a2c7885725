#pragma once
// Proofs of who asks, for services that get no login, and texts that only the service can read. The keys are
// settings (account/accountnetconfig.h); none of them is ever sent.
#include <QCryptographicHash>
#include <QMap>
#include <QString>

#include "base/crypto/random.h"

namespace net {

QString hexDigest(const QString& text, QCryptographicHash::Algorithm algorithm);  // lower case

// The headers of a request that the client signs with its key.
QMap<QString, QString> signedHeaders(const QString& clientId, const QString& clientKey,
                                     const char* digitsOfId = UpperHexadecimal);

// What the log service wants to see of a request: when it was made, a nonce, and a digest of its parameters. An upload
// without parameters has no digest.
enum class WithoutParams { NoDigest, Digest };
QString logSignature(const QMap<QString, QString>& params, const QString& key, const QString& nonce,
                     WithoutParams rule = WithoutParams::NoDigest);

// AES in chained blocks: Base64 of the vector and what follows it. Empty when the key or vector is refused.
QString encryptForService(const QString& text, const QByteArray& key, const QByteArray& vector);
// With one of the client's own keys: test environments have another for some purposes.
enum class PasswordKey { First, OfEnvironment };
QString encryptForService(const QString& text, PasswordKey which);

}  // namespace net
