#pragma once
// XML as JSON, for pages that read only the latter.
//
// An element becomes a member, its attributes and child elements the members of its object; one with neither
// is its text. Elements of one name beside each other become a list. Text beside members is the member
// "text".
#include <QString>
#include <QVariant>

#include "base/api.h"

class CLOUD_API XmlJsonParser {
public:
    // 0, or 1 for a text that is no XML, declares a document type or is nested beyond reason; json is then
    // invalid.
    static int convertXmltoJson(const QString& xml, QVariant& json);
    static void writeJsontostring(QString& text, const QVariant& json);  // empty for an invalid value
};
