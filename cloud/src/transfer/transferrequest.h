#pragma once
// Finds out which server a transfer address means, and writes the head of a request to it.
#include <QMap>
#include <QUrl>

#include "connection.h"

QUrl transferUrl(const QString& address);  // adds a missing scheme: http, or https if the port is 443
Origin originOf(const QUrl& target);       // the server, and the proxy on the way to it

// These return the head of a request. `headers` replace the usual ones of the same name. A header with an empty value
// is left out.
QString downloadHead(const QUrl& target, const QMap<QString, QString>& headers);
QString uploadHead(const char* method, const QUrl& target, quint64 bodySize, const QMap<QString, QString>& headers);
