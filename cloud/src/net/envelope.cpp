#include "net/envelope.h"

#include <QJsonDocument>
#include <QXmlStreamReader>

namespace net {
namespace {

// Qt reads and drops a document's tree recursively: one nested deeply enough exhausts the stack.
constexpr int HarmlessTags = 10000;  // too few for that, however they are nested
constexpr int MaxDepth = 100;        // answers have about ten

bool isTooDeep(const QString& text) {
    if (text.count('<') <= HarmlessTags) return false;
    QXmlStreamReader reader(text);
    reader.setNamespaceProcessing(false);
    for (int depth = 0; !reader.atEnd();) {
        reader.readNext();
        depth += int(reader.isStartElement()) - int(reader.isEndElement());
        if (depth > MaxDepth) return true;
    }
    return reader.hasError();
}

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

qint64 readSuccessFlag(const RequestOptions& type, Reply& reply) {
    parseJson(reply);
    reply.codeText = codeText(reply.json["code"]);
    reply.message = reply.json["message"].toString();
    reply.data = reply.json["data"].toObject();
    return reply.json["success"] == QJsonValue(true) ? qint64(Success) : type.unusableResult;
}

QString xmlResultCode(const RequestOptions& type, const QDomDocument& answer) {
    const QDomElement root = answer.documentElement();
    if (type.envelopeKind == Request::Envelope::ClassicXml)
        return root.tagName() == "result" ? root.attribute("resultCode") : QString();
    // One refusal among several results refuses the request.
    QString code;
    const QDomNodeList results = answer.elementsByTagName("result");
    for (int i = 0; i < results.size(); ++i) {
        if (!code.isEmpty() && resultOfNumber(code) != Success) break;
        code = results.at(i).toElement().attribute("resultCode", code);
    }
    return code;
}

qint64 readClassicXml(const RequestOptions& type, Reply& reply) {
    if (!readXml(reply.text, reply.xml)) return type.unusableResult;
    reply.codeText = xmlResultCode(type, reply.xml);
    return resultOfNumber(reply.codeText, type.unusableResult);
}

}  // namespace

bool readXml(const QString& text, QDomDocument& document) {
    return !isTooDeep(text) && document.setContent(text);
}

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
        case Request::Envelope::SuccessFlag:
            return readSuccessFlag(type, reply);
        case Request::Envelope::None:
            break;
    }
    return Success;
}

}  // namespace net
