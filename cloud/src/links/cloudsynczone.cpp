#include "links/cloudsynczone.h"

#include "account/accountmanager.h"
#include "base/regutil.h"
#include "links/linkusers.h"

template class Singleton<CCloudSyncZone>;

CCloudSyncZone::CCloudSyncZone()
    : CompanionLink({"CCloudSyncZone", AccountKeys::Sync, "CLOUD_SHAER_MEMORY", "SYNC_SHAER_MEMORY",
                     "SYNC_CLOUD_TRANSFERINFO_SHARE_MEMORY", "Global\\__SYNC_SERVER_READY_EVENT__"}) {
    listenToPushes();
    open();
}

CCloudSyncZone::~CCloudSyncZone() {
    close();
    LinkUsers::await(this);
}

void CCloudSyncZone::meetPeer() {
    greetPeer();
    m_isConnectToSync = !owesLogin();
}

void CCloudSyncZone::greetPeer() { updateAccount(AccountManager::instance()->getCurrentAccount()); }

void CCloudSyncZone::noteLogin(const QString& account, bool isLogon) {
    m_nTransListSyncingCnt = 0;
    m_nTransListWaitingCnt = 0;
    m_nTransListSyncingStatusCnt = 0;
    const QString key = regUtil::accountKey(account);
    if (!regUtil::CheckRegistryKeyExist(key)) regUtil::CreateRegPathIfNotExists(key);
    regUtil::WriteRegistryValue(key, "bLogin", isLogon ? "1" : "0");
}
