#pragma once
// How the password of a safe box travels: encrypted with AES, a "::", and the AES key encrypted with this
// service's public key; both in Base64. The client has the AES key and its vector from its configuration.
#include <QByteArray>
#include <QString>
#include <optional>

#include "service/secrets.h"

namespace cloudservice {

class SafeBoxKeys {
public:
    explicit SafeBoxKeys(Secrets& secrets) : key(secrets.make(32).toLatin1()), vector(secrets.make(16).toLatin1()) {}

    const QByteArray key, vector;
    std::optional<QString> password(const QString& sent) const;  // nothing when it was made with other keys
};

}  // namespace cloudservice
