#include "links/cloudsynczone.h"

#include "account/accountmanager.h"
#include "base/regutil.h"

CCloudSyncZone::CCloudSyncZone()
    : CompanionLink({"CCloudSyncZone", AccountKeys::Sync, "CLOUD_SHAER_MEMORY", "SYNC_SHAER_MEMORY",
                     "SYNC_CLOUD_TRANSFERINFO_SHARE_MEMORY", "Global\\__SYNC_SERVER_READY_EVENT__"}) {
    listenToPushes();
    open();
}

CCloudSyncZone::~CCloudSyncZone() {
    close();
}

void CCloudSyncZone::meetPeer() {
    // Negative: it refuses, or there is nobody to tell of.
    m_isConnectToSync = updateAccount(AccountManager::instance()->getCurrentAccount()) <= 0;
}

void CCloudSyncZone::checkPeer() {
    m_isConnectToSync = checkOnline() == 0;
}

bool CCloudSyncZone::isOnlineAnswer(const QByteArray&, const QByteArray&) const {
    return true;
}

void CCloudSyncZone::noteLogin(const QString& account, bool isLogon) {
    m_nTransListSyncingCnt = 0;
    m_nTransListWaitingCnt = 0;
    m_nTransListSyncingStatusCnt = 0;
    const QString key = regUtil::accountKey(account);
    if (!regUtil::CheckRegistryKeyExist(key)) regUtil::CreateRegPathIfNotExists(key);
    regUtil::WriteRegistryValue(key, "bLogin", isLogon ? "1" : "0");
}
