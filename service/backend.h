#pragma once
// Everything the handlers work on. Each member guards itself; a handler holds no lock from one call to the next.
#include <QMap>

#include "service/accounts.h"
#include "service/faults.h"
#include "service/secrets.h"

namespace cloudservice {

// Where the modules can be reached: each has ports of its own, as it would have a host of its own.
struct ModuleAddress {
    QString http, https;
};

struct Backend {
    Secrets secrets;
    Accounts accounts{secrets};
    Faults faults;
    QMap<QString, ModuleAddress> modules;  // not changed once the service listens
};

}  // namespace cloudservice
