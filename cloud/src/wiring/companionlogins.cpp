#include "wiring/companionlogins.h"

#include "account/accountmanager.h"
#include "base/async/threadpool.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/linkusers.h"
#include "links/serviceipcmanager.h"

// Sends the login to a companion, but only if `account` is still the current one. Its last transfers may renew its
// login after the user has changed to another account.
template <class Link>
static void update(Link& link, const QString& account) {
    if (AccountManager::instance()->checkAccountNotChanged(account)) link.updateAccount(account);
}

// Each companion is told by a job of its own, so that one that doesn't answer delays no other.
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
