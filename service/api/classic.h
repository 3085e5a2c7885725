#pragma once
// What the XML interface's file requests have in common. Folders are called catalogs there and files
// contents.
#include "service/api/api.h"

namespace cloudservice {

// The safe box, for requests to its interface, if they carry its session; else the account's disk.
Space& spaceOf(const XmlCall& call);
bool isForSafeBox(const XmlCall& call);

// For an operation whose fields stand in an element of their own.
Api::XmlHandler inside(const char* element, const Api::XmlHandler& handler);

// What both spaces do alike.
void listCatalog(XmlCall& call);
void createCatalog(XmlCall& call);
void uploadAddress(XmlCall& call);
void listVersions(XmlCall& call, const char* result);  // named as the interface calls its answer
void taskState(XmlCall& call, const char* result);

Node fileNamedBy(const XmlCall& call);  // by its contentID

// The bytes of a version: 1 is the oldest, -1 or nothing the current one.
ContentPtr versionOf(const Node& node, const QString& number);

// An element that must name the login's own account.
void requireOwn(const XmlCall& call, const char* element);
void requireOwn(const XmlCall& call, const QDomElement& parent, const char* element);

// The root has a number of its own here.
QString fromCatalogId(const QString& id);
QString toCatalogId(const QString& id);

void describe(const XmlCall& call, QDomElement parent, const Node& node);

// The texts of a list's items; its "length" has to be right.
QStringList readList(const QDomElement& list, const char* item);

}  // namespace cloudservice
