#pragma once
// What may stand in a log line. Everything that comes from a request, an answer or an account goes through
// one of these: tokens, sessions, keys and passwords become "***", accounts keep their first and last digits,
// addresses end at "?".
#include <QMap>
#include <QString>

QString AccountDesensitization(const QString& account);  // 13800001234 -> 138****1234
QString replacePhoneNumber(const QString& text);         // the same for every phone number inside a text

QString headersForLog(const QMap<QString, QString>& headers);
QString bodyForLog(const QString& body);  // JSON or XML; also cut to a readable length
QString urlForLog(const QString& url);
