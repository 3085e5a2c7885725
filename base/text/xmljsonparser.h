#pragma once
// Converts XML to JSON, because the host's pages only read JSON.
//
// Each element becomes a member with the element's name:
// - An element with only text becomes a string.
// - Otherwise it becomes an object. Its attributes and child elements are the members, and its text is the member
//   "text".
// - Several elements with the same name and parent become a list.
#include <QString>
#include <QVariant>

#include "base/api.h"

class CLOUD_API XmlJsonParser {
public:
    // Returns 0 on success. Returns 1 if the text isn't valid XML, has a document type declaration (DTD), or has 200 or
    // more levels. Then `json` is an invalid value.
    static int convertXmltoJson(const QString& xml, QVariant& json);
    static void writeJsontostring(QString& text, const QVariant& json);  // empty for an invalid value
};
