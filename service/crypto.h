#pragma once
// Decrypts what clients have encrypted for the service. Thread-safe.
#include <QByteArray>

namespace cloudservice {

// Decrypts AES-128 or AES-256, depending on the key's length. The mode is CBC with an initialization vector, and ECB
// without one. Returns null after an error. A wrong key nearly always causes one.
QByteArray decrypt(const QByteArray& cipher, const QByteArray& key, const QByteArray& vector = {});
// Decrypts a text whose first 16 bytes are the initialization vector.
QByteArray decryptBehindVector(const QByteArray& text, const QByteArray& key);

// All services in a process share one pair of RSA keys, because making a pair takes a while.
QByteArray publicKey();  // in Base64, without the "BEGIN" and "END" lines of a PEM file
QByteArray decryptByPrivateKey(const QByteArray& cipher);

}  // namespace cloudservice
