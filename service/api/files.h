#pragma once
// What the JSON interface's file requests have in common.
#include "service/api/api.h"

namespace cloudservice {

// The space that a request speaks of: the account's disk, its safe box when the request carries that session,
// or a family's or group's when its path is one of theirs.
Space& spaceOf(const JsonCall& call);
Space& mountedSpace(const JsonCall& call);  // refuses what that drive doesn't know
bool isShared(const JsonCall& call);

// The hash algorithm that holds there, as the routes told the client.
QString hashName(const JsonCall& call);
Digest digestNamed(const QString& name);

// How a file or folder is described in answers.
QJsonObject describe(const JsonCall& call, const Node& node);

// A page of a longer list, as the request's pageInfo asks for it. A cursor is the prefix and a position.
class Page {
public:
    explicit Page(const JsonCall& call, const QString& prefix = {});

    int first = 0, size = 100;
    QString next(int count) const;  // the next page's cursor; empty on the last one

private:
    QString prefix;
};

}  // namespace cloudservice
