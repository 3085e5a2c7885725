// Functions for clients that a host derives from CloudNetBase. They send requests to any address, and read answers that
// such a client has fetched itself. The library's own clients describe each request as a Request instead.
#include <QJsonDocument>
#include <QUrl>

#include "account/accountnetconfig.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/classic/answers.h"
#include "net/classic/cloudnetbase.h"
#include "net/envelope.h"

namespace {

using Envelope = Request::Envelope;

bool startsBatchTask(const QString& url) { return url.contains("createBatchOprTask"); }

// Adds the client's port if url has none: url may begin with m_baseUrl, which contains no port.
Call callTo(const QString& url, quint16 port, const QString& body) {
    QUrl address(url);
    if (address.port() < 0) address.setPort(port);
    return Call(body.toUtf8()).at(QString::fromLatin1(address.toEncoded()));
}

Request requestOf(const char* caller, Envelope envelope) {  // the text in caller must live as long as the Request
    return Request(caller, "").envelope(envelope).login(Request::Login::HasToken);
}

}  // namespace

qint64 CloudNetBase::cloudNetPost(const QString& url, const QString& body, const QString& caller, QJsonObject* result) {
    const QByteArray name = caller.toUtf8();
    Request type = requestOf(name.constData(), Envelope::ClassicJson);
    type.header("x-yun-svc-type", "2");
    if (startsBatchTask(url)) type.translate(classic::translateTaskLimit);
    Reply reply;
    const qint64 code = send(type, callTo(url, m_port, body), reply);
    if (result && reply.answered) *result = reply.json;
    return code;
}

qint64 CloudNetBase::cloudNetPost(const QString& url, const QString& body, const QString& caller, QDomElement& root) {
    const QByteArray name = caller.toUtf8();
    Request type = requestOf(name.constData(), Envelope::ClassicXml);
    type.body(Request::Body::Xml).header("x-yun-svc-type", "2");
    Reply reply;
    const qint64 code = send(type, callTo(url, m_port, body), reply);
    if (reply.answered) root = reply.xml.documentElement();
    return code;
}

qint64 CloudNetBase::cloudNetPost(const QString& url, const QString& body, const int&, QJsonObject& result) {
    Request type = requestOf("CloudNetBase::cloudNetPost", Envelope::None);
    type.headers(Request::HeaderSet::LoginOnly).emptyAnswer(net::Success);
    Call call = callTo(url, m_port, body);
    call.with("Content-Type", "application/json;charset=utf-8")
        .with("x-DeviceInfo", AccountNetConfig::instance()->values().deviceInfo);
    Reply reply;
    const qint64 code = send(type, call, reply);
    const QJsonDocument answer = QJsonDocument::fromJson(reply.text.toUtf8());
    if (reply.answered && answer.isObject()) result = answer.object();
    return code;
}

bool CloudNetBase::checkShouldLogin(qint64 code) {
    checkError(code);
    return net::isInvalidLoginCode(code);
}

qint64 CloudNetBase::readRespon(Request::Envelope kind, const QString& url, const QString& body,
                                const QString& responseHead, const QString& caller, Reply& reply) {
    RequestOptions type;
    type.envelopeKind = kind;
    qint64 code = net::readEnvelope(type, reply);
    if (kind == Envelope::ClassicJson && startsBatchTask(url)) code = classic::translateTaskLimit(reply, code);
    if (code == net::Success) return code;
    CLOUD_LOG(level::critical) << caller << " Http response parser failure, userName = "
                               << AccountDesensitization(m_accountData.userName) << ", parser result = " << code
                               << ", url = " << urlForLog(url) << ", body = " << bodyForLog(body)
                               << ", response head = " << bodyForLog(responseHead)
                               << ", response body = " << bodyForLog(reply.text);
    checkError(code);
    return code;
}

qint64 CloudNetBase::parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                                        const QString& responseBody, QJsonDocument& document, const QString& caller) {
    Reply reply;
    reply.text = responseBody;
    const qint64 code = readRespon(Envelope::ClassicJson, url, body, responseHead, caller, reply);
    document = QJsonDocument(reply.json);
    return code;
}

qint64 CloudNetBase::parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                                        const QString& responseBody, QDomDocument& document, const QString& caller) {
    Reply reply;
    reply.text = responseBody;
    const qint64 code = readRespon(Envelope::ClassicXml, url, body, responseHead, caller, reply);
    document = reply.xml;
    return code;
}
