#pragma once
// Finds the handler for each request and builds the answer from what the handler returns. A handler that refuses a
// request throws a Refusal.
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
    Account account;  // the account that is logged in; empty if the endpoint needs no login
    QJsonObject body;

    // Return a member of the body. Throw a Refusal if it is missing or has another type.
    QString text(const char* name) const;
    qint64 number(const char* name) const;
    QJsonArray list(const char* name) const;
};

struct XmlCall {
    Backend& backend;
    const Request& request;
    Account account;
    QDomElement body;  // the element whose children are the operation's fields
    QDomDocument& answer;
    QDomElement result;  // the answer's outermost element

    QString text(const char* name) const;  // text of a child of `body`; throws a Refusal if it is missing or empty
    QString optional(const char* name) const { return body.firstChildElement(name).text(); }
    qint64 number(const char* name) const;
};

QDomElement addElement(QDomElement parent, const char* name);
void addText(QDomElement parent, const char* name, const QString& text);

// Throws a Refusal if a test wants this request to be refused.
void refuseIfAsked(const Request& request);
// Calls refuseIfAsked(), then throws a Refusal if the body has another type.
void requireContentType(const Request& request, const char* type);

class Api {
public:
    explicit Api(Backend& backend);

    Response answer(Request& request);

    using Handler = std::function<Response(Request&)>;
    using JsonHandler = std::function<QJsonValue(JsonCall&)>;
    using XmlHandler = std::function<void(XmlCall&)>;
    using RootHandler = std::function<QByteArray(Backend&, const QDomElement& root)>;

    // Adds an endpoint for POST requests with a JSON body and a login. The handler returns the "data" of the answer.
    void json(const QString& path, const JsonHandler& handler);
    void jsonWithoutLogin(const QString& path, const JsonHandler& handler);
    // Adds an endpoint of the classic API for families and groups. Its requests need a login, too. The handler returns
    // the whole answer except the member "result", which has the result code.
    void spaceJson(const QString& path, const JsonHandler& handler);
    // Adds an operation to an interface of the classic API, such as "ICatalog". Its requests need a login, and the
    // body's outermost element has the operation's name.
    void xml(const QString& interface, const QString& operation, const XmlHandler& handler);
    // Adds an endpoint whose requests and answers are an XML element <root>. The handler returns the text that is added
    // to the answer's <root>.
    void root(const QString& path, const RootHandler& handler);
    // Adds any other endpoint. A path such as "/download/" stands for all paths that begin with it.
    void raw(const QByteArray& method, const QString& path, const Handler& handler);

private:
    Response answerXml(const Request& request, const QHash<QString, XmlHandler>& operations);

    Backend& m_backend;
    QHash<QString, QHash<QByteArray, Handler>> m_handlers;  // by path, then method
    QHash<QString, QHash<QString, XmlHandler>> m_interfaces;
};

}  // namespace cloudservice
