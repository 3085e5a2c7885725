#pragma once
// What may stand in a log line. Everything that comes from a request, an answer or an account goes through
// one of these: tokens, sessions, tickets, keys, passwords and signatures become "***", accounts keep their
// first and last characters, addresses end at "?". Names decide, in JSON, XML, header and form text, also
// when one is wrapped into another; in doubt a value is masked. Masked texts are for reading, not for
// sending.
//
// Secrets that are known by heart are masked in every line of the log besides, whatever stands around them: a
// service may repeat a token in a message of its own. Whoever gets to hold one says so.
#include <QMap>
#include <QString>
#include <string>

#include "base/api.h"

CLOUD_API QString AccountDesensitization(const QString& account);  // 13800001234 -> 138****1234
CLOUD_API QString replacePhoneNumber(const QString& text);         // the same for every phone number inside a text

CLOUD_API QString headersForLog(const QMap<QString, QString>& headers);
CLOUD_API QString bodyForLog(const QString& body);  // any text from outside; also cut to a readable length
CLOUD_API QString urlForLog(const QString& url);

enum class SecretOf { Login, Settings };  // those of former logins are forgotten, the oldest first
CLOUD_API void holdSecret(SecretOf owner, const QString& secret);
CLOUD_API void maskHeldSecrets(std::string& line);  // in UTF-8; the log does it
