#pragma once
// Requests that carry a signature, made with a key that both sides know. Whoever signs wrongly is refused.
#include "service/api/api.h"

namespace cloudservice {

// By clientId, msgId, timeStamp and version.
void requireSignature(const Request& request, const QByteArray& clientId, const QByteArray& key);
// As the log service signs: ",time,random,MD5" of these parameters; none have no digest.
void requireLogSignature(const Request& request, const QJsonObject& params, const QByteArray& key);
// Milliseconds since 1970, close to now.
void requireFresh(const QByteArray& timeStamp);

QByteArray md5(const QByteArray& text);  // lower-case hexadecimal

Response json(const QJsonObject& answer);

}  // namespace cloudservice
