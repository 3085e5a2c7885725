#pragma once
// Everything the handlers work on. Each member guards itself; a handler holds no lock from one call to the
// next.
#include <QMap>

#include "service/accounts.h"
#include "service/addresses.h"
#include "service/faults.h"
#include "service/files/spaces.h"
#include "service/files/uploads.h"

namespace cloudservice {

// Where the modules can be reached: each has ports of its own, as it would have a host of its own.
struct ModuleAddress {
    QString http, https;
};

struct Backend {
    explicit Backend(const QString& folder) : store(folder) {}

    Secrets secrets;
    Accounts accounts{secrets};
    Addresses addresses{secrets};
    Faults faults;
    Store store;
    Uploads uploads{store};
    Spaces spaces;
    QMap<QString, ModuleAddress> modules;  // not changed once the service listens
};

}  // namespace cloudservice
