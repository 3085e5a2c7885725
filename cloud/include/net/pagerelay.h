#pragma once
// A request that a page of the host wrote itself, as a whole HTTP text, and the library sends for it.
//
// The page chooses the address, the method, the body and most headers. It never chooses who gets the
// account's login: NetClient::send adds that, or withholds it, by the rule for every request. Where several
// spaces and both generations of the API differ is what their clients add() and whether they redirect().
#include <QJsonObject>
#include <QMap>
#include <QStringList>
#include <optional>

#include "net/endpoint.h"
#include "net/request.h"

namespace net {

struct PageRequest {
    QString method, target;  // of the request line; the target only tells which headers the service wants
    QMap<QString, QString> headers;
    QString body;
};
// Success, or Failed for a text that is no HTTP request. The Host line isn't taken over, and the body's
// length is measured anew.
qint64 readPageRequest(const QString& text, PageRequest& request);

class PageRelay {
public:
    // The answer may be wanted with its XML as JSON, or with its bytes in Base64.
    PageRelay(const QString& url, const QString& request, bool xmlToJson, bool toBase64);

    bool isSound() const { return sound; }
    bool addressHas(const char* word) const { return url.contains(QLatin1String(word)); }
    bool targetHas(const char* word) const { return request.target.contains(QLatin1String(word)); }
    bool isGet() const { return request.method.compare(QStringLiteral("get"), Qt::CaseInsensitive) == 0; }

    // Instead of the page's own of the same name.
    void add(const QMap<QString, QString>& headers);
    // What some operations want beside that; device describes this client.
    void addByTarget(const QString& device);
    // Sends the request to this endpoint, if its host is that of one of these addresses. After the headers,
    // which go by the page's own address.
    void redirect(const QStringList& knownAddresses, const Endpoint& endpoint);
    void withHead(bool on) { keepsHead = on; }
    void within(int ms) { timeoutMs = ms; }

    Call call() const;
    // The answer for the page: the head or nothing, CR LF, the body; without a body only the head.
    QString read(const Reply& reply);
    // What read() has found, for the library's own use; empty when it is no JSON object.
    QJsonObject answer() const;
    bool wasXml() const { return converted; }

private:
    QString url;
    PageRequest request;
    bool xmlToJson, toBase64, keepsHead = false, sound = false, converted = false;
    int timeoutMs;
    QString body;
};

// The description of a client's relay.
Request pageRequest(const char* name);

// Without an account and without any header but the page's own.
qint64 relayWithoutLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson, bool toBase64);

// The user's level by what he is, or by what he has paid for; nothing when the answer doesn't say.
std::optional<int> vipLevelOfIdentity(const QJsonObject& answer);
std::optional<int> vipLevelOfBenefits(const QJsonObject& answer);

}  // namespace net
