#pragma once
// The families and groups, with their members and feeds. Their files are in Spaces. "Community" stands for both kinds.
// Thread-safe; functions return copies.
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
    QStringList files = {};  // ids of the files that the activity is about
    int type = 1;
    QString id = randomHex(32);
    QDateTime time = localNow();
};

struct Community {
    enum class Kind { Any, Family, Group };

    QString id, name;
    Kind kind = Kind::Any;
    Members members;
    int platform = 0;  // 1 to 3: clients upload its files by the PDS API, otherwise by the classic one
    QDateTime created = localNow();

    const Member* member(const QString& account) const {
        for (const Member& member : members)
            if (member.account == account) return &member;
        return nullptr;
    }
};

class Communities {
public:
    // Creates the community with this id, or changes it if it exists.
    void set(const QString& id, const QString& name, Community::Kind kind, const Members& members) {
        std::lock_guard lock(m_mutex);
        Community& community = m_all[id];
        community.id = id;
        community.name = name;
        community.kind = kind;
        community.members = members;
    }

    QString find(const QString& name, Community::Kind kind) const {
        std::lock_guard lock(m_mutex);
        for (const Community& community : m_all)
            if (community.name == name && community.kind == kind) return community.id;
        return {};
    }

    // Returns the community if the account has at least this role in it. Throws a Refusal otherwise.
    Community get(const QString& id, const QString& account, Member::Role least = Member::Reader) const {
        std::lock_guard lock(m_mutex);
        const Community community = m_all.value(id);
        const Member* member = community.member(account);
        if (!member) throw Refusal{Problem::NoMember, "the account isn't in " + id};
        if (member->role < least) throw Refusal{Problem::NoRight, "the member may not do that in " + id};
        return community;
    }

    // Returns the families or the groups in which the account is a member, or both with Kind::Any. A community whose
    // own kind is Any counts as a family and as a group.
    QVector<Community> of(const QString& account, Community::Kind kind) const {
        std::lock_guard lock(m_mutex);
        QVector<Community> result;
        for (const Community& community : m_all)
            if (community.member(account) &&
                (kind == Community::Kind::Any || community.kind == kind || community.kind == Community::Kind::Any))
                result += community;
        return result;
    }

    void setPlatform(const QString& id, int platform) {
        std::lock_guard lock(m_mutex);
        m_all[id].platform = platform;
    }

    void note(const QString& id, const Activity& activity) {
        std::lock_guard lock(m_mutex);
        if (m_all.contains(id)) m_feeds[id].append(activity);
    }

    // Returns the entries of a community's feed, the latest first.
    QVector<Activity> feed(const QString& id) const {
        std::lock_guard lock(m_mutex);
        const QVector<Activity> noted = m_feeds.value(id);
        return {noted.rbegin(), noted.rend()};
    }

private:
    mutable std::mutex m_mutex;  // guards all below
    QMap<QString, Community> m_all;
    QMap<QString, QVector<Activity>> m_feeds;  // by community id; the latest entry is last, so that adding one is fast
};

}  // namespace cloudservice
