#pragma once
// The signed addresses under which file bytes travel.
#include <QString>

namespace cloudservice {

class Transfers {
public:
    static bool carriesFiles(const QString& path) {
        return path.startsWith("/download/") || path.startsWith("/upload/");
    }
};

}  // namespace cloudservice
