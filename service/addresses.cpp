/*
 * Makes addresses that expire and finds out what they stand for. issue() keeps an Address in a
 * table under a new signature, and find() looks it up by the signature in a request's query, so
 * the folder and name in the path don't affect the result. All access to the table goes through
 * one mutex.
 */
#include "service/addresses.h"

#include <QUrl>

namespace cloudservice {

bool Addresses::cover(const QString& path) {
    return path.startsWith("/download/") || path.startsWith("/upload/") || path.startsWith("/cdn-upload/");
}

QString Addresses::issue(const QString& base, const QString& name, Address address, int seconds) {
    const QString signature = m_secrets.make();
    address.end = QDateTime::currentDateTimeUtc().addSecs(seconds);
    const char* folder = address.kind == Address::Kind::Download ? "download" : address.isCdn ? "cdn-upload" : "upload";
    const QString result = base + '/' + folder + '/' + QString::fromLatin1(QUrl::toPercentEncoding(name)) +
                           "?expires=" + QString::number(address.end.toSecsSinceEpoch()) + "&signature=" + signature;
    std::lock_guard lock(m_mutex);
    m_issued[signature] = std::move(address);
    return result;
}

std::optional<Address> Addresses::find(const QUrlQuery& query) const {
    std::lock_guard lock(m_mutex);
    const auto address = m_issued.constFind(query.queryItemValue("signature"));
    // The stored end decides; a query with another "expires" finds nothing.
    if (address == m_issued.constEnd() || address->end < QDateTime::currentDateTimeUtc() ||
        query.queryItemValue("expires") != QString::number(address->end.toSecsSinceEpoch()))
        return {};
    return *address;
}

void Addresses::expireAll() {
    std::lock_guard lock(m_mutex);
    m_issued.clear();
}

}  // namespace cloudservice
