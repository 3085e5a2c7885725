#pragma once
// Families and groups: who is in them and what happened there. Their files are in Spaces. Thread-safe;
// answers are copies.
#include <QDateTime>
#include <QMap>
#include <mutex>

#include "service/files/clock.h"
#include "service/members.h"
#include "service/refusal.h"
#include "service/secrets.h"

namespace cloudservice {

// One entry of a community's feed.
struct Activity {
    QString account;
    QString title;
    QStringList files = {};  // their ids
    int type = 1;
    QString id = randomHex(32);
    QDateTime time = localNow();
};

struct Community {
    enum class Kind { Any, Family, Group };

    QString id, name;
    Kind kind = Kind::Any;
    Members members;
    int platform = 0;  // 1 to 3: its files go by the newer API
    QDateTime created = localNow();

    const Member* member(const QString& account) const {
        for (const Member& member : members)
            if (member.account == account) return &member;
        return nullptr;
    }
};

class Communities {
public:
    // Made when it's new.
    void set(const QString& id, const QString& name, Community::Kind kind, const Members& members) {
        std::lock_guard lock(mutex);
        Community& community = all[id];
        community.id = id;
        community.name = name;
        community.kind = kind;
        community.members = members;
    }

    QString find(const QString& name, Community::Kind kind) const {
        std::lock_guard lock(mutex);
        for (const Community& community : all)
            if (community.name == name && community.kind == kind) return community.id;
        return {};
    }

    // For one of its members who may do at least that much.
    Community get(const QString& id, const QString& account, Member::Role least = Member::Reader) const {
        std::lock_guard lock(mutex);
        const Community community = all.value(id);
        const Member* member = community.member(account);
        if (!member) throw Refusal{Problem::NoMember, "the account isn't in " + id};
        if (member->role < least) throw Refusal{Problem::NoRight, "the member may not do that in " + id};
        return community;
    }

    // Any kind, when it is asked for.
    QVector<Community> of(const QString& account, Community::Kind kind) const {
        std::lock_guard lock(mutex);
        QVector<Community> result;
        for (const Community& community : all)
            if (community.member(account) &&
                (kind == Community::Kind::Any || community.kind == kind || community.kind == Community::Kind::Any))
                result += community;
        return result;
    }

    void setPlatform(const QString& id, int platform) {
        std::lock_guard lock(mutex);
        all[id].platform = platform;
    }

    void note(const QString& id, const Activity& activity) {
        std::lock_guard lock(mutex);
        if (all.contains(id)) feeds[id].append(activity);
    }

    // The latest first.
    QVector<Activity> feed(const QString& id) const {
        std::lock_guard lock(mutex);
        const QVector<Activity> noted = feeds.value(id);
        return {noted.rbegin(), noted.rend()};
    }

private:
    mutable std::mutex mutex;  // guards both
    QMap<QString, Community> all;
    QMap<QString, QVector<Activity>> feeds;  // the latest last: one of thousands costs no copy
};

}  // namespace cloudservice
