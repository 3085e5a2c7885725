#include "wiring/companionlogins.h"

#include "account/accountmanager.h"
#include "base/async/asynop.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/serviceipcmanager.h"

// Companions work for the current account. Transfers of one that the user has left may still renew its login.
template <class Link>
static void update(Link* link, const QString& account) {
    if (AccountManager::instance()->checkAccountNotChanged(account)) link->updateAccount(account);
}

// By a job of its own. A companion that hasn't been there yet gets the login when it comes.
template <class Zone>
static void tell(const QString& account) {
    AsynOp::run([account] {
        Zone* const zone = Zone::instance();
        if (zone->hasMetPeer()) update(zone, account);
    });
}

void tellCompanions(RequestLayer layer, const QString& account) {
    tell<CCloudSyncZone>(account);
    tell<CCloudBackupZone>(account);
    if (layer == RequestLayer::Classic) AsynOp::run([account] { update(CServiceIpcManager::instance(), account); });
}

[[maybe_unused]] static const bool isInstalled = (setLoginAnnouncer(tellCompanions), true);
