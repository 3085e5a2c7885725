#include "net/envelope.h"

#include <QJsonDocument>

namespace net {
namespace {

void parseJson(Reply& reply) {
    reply.json = QJsonDocument::fromJson(reply.text.toUtf8()).object();
}

qint64 readPds(const RequestOptions& type, Reply& reply) {
    parseJson(reply);
    if (!reply.json.contains("code")) return type.unusableResult;
    reply.codeText = codeText(reply.json["code"]);
    reply.message = reply.json["message"].toString();
    reply.data = reply.json["data"].toObject();
    const qint64 code = type.anyZeroSucceeds ? resultOfNumber(reply.codeText) : resultOf(reply.codeText);
    return code == Success && type.dataNeeded && reply.data.isEmpty() ? type.unusableResult : code;
}

qint64 readClassicJson(const RequestOptions& type, Reply& reply) {
    parseJson(reply);
    const QJsonValue code = reply.json["result"].toObject()["resultCode"];
    if (!code.isString()) return type.unusableResult;
    reply.codeText = code.toString();
    return resultOfNumber(reply.codeText, type.unusableResult);
}

qint64 readSigned(const RequestOptions& type, Reply& reply) {
    parseJson(reply);
    if (!reply.json.contains("resultCode")) return type.unusableResult;
    reply.codeText = codeText(reply.json["resultCode"]);
    return reply.codeText == "200" ? qint64(Success) : resultOfNumber(reply.codeText);
}

QDomElement resultElement(const RequestOptions& type, const QDomDocument& answer) {
    const QDomElement root = answer.documentElement();
    if (root.tagName() == "result") return root;
    return type.envelopeKind == Request::Envelope::ClassicXmlAnywhere
               ? answer.elementsByTagName("result").at(0).toElement()
               : QDomElement();
}

qint64 readClassicXml(const RequestOptions& type, Reply& reply) {
    if (!reply.xml.setContent(reply.text)) return type.unusableResult;
    reply.codeText = resultElement(type, reply.xml).attribute("resultCode");
    return resultOfNumber(reply.codeText, type.unusableResult);
}

}  // namespace

qint64 readEnvelope(const RequestOptions& type, Reply& reply) {
    if (reply.text.isEmpty()) return type.emptyResult;
    switch (type.envelopeKind) {
        case Request::Envelope::Pds:
            return readPds(type, reply);
        case Request::Envelope::ClassicXml:
        case Request::Envelope::ClassicXmlAnywhere:
            return readClassicXml(type, reply);
        case Request::Envelope::ClassicJson:
            return readClassicJson(type, reply);
        case Request::Envelope::Signed:
            return readSigned(type, reply);
        case Request::Envelope::None:
            break;
    }
    return Success;
}

}  // namespace net
