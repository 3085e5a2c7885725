#pragma once
// Masks private data in texts for the log. Every text from a request, an answer or an account must go through one of
// these functions before it is logged:
// - Passwords, tokens, sessions, signatures and other secrets become "***".
// - Accounts keep at most their first and last characters.
// - Everything after the "?" of a URL is hidden.
//
// The functions find these values by the names before them, in JSON, XML, headers and forms, also if one of these
// formats contains another. In doubt, they mask a value. The results are only for reading, because percent codes are
// decoded, too.
//
// In addition, every log line masks the secrets that holdSecret() has registered, also where no name stands before
// them. The service may repeat a token in a message, for example. Code that gets a new secret must register it.
#include <QMap>
#include <QString>
#include <string>

#include "base/api.h"

CLOUD_API QString AccountDesensitization(const QString& account);  // 13800001234 -> 138****1234
CLOUD_API QString replacePhoneNumber(const QString& text);         // masks Chinese mobile numbers in a text in this way

CLOUD_API QString headersForLog(const QMap<QString, QString>& headers);
CLOUD_API QString bodyForLog(const QString& body);  // for any text from outside; also shortens long ones
CLOUD_API QString urlForLog(const QString& url);

enum class SecretOf { Login, Settings };  // old secrets of logins are forgotten, those of settings never
CLOUD_API void holdSecret(SecretOf owner, const QString& secret);
CLOUD_API void maskHeldSecrets(std::string& line);  // takes UTF-8; the log calls this for each line
