#include <QJsonDocument>

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "safeboxkeepalive.h"

namespace {

constexpr int TypeOfTask = 20;

bool isSafeBoxBusinessType(int type) { return type == SafeBoxSpace || type == SafeBoxPds; }

// Only those at the top are asked: a folder's status tells of what lies below it.
bool hasPendingTransfers() {
    const CloudDiskCache& cache = *CloudDiskCache::instance();
    const int account = cache.accountId();
    if (account == -1) return false;
    for (const QString& lsid : cache.uploadListNew(account, QString()) + cache.downloadListNew(account, QString())) {
        const CloudFileBasePtr task = cache.at(lsid);
        if (!task || !isSafeBoxBusinessType(task->businessType)) continue;
        const task::State state = task::state(task->status);
        if (state == task::State::Running || state == task::State::Held) return true;
    }
    return false;
}

void pushSafeBoxSessionToH5() {
    QString session = CloudDiskPDSManager::instance()->getLatestSboxSession();
    if (session.isEmpty()) {
        const AccountManager& accounts = *AccountManager::instance();
        const QString account = accounts.getCurrentAccount();
        AccountLogin::AccountData data;
        if (!account.isEmpty() && accounts.getAccountInfo(account, data)) session = data.safeBoxSessionId;
    }
    if (session.isEmpty()) {
        CLOUD_LOG(level::critical) << "|info=safe box sessionId is empty.";
        return;
    }
    const QJsonDocument json(QJsonObject{{"sessionId", session}});
    QString message = "pushUpdateSafeboxSession\r\n" + QString::fromUtf8(json.toJson(QJsonDocument::Compact));
    ExecNotify(NotifyGeneral, EventSafeBoxSession, &message);
}

void keepSafeBoxOpen() {
    static auto* const keepAlive = new SafeBoxKeepAlive(hasPendingTransfers, pushSafeBoxSessionToH5);
    keepAlive->start();
}

}  // namespace

CloudDiskPDSManager::CloudDiskPDSManager() = default;
CloudDiskPDSManager::~CloudDiskPDSManager() = default;

// It belongs to the account that is at work now: with another login it would open that one's requests to a
// stranger's safe box.
void CloudDiskPDSManager::setLatestSboxSession(QString sessionId) {
    holdSecret(SecretOf::Login, sessionId);
    const QString account = CloudDiskCache::instance()->accountName();
    QMutexLocker lock(&m_sessionMutex);
    m_latestSboxSession = sessionId;
    m_sboxAccount = account;
}

void CloudDiskPDSManager::takeSboxSession(int businessType, const QString& sessionId) {
    if (isSafeBoxBusinessType(businessType) && !sessionId.isEmpty()) setLatestSboxSession(sessionId);
}

QString CloudDiskPDSManager::getLatestSboxSession() {
    const QString account = CloudDiskCache::instance()->accountName();
    QMutexLocker lock(&m_sessionMutex);
    return m_sboxAccount == account ? m_latestSboxSession : QString();
}

// In one step for the account that the client has: another may log in at any time, and a page may bring a newer one.
QString CloudDiskPDSManager::sessionFor(const CloudFileBase& task, const QString& account, bool isForSafeBox) {
    const QString own = task.getSessionId();
    if (isForSafeBox) holdSecret(SecretOf::Login, own);
    QMutexLocker lock(&m_sessionMutex);
    if (m_sboxAccount == account && !m_latestSboxSession.isEmpty()) return m_latestSboxSession;
    if (isForSafeBox) {
        m_latestSboxSession = own;
        m_sboxAccount = account;
    }
    return own;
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
    if (!account.isEmpty() && (type < GroupPds || type > SafeBoxPds)) {  // those spaces have managers of their own
        client = QSharedPointer<CloudPDSNet>::create(account);
        code = client->login();
    }
    if (code != net::Success) {
        CLOUD_LOG(level::critical) << " name = " << AccountDesensitization(account) << ", user login failure.";
        return {};
    }
    client->setRouterAddr("personal");
    client->setSessionid(sessionFor(*task, account, isSafeBoxBusinessType(type)));
    client->setNetworkOptStatus(m_networkOptStatus);
    if (isSafeBoxBusinessType(type)) keepSafeBoxOpen();
    return client;
}

PdsDisk::Client CloudDiskPDSManager::makeClient(const QString& account, int businessType, const QString& sessionId) {
    return CloudNetFactory::pdsCreate(account, businessType, sessionId);
}
TaskStore& CloudDiskPDSManager::store() const { return *CloudDiskCache::instance(); }
