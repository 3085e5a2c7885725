#pragma once
// Where a transfer's address leads, and the head of a request for it.
#include <QMap>
#include <QUrl>

#include "connection.h"

QUrl transferUrl(const QString& address);  // one without a scheme is http, or https at port 443
Origin originOf(const QUrl& target);       // by the proxy that leads there

// Requests with the headers that have a value, and the usual ones that these don't name.
QString downloadHead(const QUrl& target, const QMap<QString, QString>& headers);
QString uploadHead(const char* method, const QUrl& target, quint64 bodySize, const QMap<QString, QString>& headers);
