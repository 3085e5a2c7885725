#include <QJsonDocument>

#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "safeboxkeepalive.h"

template class Singleton<CloudDiskPDSManager>;

namespace {

// Returns the safe box's session of the account. After a restart the account has none, so this returns the task's.
QString boxSessionFor(const CloudFileBase& task, const QString& account) {
    return AccountManager::instance()->safeBoxSession(account, task.getSessionId());
}

// Returns a transfer of the safe box that runs, is paused or has failed, or null. It is enough to look at the tasks at
// the top, because a folder's status follows from what lies below it.
CloudFileBasePtr pendingTransfer() {
    const CloudDiskCache& cache = *CloudDiskCache::instance();
    const int account = cache.accountId();
    if (account == -1) return {};
    for (const QString& lsid : cache.uploadListNew(account, QString()) + cache.downloadListNew(account, QString())) {
        const CloudFileBasePtr task = cache.at(lsid);
        if (!task || !isSafeBoxSpace(task->businessType)) continue;
        const task::State state = task::state(task->status);
        if (state == task::State::Running || state == task::State::Held) return task;
    }
    return {};
}

void pushSafeBoxSessionToH5() {
    const CloudFileBasePtr task = pendingTransfer();
    const QString account = task ? CloudDiskCache::instance()->accountOf(*task) : QString();
    if (MailAccount::hasLeft(account)) return;  // the user has logged out, or another one has logged in
    const QString session = task ? boxSessionFor(*task, account) : QString();
    if (session.isEmpty()) {
        CLOUD_LOG(level::critical) << "|info=safe box sessionId is empty.";
        return;
    }
    const QJsonDocument json(QJsonObject{{"sessionId", session}});
    QString message = "pushUpdateSafeboxSession\r\n" + QString::fromUtf8(json.toJson(QJsonDocument::Compact));
    ExecNotify(NotifyGeneral, EventSafeBoxSession, &message);
}

void keepSafeBoxOpen() {
    static auto* const keepAlive = new SafeBoxKeepAlive([] { return bool(pendingTransfer()); }, pushSafeBoxSessionToH5);
    keepAlive->start();
}

}  // namespace

CloudDiskPDSManager::CloudDiskPDSManager() = default;
CloudDiskPDSManager::~CloudDiskPDSManager() = default;

void CloudDiskPDSManager::setLatestSboxSession(QString sessionId) {
    AccountManager::instance()->updateSafeBoxSession(store().accountName(), sessionId, {}, 0);
}

QString CloudDiskPDSManager::getLatestSboxSession() {
    return AccountManager::instance()->safeBoxSession(store().accountName());
}

bool CloudDiskPDSManager::takeSboxSession(const QString& account, int businessType, const QString& sessionId) {
    AccountManager& accounts = *AccountManager::instance();
    if (!isSafeBoxSpace(businessType) || sessionId.isEmpty()) return false;
    return sessionId != accounts.safeBoxSession(account) && accounts.updateSafeBoxSession(account, sessionId, {}, 0);
}

// Also removes the session from the tasks. Otherwise their rows would open the safe box again after a restart.
void CloudDiskPDSManager::closeSafeBox() {
    setLatestSboxSession({});
    QVector<TaskRows::Due> rows;
    for (const CloudFileBasePtr& task : store().book().all()) {
        if (task->getSessionId().isEmpty()) continue;
        task->setSessionId({});
        rows.append({task, {CloudDiskDb::sessionId}});
    }
    store().rows().later(rows);
}

QSharedPointer<CloudNetPDSBase> CloudDiskPDSManager::getCloudNetEx(QSharedPointer<CloudFileBase> task, qint64& code,
                                                                   int businessType) {
    code = net::Failed;
    if (!task) {
        CLOUD_LOG(level::critical) << " Parameter to input is empty.";
        return {};
    }
    const int type = businessType == TypeOfTask ? task->businessType.loadAcquire() : businessType;
    const QString account = store().accountOf(*task);
    QSharedPointer<CloudNetPDSBase> client;
    // The types from GroupPds to SafeBoxPds are only for requests of pages, so they get no client here. Tasks need
    // lower types, such as GroupSpace.
    if (!account.isEmpty() && (type < GroupPds || type > SafeBoxPds)) {
        client = QSharedPointer<CloudPDSNet>::create(account);
        code = client->login();
    }
    if (code != net::Success) {
        CLOUD_LOG(level::critical) << " name = " << AccountDesensitization(account) << ", user login failure.";
        return {};
    }
    const bool isForSafeBox = isSafeBoxSpace(type);
    const QString session = boxSessionFor(*task, account);
    if (isForSafeBox && session.isEmpty()) {  // without a session, the service would use the personal disk
        code = result::SafeBoxClosed;
        return {};
    }
    if (isForSafeBox) holdSecret(SecretOf::Login, session);
    client->setRouterAddr("personal");
    client->setSessionid(session);
    client->setNetworkOptStatus(m_networkOptStatus);
    if (isForSafeBox) keepSafeBoxOpen();
    return client;
}

PdsDisk::Client CloudDiskPDSManager::makeClient(const QString& account, int businessType, const QString& sessionId) {
    return CloudNetFactory::pdsCreate(account, businessType, sessionId);
}
TaskStore& CloudDiskPDSManager::store() const { return *CloudDiskCache::instance(); }
