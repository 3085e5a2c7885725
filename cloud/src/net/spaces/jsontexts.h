#pragma once
// Copies members of a JSON object into a record:
//
//     take(entry, *folder, at("catalogID", &CloudFolder::setsid), at("createTime", &CloudFolder::setcreateTime));
//
// The type of the setter's parameter decides how a member is read: as a text, or as a time of fourteen digits. A
// missing member gives an empty value.
#include "net/spaces/spaceframe.h"

template <class Set>
struct MemberAt {
    const char* name;
    Set set;
};
template <class Set>
MemberAt<Set> at(const char* name, Set set) {
    return {name, set};
}

template <class Record, class Owner>
void takeMember(const QJsonValue& value, Record& record, void (Owner::*set)(const QString&)) {
    (record.*set)(value.toString());
}
template <class Record, class Owner>
void takeMember(const QJsonValue& value, Record& record, void (Owner::*set)(const QDateTime&)) {
    (record.*set)(spaces::time(value));
}

template <class Record, class... Sets>
void take(const QJsonObject& from, Record& record, const MemberAt<Sets>&... members) {
    (takeMember(from[QLatin1String(members.name)], record, members.set), ...);
}
