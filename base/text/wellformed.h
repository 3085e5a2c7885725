#pragma once
// Replaces invalid characters in texts from outside by U+FFFD, such as half of a surrogate pair in a name. Otherwise
// the database would also lose the character beside it, and the XML reader would refuse the whole answer.
#include <QByteArray>
#include <QString>

#include "base/api.h"

CLOUD_API QString wellFormed(const QString& text);
// Replaces only invalid characters that are written as escapes, such as "\ud800". The text must be valid UTF-8.
CLOUD_API QByteArray wellFormedJson(QByteArray json);
// Also replaces references to invalid characters, such as "&#xD800;". Two references may form a valid surrogate pair.
CLOUD_API QString wellFormedXml(const QString& xml);
