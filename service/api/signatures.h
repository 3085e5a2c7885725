#pragma once
// Checks for signed requests. The signature is made with a secret that client and service know. The functions throw a
// Refusal if it is wrong.
#include "service/api/api.h"

namespace cloudservice {

// Checks a signature of the headers clientId, msgId, timeStamp and version.
void requireSignature(const Request& request, const QByteArray& clientId, const QByteArray& key);
// Checks a signature for the log service. It begins with a comma: ",time,random,MD5". The MD5 covers the parameters and
// `key`, and is empty if there are no parameters.
void requireLogSignature(const Request& request, const QJsonObject& params, const QByteArray& key);
// Throws a Refusal unless the time stamp is close to now. It is in milliseconds since 1970.
void requireFresh(const QByteArray& timeStamp);

QByteArray md5(const QByteArray& text);  // lower-case hexadecimal

Response json(const QJsonObject& answer);

}  // namespace cloudservice
