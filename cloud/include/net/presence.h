#pragma once
// Tells the service whether this account's desktop client is there. The report carries no login: it is
// signed, and names the account encrypted.
#include "net/request.h"

namespace presence {

extern const Request Report;
inline constexpr char PlainClientId[] = "pcapp";  // of all but the personal drive
// digitsOfId: each API writes the report's id in its own letters. route: the account's own address for it, where it has one.
Call report(bool online, const QString& clientId, const QString& encryptedAccount, const QString& clientKey,
            const char* digitsOfId, const QString& route = {});

}  // namespace presence
