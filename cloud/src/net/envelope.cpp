#include "net/envelope.h"

#include <QJsonDocument>
#include <QXmlStreamReader>

#include "base/text/wellformed.h"

namespace net {
namespace {

// In real answers, elements are nested about ten deep. Qt deletes a document recursively, so thousands of levels could
// overflow the stack.
constexpr int MaxDepth = 100;

void parseJson(Reply& reply) {
    // Parse the received bytes, or the text if there are no bytes or they aren't valid UTF-8.
    const bool isWhole = !reply.bytes.isEmpty() && !reply.text.contains(QChar::ReplacementCharacter);
    const QByteArray json = isWhole ? reply.bytes : reply.text.toUtf8();
    reply.json = QJsonDocument::fromJson(wellFormedJson(json)).object();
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
    return reply.codeText == "200" ? Success : resultOfNumber(reply.codeText);
}

qint64 readSuccessFlag(const RequestOptions& type, Reply& reply) {
    parseJson(reply);
    reply.codeText = codeText(reply.json["code"]);
    reply.message = reply.json["message"].toString();
    reply.data = reply.json["data"].toObject();
    if (reply.json["success"] == QJsonValue(true)) return Success;
    const qint64 reason = resultOfNumber(reply.codeText);
    return isInvalidLoginCode(reason) ? reason : type.unusableResult;
}

QString xmlResultCode(const RequestOptions& type, const QDomDocument& answer) {
    const QDomElement root = answer.documentElement();
    if (type.envelopeKind == Request::Envelope::ClassicXml)
        return root.tagName() == "result" ? root.attribute("resultCode") : QString();
    // If one of several results is an error, the whole request counts as refused.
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

// Builds the document element by element. QDomDocument::setContent misreads emoji that are written as references
// ("&#x1F600;"). It also expands all entities that a text declares, which can fill the memory.
bool readXml(const QString& text, QDomDocument& document) {
    document = QDomDocument(QString());
    QXmlStreamReader reader(wellFormedXml(text));
    reader.setNamespaceProcessing(false);
    QDomNode parent = document;
    QString pending;
    const auto addText = [&](bool mayBeBlank) {
        if (!pending.isEmpty() && (mayBeBlank || !pending.trimmed().isEmpty()))
            parent.appendChild(document.createTextNode(pending));
        pending.clear();
    };
    for (int depth = 0; !reader.atEnd();) {
        switch (reader.readNext()) {
            case QXmlStreamReader::StartElement: {
                if (++depth > MaxDepth) return false;
                addText(false);
                QDomElement element = document.createElement(reader.qualifiedName().toString());
                for (const QXmlStreamAttribute& each : reader.attributes())
                    element.setAttribute(each.qualifiedName().toString(), each.value().toString());
                parent = parent.appendChild(element);
                break;
            }
            case QXmlStreamReader::EndElement:
                --depth;
                // In an element without children, blanks may be the value, for example a name. Other blanks are only
                // layout and are left out.
                addText(!parent.hasChildNodes());
                parent = parent.parentNode();
                break;
            case QXmlStreamReader::Characters: pending += reader.text(); break;
            case QXmlStreamReader::DTD: return false;  // the service's answers have no DTD
            default: break;
        }
    }
    return !reader.hasError();
}

qint64 readEnvelope(const RequestOptions& type, Reply& reply) {
    if (reply.text.isEmpty()) return type.emptyResult;
    switch (type.envelopeKind) {
        case Request::Envelope::Pds: return readPds(type, reply);
        case Request::Envelope::ClassicXml:
        case Request::Envelope::ClassicXmlAnywhere: return readClassicXml(type, reply);
        case Request::Envelope::ClassicJson: return readClassicJson(type, reply);
        case Request::Envelope::Signed: return readSigned(type, reply);
        case Request::Envelope::SuccessFlag: return readSuccessFlag(type, reply);
        case Request::Envelope::None: break;
    }
    return Success;
}

}  // namespace net
