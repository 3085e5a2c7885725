#include "wiring/companionlogins.h"

#include "account/accountmanager.h"
#include "base/async/threadpool.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/linkusers.h"
#include "links/serviceipcmanager.h"

// Companions work for the current account. Transfers of one that the user has left may still renew its login.
template <class Link>
static void update(Link& link, const QString& account) {
    if (AccountManager::instance()->checkAccountNotChanged(account)) link.updateAccount(account);
}

// A silent companion holds its job up, and is to hold up no other.
static ThreadPool& jobs() {
    static ThreadPool& only = ThreadPool::ofProcess(0, 64, 1000, "companionLogins");
    return only;
}

// By a job of its own. A companion that hasn't been there yet gets the login when it comes.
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
