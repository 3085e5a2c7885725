#pragma once
// Reads the envelope of an answer: the part that says whether the service did what it was asked.
//
// readEnvelope() fills the reply's codeText, message, json, data and xml, as far as this form of answer has them. It
// returns 0, the service's error code, or the result that `type` sets for unusable answers. To support another form of
// envelope, add a reader in envelope.cpp.
#include "net/request.h"

namespace net {

qint64 readEnvelope(const cloudcore::RequestOptions& type, cloudcore::Reply& reply);

// Reads an XML document. Replaces invalid characters, but returns false if the text has other errors. Also refuses a
// DTD and elements that are nested more than 100 deep: no real answer has them, and they could exhaust the memory or
// the stack.
bool readXml(const QString& text, QDomDocument& document);

}  // namespace net
