/*
 * Picks a handler by a request's path and method and wraps what it returns in the form that its
 * API uses. The constructor lets the endpoint functions add their handlers; whichever member they
 * use for this, it ends in raw(), which fills the table that answer() searches. The wrappers for
 * JSON, XML and <root> check the content type, the login where one is needed, and the body before
 * the handler runs. They turn a Refusal into an answer with a result code, while other exceptions
 * pass on to the caller of answer().
 */
#include "service/api/api.h"

#include <QJsonDocument>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"

namespace cloudservice {

Api::Api(Backend& backend) : m_backend(backend) {
    addLogin(*this);
    addDisk(*this);
    addConfiguration(*this, backend);
    addSignIn(*this, backend);
    addPresence(*this, backend);
    addPartners(*this, backend);
    addLogs(*this, backend);
    addTransfers(*this, backend);
    addFiles(*this);
    addMounted(*this);
    addUploads(*this);
    addBatches(*this);
    addCatalogs(*this);
    addClassicTransfers(*this);
    addClassicTasks(*this);
    addSearch(*this);
    addSafeBox(*this);
    addFamilies(*this);
    addGroups(*this);
}

void refuseIfAsked(const Request& request) {
    if (!request.refusal.isEmpty()) throw Refusal{Problem::Other, request.refusalText, request.refusal};
}

void requireContentType(const Request& request, const char* type) {
    refuseIfAsked(request);
    // Only the beginning is compared, so "application/json; charset=utf-8" passes. The header is
    // made lower case here, so `type` must be lower case as well.
    const QByteArray given = request.header("content-type").toLower();
    if (!given.startsWith(type))
        throw Refusal{Problem::BadRequest, QString("Content-Type must be %1, not \"%2\"").arg(type, QString(given))};
}

// Checks the content type, then the login, then the body. A request with both a bad login and
// broken JSON is therefore told about the login.
static JsonCall readJson(Backend& backend, const Request& request, bool login) {
    requireContentType(request, "application/json");
    Account account;
    if (login) {
        const auto known = backend.accounts.authorised(request.header("authorization"));
        if (!known) throw Refusal{Problem::TokenInvalid, "the login is missing or no longer valid"};
        account = *known;
    }
    QJsonParseError problem;
    // A file's name may begin with U+FEFF, the byte order mark. Qt removes it from the beginning of a text unless it is
    // escaped.
    const QByteArray body = QByteArray(request.body).replace("\"\xEF\xBB\xBF", "\"\\ufeff");
    const auto document = QJsonDocument::fromJson(body, &problem);
    // An empty body is let through as an empty object; a handler that needs a member then refuses
    // in text(), number() or list(). An array isn't an object and is refused here.
    refuseIf(!document.isObject() && !request.body.isEmpty(), "the body is no JSON object: " + problem.errorString());
    return {backend, request, account, document.object()};
}

static Response answerJson(Backend& backend, const Request& request, bool login, const Api::JsonHandler& handler) {
    try {
        JsonCall call = readJson(backend, request, login);
        const QJsonValue data = handler(call);
        QJsonObject answer{{"code", "0000"}, {"success", true}, {"message", ""}};
        if (!data.isNull()) answer["data"] = data;
        return json(answer);
    } catch (const Refusal& refusal) {
        return json({{"code", jsonCode(refusal)}, {"success", false}, {"message", refusal.message}});
    }
}

void Api::json(const QString& path, const JsonHandler& handler) {
    raw("POST", path, [this, handler](Request& request) { return answerJson(m_backend, request, true, handler); });
}

void Api::jsonWithoutLogin(const QString& path, const JsonHandler& handler) {
    raw("POST", path, [this, handler](Request& request) { return answerJson(m_backend, request, false, handler); });
}

static Response answerSpaceJson(Backend& backend, const Request& request, const Api::JsonHandler& handler) {
    const auto result = [](const QString& code, const QString& message) {
        return QJsonObject{{"resultCode", code}, {"resultDesc", message}};
    };
    try {
        JsonCall call = readJson(backend, request, true);
        QJsonObject answer = handler(call).toObject();
        // Set last, so it replaces a "result" from the handler. If the handler returned no object,
        // toObject() gave an empty one and this is the only member.
        answer["result"] = result("0", {});
        return json(answer);
    } catch (const Refusal& refusal) {
        return json({{"result", result(xmlCode(refusal), refusal.message)}});
    }
}

void Api::spaceJson(const QString& path, const JsonHandler& handler) {
    raw("POST", path, [this, handler](Request& request) { return answerSpaceJson(m_backend, request, handler); });
}

void Api::xml(const QString& interface, const QString& operation, const XmlHandler& handler) {
    m_interfaces[interface][operation] = handler;
    // Each operation registers the interface's path again, which replaces the handler with an
    // equal one. The operations are looked up when a request comes, so those added later are found
    // too.
    raw("POST", "/lanterixApp/devapp/" + interface,
        [this, interface](Request& request) { return answerXml(request, m_interfaces[interface]); });
}

void Api::root(const QString& path, const RootHandler& handler) {
    raw("POST", path, [this, handler](Request& request) {
        QByteArray code = "0", more;
        try {
            requireContentType(request, "application/xml");
            QDomDocument body;
            refuseIf(!body.setContent(request.body) || body.documentElement().tagName() != "root",
                     "the body is no <root>");
            // This text goes into the answer as it is, so the handler must escape it. If the
            // handler refuses, `more` stays empty and only <return> is sent.
            more = handler(m_backend, body.documentElement());
        } catch (const Refusal& refusal) {
            code = xmlCode(refusal).toLatin1();
        }
        return Response::text(
            200, "text/xml;charset=UTF-8",
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?><root><return>" + code + "</return>" + more + "</root>");
    });
}

void Api::raw(const QByteArray& method, const QString& path, const Handler& handler) {
    m_handlers[path][method] = handler;
}

Response Api::answer(Request& request) {
    // Look for a handler for exactly this path, then for one for its first folder, such as "/download/".
    for (const QString& path : {request.path, request.path.left(request.path.indexOf('/', 1) + 1)}) {
        // For "/download/abc/name" the second candidate is "/download/": the next slash is at
        // index 9, and left(10) keeps it. A path without a second slash, such as "/search", gives
        // -1 + 1 = 0 and so an empty text as the second candidate.
        const auto methods = m_handlers.constFind(path);
        if (methods == m_handlers.constEnd()) continue;
        const auto handler = methods->constFind(request.method);
        if (handler != methods->constEnd()) return (*handler)(request);
        // A path that is known, but only with other methods, ends the search here; its folder
        // isn't tried.
        return Response::text(405, "text/plain", "Not with " + request.method + '\n');
    }
    return Response::text(404, "text/plain", "Nothing answers " + request.path.toUtf8() + '\n');
}

Response Api::answerXml(const Request& request, const QHash<QString, XmlHandler>& operations) {
    QDomDocument answer;
    answer.appendChild(answer.createProcessingInstruction("xml", "version=\"1.0\" encoding=\"UTF-8\""));
    QDomElement result = answer.createElement("result");
    answer.appendChild(result);
    result.setAttribute("resultCode", "0");
    try {
        requireContentType(request, "text/xml");
        const auto account = m_backend.accounts.authorised(request.header("authorization"));
        if (!account) throw Refusal{Problem::TokenInvalid, "the login is missing or no longer valid"};
        QDomDocument body;
        QString problem;
        if (!body.setContent(request.body, false, &problem))
            throw Refusal{Problem::BadRequest, "the body is no XML: " + problem};
        const auto handler = operations.constFind(body.documentElement().tagName());
        refuseIf(handler == operations.constEnd(), "no operation <" + body.documentElement().tagName() + '>');
        XmlCall call{m_backend, request, *account, body.documentElement(), answer, result};
        (*handler)(call);
    } catch (const Refusal& refusal) {
        while (result.hasChildNodes()) result.removeChild(result.firstChild());
        // The loop above has removed what the handler added before it refused, so the client gets
        // no half-finished result, only the code and the description.
        result.setAttribute("resultCode", xmlCode(refusal));
        result.setAttribute("desc", refusal.message);
    }
    return Response::text(200, "text/xml;charset=UTF-8", answer.toByteArray(-1));
}

static Refusal missing(const char* name, const char* kind) {
    return {Problem::BadRequest, QString("\"%1\" is missing or no %2").arg(name, kind)};
}

QString JsonCall::text(const char* name) const {
    // toString() gives an empty text for a number or a missing member, so these are refused like
    // "" itself.
    const QString value = body[QLatin1String(name)].toString();
    if (value.isEmpty()) throw missing(name, "text");
    return value;
}

qint64 JsonCall::number(const char* name) const {
    const QJsonValue value = body[QLatin1String(name)];
    if (!value.isDouble()) throw missing(name, "number");
    return qint64(value.toDouble());
}

QJsonArray JsonCall::list(const char* name) const {
    const QJsonValue value = body[QLatin1String(name)];
    if (!value.isArray()) throw missing(name, "list");
    return value.toArray();
}

QString XmlCall::text(const char* name) const {
    const QString value = optional(name);
    if (value.isEmpty()) throw missing(name, "text");
    return value;
}

qint64 XmlCall::number(const char* name) const {
    bool isNumber = false;
    const qint64 value = optional(name).toLongLong(&isNumber);
    if (!isNumber) throw missing(name, "number");
    return value;
}

// A QDomElement is a handle to a shared node, so the copy that is passed in still changes the
// caller's document.
QDomElement addElement(QDomElement parent, const char* name) {
    QDomElement element = parent.ownerDocument().createElement(name);
    parent.appendChild(element);
    return element;
}

void addText(QDomElement parent, const char* name, const QString& text) {
    // A text node is escaped when the document is written, so callers pass "a & b" as it is.
    addElement(parent, name).appendChild(parent.ownerDocument().createTextNode(text));
}

}  // namespace cloudservice
