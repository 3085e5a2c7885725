#pragma once
// Replaces invalid characters in texts from outside by U+FFFD, such as half of a surrogate pair in a name. Otherwise
// the database would also lose the character beside it, and the XML reader would refuse the whole answer.
#include <QByteArray>
#include <QString>

#include "base/api.h"

CLOUD_API QString wellFormed(const QString& text);
// These two also find invalid characters that are written as escapes ("\ud800") in JSON, or as references ("&#xD800;")
// in XML. In XML, a valid surrogate pair may be written as two references.
CLOUD_API QByteArray wellFormedJson(QByteArray json);
CLOUD_API QString wellFormedXml(const QString& xml);
