#pragma once
// Where a transfer's address leads, and the head of a request for it.
#include <QMap>
#include <QUrl>
#include <initializer_list>
#include <utility>

#include "connection.h"

QUrl transferUrl(const QString& address);  // one without a scheme is http, or https at port 443
Origin originOf(const QUrl& target);       // by the proxy that leads there
QString hostField(const QUrl& target);

using RequestFields = std::initializer_list<std::pair<const char*, QString>>;
// The defaults that the headers have no entry for, then the headers with a value.
QString requestHead(const char* method, const QUrl& target, const RequestFields& defaults,
                    const QMap<QString, QString>& headers);
QString downloadHead(const QUrl& target, const QMap<QString, QString>& headers);
QString uploadHead(const char* method, const QUrl& target, quint64 bodySize, const QMap<QString, QString>& headers);
