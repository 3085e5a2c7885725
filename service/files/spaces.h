#pragma once
// The spaces by their name; each comes into being when it's first asked for and stays as long as the service.
#include <QHash>
#include <memory>

#include "service/files/space.h"

namespace cloudservice {

class Spaces {
public:
    Space& personal(const QString& account) { return get("personal " + account); }
    Space& safeBox(const QString& account) { return get("safe box " + account); }

private:
    Space& get(const QString& name) {
        std::lock_guard lock(mutex);
        std::shared_ptr<Space>& space = spaces[name];
        if (!space) space = std::make_shared<Space>();
        return *space;
    }

    std::mutex mutex;  // guards spaces
    QHash<QString, std::shared_ptr<Space>> spaces;
};

}  // namespace cloudservice
