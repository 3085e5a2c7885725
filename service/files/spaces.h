#pragma once
// All spaces of the service. A space is created when it is first asked for, and exists as long as the service.
#include <QHash>
#include <memory>

#include "service/files/communities.h"
#include "service/files/space.h"

namespace cloudservice {

class Spaces {
public:
    Space& personal(const QString& account) { return get("personal " + account); }
    Space& mounted(const QString& account) { return get("mounted " + account); }
    Space& safeBox(const QString& account) { return get("safe box " + account); }

    // Both return the files of a family or group. `part` names a separate file tree, such as a family's "albums".
    // sharedFor() throws a Refusal if the account may not write to the family or group.
    Space& shared(const QString& id, const char* part = "") { return get("shared " + id + '/' + part); }
    Space& sharedFor(const QString& account, const QString& id) {
        communities.get(id, account, Member::Writer);
        return shared(id);
    }
    // Looks for a file or folder in all families and groups of the account. Returns the space that has it, or null.
    Space* sharedWith(const QString& account, const QString& nodeId) {
        for (const Community& community : communities.of(account, Community::Kind::Any)) {
            std::lock_guard lock(m_mutex);
            for (auto space = m_spaces.cbegin(); space != m_spaces.cend(); ++space)
                if (space.key().startsWith("shared " + community.id + '/') && (*space)->find(nodeId))
                    return space->get();
        }
        return nullptr;
    }

    Communities communities;
    Contents contents;
    Clock clock;

private:
    Space& get(const QString& name) {
        std::lock_guard lock(m_mutex);
        std::shared_ptr<Space>& space = m_spaces[name];
        if (!space) space = std::make_shared<Space>(contents, clock);
        return *space;
    }

    std::mutex m_mutex;  // guards m_spaces
    QHash<QString, std::shared_ptr<Space>> m_spaces;
};

}  // namespace cloudservice
