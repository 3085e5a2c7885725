#pragma once
// Reports to the service whether the desktop client of this account is running. The report contains no login: it is
// signed, and the account's name in it is encrypted.
#include "net/request.h"

namespace presence {

extern const cloudcore::Request Report;
// The client id in these reports. Only those of CloudPDSNet have another one, from the setting presenceClientId.
inline constexpr char PlainClientId[] = "pcapp";
// The report has a random id, made of the characters in digitsOfId. route: the address from the account's routes; empty
// if there is none.
cloudcore::Call report(bool online, const QString& clientId, const QString& encryptedAccount, const QString& clientKey,
                       const char* digitsOfId, const QString& route = {});

}  // namespace presence
