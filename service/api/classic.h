#pragma once
// What the XML interface's file requests have in common. Folders are called catalogs there and files
// contents.
#include "service/api/api.h"

namespace cloudservice {

Space& personalSpace(const XmlCall& call);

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
