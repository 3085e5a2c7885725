#pragma once
// Finds the handler of a request and frames what it answers. An endpoint is a path and a function that works
// on the request's body and returns the answer's data; what it refuses, it throws.
#include <QDomDocument>
#include <QJsonArray>
#include <QJsonObject>
#include <functional>

#include "service/backend.h"
#include "service/refusal.h"

namespace cloudservice {

struct JsonCall {
    Backend& backend;
    const Request& request;
    Account account;  // empty where no login is asked for
    QJsonObject body;

    // Members that have to be there; a missing one, or one of another type, refuses the request.
    QString text(const char* name) const;
    qint64 number(const char* name) const;
    QJsonArray list(const char* name) const;
};

struct XmlCall {
    Backend& backend;
    const Request& request;
    Account account;
    QDomElement body;  // the element that names the operation
    QDomDocument& answer;
    QDomElement result;  // the answer's root

    QString text(const char* name) const;  // of a direct child; refuses when it's missing or empty
    QString optional(const char* name) const { return body.firstChildElement(name).text(); }
    qint64 number(const char* name) const;
};

QDomElement addElement(QDomElement parent, const char* name);
void addText(QDomElement parent, const char* name, const QString& text);

void refuseIfAsked(const Request& request);                         // when a test wants it
void requireContentType(const Request& request, const char* type);  // and that nothing else is asked

class Api {
public:
    explicit Api(Backend& backend);

    Response answer(Request& request);

    using Handler = std::function<Response(Request&)>;
    using JsonHandler = std::function<QJsonValue(JsonCall&)>;
    using XmlHandler = std::function<void(XmlCall&)>;
    using RootHandler = std::function<QByteArray(Backend&, const QDomElement& root)>;

    // A POST of JSON with the account's login; the result becomes the answer's "data".
    void json(const QString& path, const JsonHandler& handler);
    void jsonWithoutLogin(const QString& path, const JsonHandler& handler);
    // The same for the spaces of the older interface: the body names the login's account in a block of its
    // own, the answer's members stand beside a "result".
    void spaceJson(const QString& path, const JsonHandler& handler);
    // A POST of XML with the account's login, told apart by the body's root element.
    void xml(const QString& interface, const QString& operation, const XmlHandler& handler);
    // The oldest ones: a POST of a <root> with the login in it, whose answer is a <root> with what the
    // handler adds.
    void root(const QString& path, const RootHandler& handler);
    // Anything else. A path that ends in "/" stands for all that lie in it.
    void raw(const QByteArray& method, const QString& path, const Handler& handler);

private:
    Response answerXml(const Request& request, const QHash<QString, XmlHandler>& operations);

    Backend& backend;
    QHash<QString, QHash<QByteArray, Handler>> handlers;  // by path, then method
    QHash<QString, QHash<QString, XmlHandler>> interfaces;
};

}  // namespace cloudservice
