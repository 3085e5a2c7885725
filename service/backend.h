#pragma once
// Everything the handlers work on. Each member guards itself; a handler holds no lock from one call to the
// next.
#include <QMap>
#include <mutex>

#include "service/accounts.h"
#include "service/addresses.h"
#include "service/faults.h"
#include "service/files/spaces.h"
#include "service/files/uploads.h"
#include "service/logs.h"
#include "service/presence.h"
#include "service/safeboxkeys.h"
#include "service/skins.h"
#include "service/tasks.h"
#include "service/tickets.h"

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
    Tasks tasks;
    Skins skins;
    QMap<QString, ModuleAddress> modules;  // not changed once the service listens
    // Keys that sign what carries no login; the client has the same.
    const QByteArray clientKey = secrets.make(16).toLatin1(), presenceKey = secrets.make(16).toLatin1(),
                     logKey = secrets.make(16).toLatin1(), partnerKey = secrets.make(64).toLatin1(),
                     partnerSecret = secrets.make(64).toLatin1();
    Tickets tickets{secrets};
    Presence presence;
    Logs logs;
    const SafeBoxKeys safeBoxKeys{secrets};

    void requireRoom(const Account& account, const Space& space, qint64 size) const;
    // Announces an upload that comes in one stream and returns its address. Empty when the service has the
    // bytes: then the file is made at once.
    QString announce(Upload& upload, bool secure);
    // Makes the upload's file, or gives the one that is there its new bytes.
    Node keep(const Upload& upload, const ContentPtr& content);
    Node complete(const Upload& upload);  // one whose bytes have arrived
    // Held from the look at a name to the file that takes it: requests for one name may come side by side.
    std::recursive_mutex naming;

    // Fresh addresses for file bytes, with the scheme by which they were asked for.
    QString downloadAddress(const ContentPtr& content, const QString& name, bool secure, bool takesLogin = false,
                            int seconds = Addresses::Seconds);
    QString thumbnail(const Node& node, bool secure);  // empty when it's no picture
    QString partAddress(const Upload& upload, int part, bool cdn, bool secure);
    QString wholeAddress(const Upload& upload, bool secure);

private:
    QString base(bool secure) const { return secure ? modules["user"].https : modules["user"].http; }
};

}  // namespace cloudservice
