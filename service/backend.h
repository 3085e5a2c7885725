#pragma once
// The service's data, which all request handlers share. Any thread may use its members.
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

// The addresses of one module of the service, such as "group". Some modules have ports of their own.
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
    QMap<QString, ModuleAddress> modules;  // by name; filled before the service starts, then only read
    // Secrets that sign or encrypt some requests. Clients get the same ones from Cloud::clientSettings().
    const QByteArray clientKey = secrets.make(16).toLatin1(), presenceKey = secrets.make(16).toLatin1(),
                     logKey = secrets.make(16).toLatin1(), partnerKey = secrets.make(64).toLatin1(),
                     partnerSecret = secrets.make(64).toLatin1();
    Tickets tickets{secrets};
    Presence presence;
    Logs logs;
    const SafeBoxKeys safeBoxKeys{secrets};

    void requireRoom(const Account& account, const Space& space, qint64 size) const;
    // Begins an upload that the client will send in one piece, and returns the address for it. If the service already
    // has the content, the client needn't send anything: the file exists at once, and the address is empty.
    QString announce(Upload& upload, bool secure);
    // Creates the file of an upload. If a file with the upload's fileId exists, it gets the new content instead.
    Node keep(const Upload& upload, const ContentPtr& content);
    Node complete(const Upload& upload);  // checks the received bytes, then calls keep()
    // Locked while a request checks whether a folder has a file already, and creates the file. Otherwise the same
    // request, sent twice at the same time, could create two files.
    std::recursive_mutex naming;

    // These functions make new addresses for file bytes: https if `secure`, else http.
    QString downloadAddress(const ContentPtr& content, const QString& name, bool secure, bool takesLogin = false,
                            int seconds = Addresses::Seconds);
    QString thumbnail(const Node& node, bool secure);  // empty if it is no picture
    QString partAddress(const Upload& upload, int part, bool cdn, bool secure);
    QString wholeAddress(const Upload& upload, bool secure);

private:
    QString base(bool secure) const { return secure ? modules["user"].https : modules["user"].http; }
};

}  // namespace cloudservice
