#include "wiring/companionlogins.h"

#include "account/accountmanager.h"
#include "base/async/threadpool.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/linkusers.h"
#include "links/serviceipcmanager.h"

// Sends the account's login to a companion. Does nothing if the user has changed to another account meanwhile: the last
// transfers of the old account can still renew its login.
template <class Link>
static void update(Link& link, const QString& account) {
    if (AccountManager::instance()->checkAccountNotChanged(account)) link.updateAccount(account);
}

// Each companion gets the login from a job of its own. So a companion that doesn't answer can't delay the others.
static ThreadPool& jobs() {
    static ThreadPool& only = ThreadPool::ofProcess(0, 64, 1000, "companionLogins");
    return only;
}

// Sends the login to one companion, if it has ever connected. Otherwise the companion gets the login when it connects.
template <class Zone>
static void tell(const QString& account) {
    jobs().enqueue([account] {
        const auto zone = LinkUsers::hold<Zone>();
        if (zone->hasMetPeer()) update(*zone, account);
    });
}

void tellCompanions(RequestLayer layer, const QString& account) {
    tell<CCloudSyncZone>(account);
    tell<CCloudBackupZone>(account);
    if (layer == RequestLayer::Classic)
        jobs().enqueue([account] { update(*LinkUsers::hold<CServiceIpcManager>(), account); });
}

void awaitToldCompanions() { jobs().waitForIdle(); }

[[maybe_unused]] static const bool isInstalled = (setLoginAnnouncer(tellCompanions), true);
