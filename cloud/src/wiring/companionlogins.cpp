#include "wiring/companionlogins.h"

#include "base/async/asynop.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/serviceipcmanager.h"

// By a job of its own. A companion that hasn't been there yet gets the login when it comes.
template <class Zone>
static void tell(const QString& account) {
    AsynOp::run([account] {
        Zone* const zone = Zone::instance();
        if (zone->hasMetPeer()) zone->updateAccount(account);
    });
}

void tellCompanions(RequestLayer layer, const QString& account) {
    tell<CCloudSyncZone>(account);
    tell<CCloudBackupZone>(account);
    if (layer == RequestLayer::Classic)
        AsynOp::run([account] { CServiceIpcManager::instance()->updateAccount(account); });
}

[[maybe_unused]] static const bool isInstalled = (setLoginAnnouncer(tellCompanions), true);
