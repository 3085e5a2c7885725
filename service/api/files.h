#pragma once
// Functions for handlers of the PDS API that work on files.
#include "service/api/api.h"

namespace cloudservice {

// Returns the space that a request is for. That is a family's or group's space if isShared(), the mounted drive if the
// request was sent to its address, the safe box if the request carries a session of it, and else the account's disk.
Space& spaceOf(const JsonCall& call);
Space& mountedSpace(const JsonCall& call);  // the mounted drive; throws a Refusal if it can't serve the request
bool isShared(const JsonCall& call);        // whether the request is for a family or group

// Returns the name of the hash algorithm for the request's space.
QString hashName(const JsonCall& call);
Digest digestNamed(const QString& name);

QJsonObject describe(const JsonCall& call, const Node& node);

// The page of a longer list that a request's pageInfo asks for. The client names a page by a cursor: `prefix`, then
// the number of items before the page.
class Page {
public:
    explicit Page(const JsonCall& call, const QString& prefix = {});

    int first = 0, size = 100;
    QString next(int count) const;  // `count` items in all; returns the next page's cursor, empty if there is none

private:
    QString m_prefix;
};

}  // namespace cloudservice
