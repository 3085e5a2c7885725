#pragma once
// Texts from outside in a form that every reader and writer here takes. Names may hold what no text can, half
// a surrogate pair for example; the database then drops its neighbour too, and a reader of XML refuses the
// whole answer. Each such unit becomes U+FFFD, and everything else stays in its place.
#include <QByteArray>
#include <QString>

#include "base/api.h"

CLOUD_API QString wellFormed(const QString& text);
// The same for what is written as an escape or a character reference, which readers resolve. Characters
// beyond 16 bits may come as one reference or as two.
CLOUD_API QByteArray wellFormedJson(QByteArray json);
CLOUD_API QString wellFormedXml(const QString& xml);
