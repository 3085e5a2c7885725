#pragma once
// A request that a page of the host has written as the text of an HTTP request. The library sends it for the page.
//
// The page chooses the address, the method, the body and most headers. It can't choose who gets the account's login:
// NetClient::send adds the login only if the server at this address may have it. The clients of the spaces and of the
// two APIs differ in the headers that they add() and in whether they redirect() the request.
#include <QJsonObject>
#include <QMap>
#include <QStringList>
#include <optional>

#include "net/endpoint.h"
#include "net/request.h"

namespace net {

struct PageRequest {
    // From the first line of the request's text. The request is sent to PageRelay's `url`; `target` only decides which
    // headers are added.
    QString method, target;
    QMap<QString, QString> headers;
    QString body;
};
// Reads the text of an HTTP request. Returns Success, or Failed if it isn't one or has no header but Host. The Host
// header is left out, and a Content-Length header gets the true length of the body.
qint64 readPageRequest(const QString& text, PageRequest& request);

class PageRelay {
public:
    // With xmlToJson, read() converts an XML answer to JSON. With toBase64, it returns any other answer in Base64.
    PageRelay(const QString& url, const QString& request, bool xmlToJson, bool toBase64);

    bool isSound() const { return m_sound; }
    bool addressHas(const char* word) const { return m_url.contains(QLatin1String(word)); }
    bool targetHas(const char* word) const { return m_request.target.contains(QLatin1String(word)); }
    bool isGet() const { return m_request.method.compare(QStringLiteral("get"), Qt::CaseInsensitive) == 0; }

    // Adds these headers. They replace headers that the page has set with the same name in the same letter case.
    void add(const QMap<QString, QString>& headers);
    // Adds headers that the service needs for some operations. PageRequest::target names the operation. device is a
    // description of this client.
    void addByTarget(const QString& device);
    // If the page's address leads to the server of one of knownAddresses, the request goes to the server of `endpoint`
    // instead, unless `endpoint` is empty. After that, addressHas() looks at the new address.
    void redirect(const QStringList& knownAddresses, const Endpoint& endpoint);
    void withHead(bool on) { m_keepsHead = on; }
    void within(int ms) { m_timeoutMs = ms; }

    cloudcore::Call call() const;
    // Returns the answer as the page gets it: the HTTP head if withHead(true) was called, an empty line, and the body.
    // Without a body, returns only the head.
    QString read(const cloudcore::Reply& reply);
    // Returns the body that read() has found, for the library's own use. Empty if the body isn't a JSON object.
    QJsonObject answer() const;
    bool wasXml() const { return m_converted; }

private:
    QString m_url;
    PageRequest m_request;
    bool m_xmlToJson, m_toBase64, m_keepsHead = false, m_sound = false, m_converted = false;
    int m_timeoutMs;
    QString m_body;
};

// Returns a Request with which a client sends what pages have written. name is for the log.
cloudcore::Request pageRequest(const char* name);

// Sends a page's request without the account's login, with only the headers that the page has set.
qint64 relayWithoutLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson, bool toBase64);

// Return the user's VIP level from an answer about their identity, or about the benefits that they have paid for. If
// the answer doesn't tell the level, they return nothing.
std::optional<int> vipLevelOfIdentity(const QJsonObject& answer);
std::optional<int> vipLevelOfBenefits(const QJsonObject& answer);

}  // namespace net
