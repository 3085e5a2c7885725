#pragma once
// Signatures by which some services recognise this client, and texts encrypted for the service. The secrets for both
// are never sent. Most of them are settings (account/accountnetconfig.h).
#include <QCryptographicHash>
#include <QMap>
#include <QString>

#include "base/crypto/random.h"

namespace net {

QString hexDigest(const QString& text, QCryptographicHash::Algorithm algorithm);  // lower case

// Returns the headers of a signed request. clientKey is the secret that signs it. One header is a random id, made of
// the characters in digitsOfId.
QMap<QString, QString> signedHeaders(const QString& clientId, const QString& clientKey,
                                     const char* digitsOfId = UpperHexadecimal);

// Returns the signature that the log service requires: the time, a nonce, and a digest of the request's parameters.
// Without parameters the digest is left out, unless the rule is WithoutParams::Digest.
enum class WithoutParams { NoDigest, Digest };
QString logSignature(const QMap<QString, QString>& params, const QString& key, const QString& nonce,
                     WithoutParams rule = WithoutParams::NoDigest);

// Encrypts a text with AES-CBC. `vector` is the initialisation vector. Returns it and the encrypted text together in
// Base64, or an empty text if `key` has a wrong length or `vector` is too short.
QString encryptForService(const QString& text, const QByteArray& key, const QByteArray& vector);
// Encrypts a text with one of the client's two secrets (firstPasswordKey and secondPasswordKey in the settings). First
// always takes the first one. OfEnvironment takes the second one in test environments, else the first one.
enum class PasswordKey { First, OfEnvironment };
QString encryptForService(const QString& text, PasswordKey which);

}  // namespace net
