#pragma once
// The service's side of what clients encrypt for it. Any thread may call these.
#include <QByteArray>

namespace cloudservice {

// AES, its strength by the key's length; without a vector each block stands for itself. Null for anything
// that wasn't made with this key.
QByteArray decrypt(const QByteArray& cipher, const QByteArray& key, const QByteArray& vector = {});
// The same for a text that begins with its vector.
QByteArray decryptBehindVector(const QByteArray& text, const QByteArray& key);

// This process has one pair of RSA keys: making it takes a while.
QByteArray publicKey();  // Base64, without a frame
QByteArray decryptByPrivateKey(const QByteArray& cipher);

}  // namespace cloudservice
