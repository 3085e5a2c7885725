#pragma once
// The spaces by their owner; each comes into being when it's first asked for and stays as long as the
// service.
#include <QHash>
#include <memory>

#include "service/files/space.h"

namespace cloudservice {

class Spaces {
public:
    Space& personal(const QString& account) { return get("personal " + account); }
    Space& safeBox(const QString& account) { return get("safe box " + account); }

    // A family's or group's, for its members.
    void setMembers(const QString& id, const QStringList& accounts) {
        std::lock_guard lock(mutex);
        members[id] = accounts;
    }
    Space& shared(const QString& id) { return get("shared " + id); }
    Space& shared(const QString& id, const QString& account) {
        {
            std::lock_guard lock(mutex);
            if (!members.value(id).contains(account))
                throw Refusal{Problem::NoMember, "the account isn't in " + id};
        }
        return shared(id);
    }

    Contents contents;

private:
    Space& get(const QString& name) {
        std::lock_guard lock(mutex);
        std::shared_ptr<Space>& space = spaces[name];
        if (!space) space = std::make_shared<Space>(contents);
        return *space;
    }

    std::mutex mutex;                     // guards all below
    QHash<QString, QStringList> members;  // by family or group
    QHash<QString, std::shared_ptr<Space>> spaces;
};

}  // namespace cloudservice
