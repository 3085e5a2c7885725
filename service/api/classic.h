#pragma once
// Functions for handlers of the classic API's XML requests. These call a folder "catalog" and a file "content".
#include "service/api/api.h"

namespace cloudservice {

// Returns the space that a request is for: the safe box if the request was sent to the safe box's interface, else the
// account's disk. Throws a Refusal if the safe box isn't open.
Space& spaceOf(const XmlCall& call);
bool isForSafeBox(const XmlCall& call);

// Makes a handler for an operation that wraps its fields in an element with this name, such as <getFileVerInfoReq>.
Api::XmlHandler inside(const char* element, const Api::XmlHandler& handler);

// Handlers that work for the personal disk and for the safe box. `result` is the name of the element that they add to
// the answer.
void listCatalog(XmlCall& call);
void createCatalog(XmlCall& call);
void uploadAddress(XmlCall& call);
void listVersions(XmlCall& call, const char* result);
void taskState(XmlCall& call, const char* result);

Node fileNamedBy(const XmlCall& call);  // returns the file with the request's contentID

// Returns the content of a version of the file. Version 1 is the oldest. If the number is -1 or empty, returns the
// current content.
ContentPtr versionOf(const Node& node, const QString& number);

// Throw a Refusal unless the text of this element is the account that is logged in.
void requireOwn(const XmlCall& call, const char* element);
void requireOwn(const XmlCall& call, const QDomElement& parent, const char* element);

// Convert between the ids of the classic API and those of a Space. Only the root folder's ids differ.
QString fromCatalogId(const QString& id);
QString toCatalogId(const QString& id);

void describe(const XmlCall& call, QDomElement parent, const Node& node);

// Returns the texts of a list's items. Throws a Refusal if the list's attribute "length" is wrong.
QStringList readList(const QDomElement& list, const char* item);

}  // namespace cloudservice
