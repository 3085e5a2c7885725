#pragma once
// Replaces invalid characters in texts from outside by U+FFFD. A name may contain half of a surrogate pair, for
// example. The database would then lose the character beside it, too, and the XML reader would refuse the whole answer.
#include <QByteArray>
#include <QString>

#include "base/api.h"

CLOUD_API QString wellFormed(const QString& text);
// These two also find invalid characters that are written as escapes ("\ud800") in JSON, or as references ("&#xD800;")
// in XML. In XML, a valid surrogate pair may be written as two references.
CLOUD_API QByteArray wellFormedJson(QByteArray json);
CLOUD_API QString wellFormedXml(const QString& xml);
