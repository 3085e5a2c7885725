#pragma once
// What an answer says of the request as a whole, before anybody looks at what it brought.
//
// Fills the reply's codeText, message, json, data and xml, and returns its result: 0, the service's code, or
// what the description gives for an answer that can't be read. A further form of envelope is a further reader
// in the source file.
#include "net/request.h"

namespace net {

qint64 readEnvelope(const RequestOptions& type, Reply& reply);

// False for a text that is no document, or one that is only made to bring its reader down.
bool readXml(const QString& text, QDomDocument& document);

}  // namespace net
