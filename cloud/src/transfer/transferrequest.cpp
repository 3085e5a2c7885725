/*
 * Turns the text of an address into a server to connect to and into the text of an HTTP/1.1
 * request head. An address goes through transferUrl() first, since the other functions read the
 * parts of a finished QUrl. The two head functions differ in their default fields; requestHead()
 * merges these with the caller's headers and lays out the lines. Nothing is sent here.
 */
#include "transferrequest.h"

#include <initializer_list>
#include <utility>

#include "base/http/cproxywrapper.h"

// Replaces line ends. Otherwise a value from outside could add headers to the request.
static QString oneLine(QString text) {
    for (const char c : {'\r', '\n', '\0'}) text.replace(QChar(c), QChar(' '));
    return text;
}

QUrl transferUrl(const QString& address) {
    const QString text = address.trimmed();
    QUrl target(text);
    // The scheme must stand at the beginning. The query may contain another address, whose scheme doesn't count.
    const int scheme = text.indexOf("://");
    if (scheme > 0 && scheme == target.scheme().size()) return target;
    target = QUrl("http://" + text);
    if (target.port() == 443) target.setScheme("https");
    return target;
}

Origin originOf(const QUrl& target) {
    const bool isSecure = target.scheme() == "https";
    Origin origin{target.host(), quint16(target.port(isSecure ? 443 : 80)), isSecure, {}};
    origin.proxy = Singleton<CProxyWrapper>::instance()->proxyFor(target.scheme(), origin.host, origin.port);
    return origin;
}

static QString hostField(const QUrl& target) {
    const QString host = target.host(QUrl::FullyEncoded);
    // Only an IPv6 address has a colon here. QUrl::host() returns it without brackets, but the
    // Host field needs them: ::1 becomes [::1].
    return host.contains(':') ? '[' + host + ']' : host;
}

using RequestFields = std::initializer_list<std::pair<const char*, QString>>;

static QString requestHead(const char* method, const QUrl& target, const RequestFields& defaults,
                           const QMap<QString, QString>& headers) {
    QString path = target.path(QUrl::FullyEncoded);
    if (path.isEmpty()) path = "/";
    if (target.hasQuery())
        path += '?' + target.query(QUrl::FullyEncoded);
    else if (target.hasFragment())
        path += '#' + target.fragment(QUrl::FullyEncoded);

    constexpr int UsualFields = 512;
    QString text;
    text.reserve(path.size() + UsualFields);
    const auto add = [&text](const auto&... parts) { ((text += parts), ...); };
    const QLatin1String lineEnd("\r\n");
    add(QLatin1String(method), ' ', path, QLatin1String(" HTTP/1.1"), lineEnd);
    // Names are compared with their case, so "host" doesn't replace "Host". An empty value counts
    // as present: "Accept-Language" with "" stops the default here, and the next loop skips it
    // too.
    for (const auto& [name, value] : defaults)
        if (headers.isEmpty() || !headers.contains(name)) add(QLatin1String(name), QLatin1String(": "), value, lineEnd);
    for (auto it = headers.begin(); it != headers.end(); ++it)
        if (!it.value().isEmpty()) add(oneLine(it.key()), QLatin1String(": "), oneLine(it.value()), lineEnd);
    return text += lineEnd;
}

QString downloadHead(const QUrl& target, const QMap<QString, QString>& headers) {
    return requestHead("GET", target,
                       {{"Accept", "*/*"},
                        {"Host", hostField(target)},
                        {"Accept-Encoding", "*"},
                        {"Accept-Language", "zh-CN,en,*"},
                        {"User-Agent", "Mozila/5.0"},
                        {"Connection", "keep-alive"}},
                       headers);
}

// The server finds the end of the body by Content-Length, so one in `headers` must agree with the
// bytes that follow the head.
QString uploadHead(const char* method, const QUrl& target, quint64 bodySize, const QMap<QString, QString>& headers) {
    return requestHead(method, target,
                       {{"Accept", "*/*"},
                        {"Host", hostField(target)},
                        {"Accept-Encoding", "gzip, deflate, br"},
                        {"Accept-Language", "zh-CN,zh;q=0.9,en;q=0.8"},
                        {"Connection", "keep-alive"},
                        {"Content-Length", QString::number(bodySize)},
                        {"Content-Type", "application/octet-stream"}},
                       headers);
}
