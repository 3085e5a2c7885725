#pragma once
// Decrypts the password that a client sends to open a safe box. The client sends two texts in Base64 with "::" between
// them: the password, encrypted with AES, and the AES key, encrypted with the service's public key. The AES key and
// the initialization vector are in the client's configuration.
#include <QByteArray>
#include <QString>
#include <optional>

#include "service/secrets.h"

namespace cloudservice {

class SafeBoxKeys {
public:
    explicit SafeBoxKeys(Secrets& secrets) : key(secrets.make(32).toLatin1()), vector(secrets.make(16).toLatin1()) {}

    const QByteArray key, vector;
    std::optional<QString> password(const QString& sent) const;  // nothing if it was encrypted with other keys
};

}  // namespace cloudservice
