#include "net/pagerelay.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QUrl>

#include "base/log.h"
#include "base/text/redact.h"
#include "base/text/xmljsonparser.h"
#include "net/netclient.h"

namespace net {
namespace {

constexpr int TimeoutMs = 15000;
constexpr int TranslationTimeoutMs = 50000;
constexpr int Tries = 3;
constexpr int PauseMs = 1000;
const QString LineEnd = QStringLiteral("\r\n");

const Request WithoutLogin =
    pageRequest("passthroughNotLogin").login(Request::Login::Anyone).headers(Request::HeaderSet::None).attempts(1, 0);

// Logs why and where the text is wrong, but none of its content: pages write logins and passwords anywhere in it.
qint64 refuse(const char* why, int position) {
    CLOUD_LOG(level::critical) << why << ", position = " << position;
    return Failed;
}

// Whether the name has only the characters that HTTP allows. Others, such as a line break, could turn it into further
// headers.
bool isHeaderName(const QString& name) {
    static const QRegularExpression token("^[!#$%&'*+.^_`|~0-9A-Za-z-]+\\z");
    return token.match(name).hasMatch();
}

// Returns whether the service can carry out this POST request several times without harm. This is decided by the name
// of the operation: the root element of an XML body, otherwise the last part of the address. A request for an upload's
// address may create the upload, and unknown names may stand for a change, such as a copy.
bool isRepeatable(const QString& url, const QString& body) {
    static const QRegularExpression root("^\\s*(?:<\\?[^>]*>\\s*)?<(\\w+)");
    static const QRegularExpression harmless(
        "^(?:get|query|qry|list|search|login|userIdentity)(?![a-z])(?!.*Upload.*U(?:rl|RL))");
    const auto element = root.match(body);
    return harmless.match(element.hasMatch() ? element.captured(1) : QUrl(url).fileName()).hasMatch();
}

QString xmlAsJson(const QString& xml) {
    QVariant value;
    QString json;
    if (XmlJsonParser::convertXmltoJson(xml, value) == 0) XmlJsonParser::writeJsontostring(json, value);
    return json;
}

}  // namespace

Request pageRequest(const char* name) {
    return Request(name, "")
        .login(Request::Login::HasToken)
        .headers(Request::HeaderSet::LoginOnly)
        .envelope(Request::Envelope::None)
        .emptyAnswer(Success)
        .attempts(Tries, PauseMs)
        .confidential();
}

qint64 readPageRequest(const QString& text, PageRequest& request) {
    int end = text.indexOf(LineEnd);
    if (end <= 0) return refuse(" request first line is error.", 0);
    const QStringList words = text.left(end).trimmed().split(' ');
    if (words.size() != 3) return refuse(" first line is error.", 0);
    request.method = words[0];
    request.target = words[1];

    bool hasLength = false;
    int start = end + LineEnd.size();
    for (; start < text.size(); start = end + LineEnd.size()) {
        end = text.indexOf(LineEnd, start);
        if (end < 0) return refuse(" CRLF find error.", start);
        if (end == start) break;
        const QString line = text.mid(start, end - start).trimmed();
        const int colon = line.indexOf(':');
        const QString name = line.left(colon);
        if (colon < 0 || !isHeaderName(name)) return refuse(" request head error.", start);
        const QString lower = name.toLower();
        if (lower == "content-length")
            hasLength = true;
        else if (lower != "host")
            request.headers[name] = line.mid(colon + 1);
    }
    request.body = text.mid(start + LineEnd.size());
    if (hasLength) request.headers["Content-Length"] = QString::number(request.body.toUtf8().size());
    if (!request.method.isEmpty() && !request.target.isEmpty() && !request.headers.isEmpty()) return Success;
    return refuse(" request has invalid value.", text.size());
}

PageRelay::PageRelay(const QString& url, const QString& text, bool xmlToJson, bool toBase64)
    : m_url(url), m_xmlToJson(xmlToJson), m_toBase64(toBase64) {
    m_timeoutMs = addressHas("longTranslate") ? TranslationTimeoutMs : TimeoutMs;
    if (text.isEmpty()) return;
    if (readPageRequest(text, m_request) != Success) {
        CLOUD_LOG(level::critical) << " request parser failure., url = " << urlForLog(url);
        return;
    }
    static const QStringList methods{"POST", "post", "GET", "get"};
    m_sound = methods.contains(m_request.method);
    if (!m_sound) CLOUD_LOG(level::critical) << " method of request is error., method = " << m_request.method.left(20);
}

void PageRelay::add(const QMap<QString, QString>& headers) {
    for (auto it = headers.begin(); it != headers.end(); ++it) m_request.headers[it.key()] = it.value();
}

void PageRelay::addByTarget(const QString& device) {
    const struct {
        const char* word;
        const char* header;
        QString value;
    } rules[] = {
        {"createYunCustomizationPreview", "x-DeviceInfo", device},
        {"firstApplySecMail", "x-yun-api-version", "v2"},
        {"getCommonPathByPhone", "authType", "1"},
        {"createMoveBatchOprTask", "x-DeviceInfo", device},
        {"createBatchMoveOprTask", "x-DeviceInfo", device},
        {"queryBatchOprTaskDetail-2222", "x-DeviceInfo", device},
        {"queryBatchOprTaskDetail-2222", "API-VERSION", "v2"},
    };
    for (const auto& rule : rules) {
        if (targetHas(rule.word)) m_request.headers[rule.header] = rule.value;
    }
}

void PageRelay::redirect(const QStringList& knownAddresses, const Endpoint& endpoint) {
    QUrl target(m_url);
    for (const QString& known : knownAddresses) {
        if (endpoint.base.isEmpty() || target.host().isEmpty() || QUrl(known).host() != target.host()) continue;
        const QUrl base(endpoint.base);
        target.setScheme(base.scheme());
        target.setHost(base.host());
        target.setPort(endpoint.port);
        m_url = QString::fromLatin1(target.toEncoded());
        return;
    }
}

Call PageRelay::call() const {
    Call call(m_request.body.toUtf8());
    call.headers = m_request.headers;
    call.at(m_url).within(m_timeoutMs);
    if (isGet()) return call.get();
    return isRepeatable(m_url, m_request.body) ? call : call.once();
}

QString PageRelay::read(const Reply& reply) {
    QString head = m_keepsHead ? reply.head : QString();
    if (head.endsWith(LineEnd + LineEnd)) head.chop(LineEnd.size());  // the empty line is added before the body
    if (m_toBase64 ? reply.bytes.isEmpty() : reply.text.isEmpty()) return head;

    const bool isXml =
        m_xmlToJson && reply.text.indexOf("xml", 1, Qt::CaseInsensitive) > 0 && !reply.text.startsWith('{');
    m_body = isXml ? xmlAsJson(reply.text) : QString();
    m_converted = !m_body.isEmpty();
    if (!m_converted) m_body = m_toBase64 && !isXml ? QString::fromLatin1(reply.bytes.toBase64()) : reply.text;
    return head + LineEnd + m_body;
}

QJsonObject PageRelay::answer() const { return QJsonDocument::fromJson(m_body.toUtf8()).object(); }

qint64 relayWithoutLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson, bool toBase64) {
    PageRelay page(url, request, xmlToJson, toBase64);
    page.withHead(true);
    page.within(Call::TimeoutMs);
    return GuestClient().relay(WithoutLogin, page, answer);
}

std::optional<int> vipLevelOfIdentity(const QJsonObject& answer) {
    static const QMap<QString, int> levels{{"1001", 1}, {"1004", 1}, {"1002", 2},
                                           {"1005", 2}, {"1003", 3}, {"1006", 3}};
    if (!answer["data"].isArray()) return {};
    const QJsonArray identities = answer["data"].toArray();
    std::optional<int> level;
    if (identities.isEmpty()) level = 0;
    for (const QJsonValue& identity : identities) {
        const auto known = levels.constFind(identity.toObject()["type"].toString());
        if (known != levels.constEnd()) level = *known;
    }
    return level;
}

std::optional<int> vipLevelOfBenefits(const QJsonObject& answer) {
    if (!answer.contains("userSubMemberList")) return {};
    const QJsonArray members = answer["userSubMemberList"].toArray();
    std::optional<int> level;
    if (members.isEmpty()) level = 0;
    for (const QJsonValue& member : members) {
        const QJsonObject benefits = member.toObject();
        if (benefits.contains("memberLevel") && benefits["memberLevel"].toInt() >= 0)
            level = benefits["memberLevel"].toInt();
    }
    return level;
}

}  // namespace net
