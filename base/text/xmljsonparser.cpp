/*
 * Reads the XML token by token and keeps a stack of the elements that are still open. A start tag
 * pushes an element with its attributes, text goes to the top one, and an end tag pops it and adds
 * its value to the one below. What the bottom entry has collected in the end is the result, which
 * can then be written as compact JSON.
 */
#include "base/text/xmljsonparser.h"

#include <QJsonDocument>
#include <QXmlStreamReader>
#include <vector>

#include "base/text/wellformed.h"

namespace {
constexpr size_t MaxDepth = 200;

struct Element {
    QString name;
    QVariantMap members;
    QString text;

    // The second value for a name turns the first into a list: "a", then "b", gives ["a", "b"].
    // value() returns only strings and maps, so a list found here always comes from such a
    // repetition. An attribute and a child element with the same name share a list, too.
    void add(const QString& member, const QVariant& value) {
        QVariant& place = members[member];
        if (!place.isValid()) {
            place = value;
            return;
        }
        QVariantList list = place.type() == QVariant::List ? place.toList() : QVariantList{place};
        place.clear();  // else `list` would share its data with `place`, and the next line would copy all elements
        list << value;
        place = list;
    }
    QVariant value() const {
        if (members.isEmpty()) return text;
        // Drops the line breaks and indents between child elements.
        if (text.trimmed().isEmpty()) return members;
        QVariantMap all = members;
        all.insert("text", text);
        return all;
    }
};
}  // namespace

int XmlJsonParser::convertXmltoJson(const QString& xml, QVariant& json) {
    json = {};
    std::vector<Element> open(1);  // the first stands for the document itself
    QXmlStreamReader reader(wellFormedXml(xml));
    // Otherwise a prefix without a declaration would be an error.
    reader.setNamespaceProcessing(false);
    // The bottom entry counts as well. The 200th nested element makes the size 201, which ends the
    // loop, and the size check below then refuses the text.
    while (!reader.atEnd() && open.size() <= MaxDepth) {
        switch (reader.readNext()) {
            case QXmlStreamReader::StartElement: {
                Element element;
                element.name = reader.qualifiedName().toString();
                for (const auto& attribute : reader.attributes())
                    element.add(attribute.qualifiedName().toString(), attribute.value().toString());
                open.push_back(element);
                break;
            }
            case QXmlStreamReader::EndElement: {
                const Element element = std::move(open.back());
                open.pop_back();
                open.back().add(element.name, element.value());
                break;
            }
            // Appends, because child elements can split the text into several pieces.
            case QXmlStreamReader::Characters: open.back().text += reader.text(); break;
            case QXmlStreamReader::DTD: return 1;  // its entities could expand to gigabytes of text
            default: break;
        }
    }
    if (reader.hasError() || open.size() != 1) return 1;
    json = open.front().members;
    return 0;
}

void XmlJsonParser::writeJsontostring(QString& text, const QVariant& json) {
    text =
        json.isValid() ? QString::fromUtf8(QJsonDocument::fromVariant(json).toJson(QJsonDocument::Compact)) : QString();
}
