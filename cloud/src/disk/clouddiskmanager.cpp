#include "disk/clouddiskmanager.h"

#include <QDate>
#include <atomic>

#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "accountjobs.h"
#include "base/async/asynop.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "cache/cloudclassifiedquery.h"
#include "cache/clouddiskcache.h"
#include "disk/appcalldocpreview.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/serviceipcmanager.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "net/signature.h"
#include "schedule/transferfacade.h"
#include "skin/cloudskinquery.h"

template class Singleton<CloudDiskManager>;

CloudDiskManager::CloudDiskManager()
    : ClassicManager({.knowsKind113 = true,
                      .takesRoute = true,
                      .takesTicketSource = true,
                      .tellsSignInFailure = true,
                      .tellsGroupsError = false,
                      .copiesAnywhere = true,
                      .storesWithDownloads = true,
                      .isOfDisk = true}) {
    cloudFileStorageDir();  // creates the folder for files that the user opens
}

CloudDiskManager::~CloudDiskManager() = default;

const TaskBook& CloudDiskManager::book() const { return CloudDiskCache::instance()->book(); }

QString CloudDiskManager::accountOf(const QSharedPointer<CloudFileBase>& node) const {
    if (!node) return {};
    return node->getlsid().isEmpty() ? accountOf(node->accountId) : CloudDiskCache::instance()->accountOf(*node);
}
QString CloudDiskManager::accountOf(int userId) const { return MailAccount::ofPage(userId); }

QString CloudDiskManager::chosenDownloadDir() const { return TransferFacade::current().defaultDownloadDir(); }

QString CloudDiskManager::defaultFileStorageDir() {
    const QString chosen = chosenDownloadDir();
    CLOUD_LOG(level::info) << "get Default Download Path: " << chosen;
    return chosen.isEmpty() ? mkDownloadDefaultDir() : chosen;
}

// ---- listings and file operations ----

qint64 CloudDiskManager::requestList(const H5fileListParam& param, QList<QSharedPointer<CloudFileBase>>& nodes,
                                     int& total, QString& path) {
    return listPage(param, nodes, total, path);
}

qint64 CloudDiskManager::h5RenameContent(H5RenameParam& param, QString& problem) {
    QString kept;
    const qint64 code = rename(param, problem, &kept);
    if (code == net::Success && !kept.isEmpty()) param.newName = kept;
    return code;
}

qint64 CloudDiskManager::h5RestoreContentsAsync(const H5RestoreContentsParam& param, QString& taskId) {
    opCloudContentReq request;
    request.taskType = 4;
    request.cloudID = param.cloudID;
    // Without these types, the service would look for a family's files on the personal disk, and for photos among
    // ordinary folders.
    request.sourceType = request.destType = param.businessType;
    request.catalogType = getCloudFileBaseType(0, param.businessType, false);
    request.catalogList = param.directoryIds;
    request.contentList = param.fileIds;
    request.actionType = -1;
    return startTask(param.account, param.businessType, request, taskId);
}

qint64 CloudDiskManager::onH5GetServerDiskInfo(const QString body) {
    qint64 code;
    const auto client = personalNet(AccountManager::instance()->getCurrentAccount(), code);
    return client ? client->getPersonalDisk(body) : net::Failed;
}

qint64 CloudDiskManager::albumpassthrough(QString account, const QString& url, const QString& request,
                                          QString& response, bool xmlToJson, bool toBase64) {
    const Net client = clientForPage(account, url);
    if (!client) return account.isEmpty() ? net::Unusable : net::Failed;
    return client->albumpassthrough(url, request, response, xmlToJson, toBase64);
}

qint64 CloudDiskManager::DownloadFileByUrl(const QString& localPath, const QString& url) {
    return CloudSkinQuery::instance()->downloadSkinPack(url, localPath);
}

// ---- accounts ----

int CloudDiskManager::h5GetZvbEncryptPwd(const QString& text, QString& out) {
    out = CloudNet::zvbEncryptPwd(text);
    return out.isEmpty() ? 1 : 0;
}

int CloudDiskManager::h5GetCloudDynmiacMd5Encrypt(const QString& text, QString& out, int) {
    out = net::hexDigest(text, QCryptographicHash::Md5);
    return 0;
}

bool CloudDiskManager::queryCalendarVIP(int& level) {
    qint64 code;
    const auto client = personalNet(AccountManager::instance()->getCurrentAccount(), code);
    return !client || client->queryCalendarVIP(level);
}

// Always fails: ids of accounts exist in the classic tree only.
int CloudDiskManager::onH5MailAccIdToCloudAccId(int&) { return -1; }

// Tells the service whether this client is running. For accounts with a user domain, the PDS API is used, at a separate
// address if the domain has one for this.
qint64 CloudDiskManager::docPreviewLoginReport(const QString& account, bool online) {
    const AccountManager& accounts = *AccountManager::instance();
    if (account.isEmpty() || accounts.getUserDomainId().isEmpty())
        return ClassicManager::docPreviewLoginReport(account, online);
    RouterAddr route;
    QString host;
    if (accounts.getModuleHostFromUserDomain("vrex", route))
        host = route.httpsUrl.isEmpty() ? route.httpUrl : route.httpsUrl;
    const auto client = CloudNetFactory::pdsCreate(account, PersonalPds, {}).dynamicCast<CloudPDSNet>();
    return client ? client->docPreviewLoginReport(online, host) : net::Failed;
}

// ---- companions and skins ----

qint64 CloudDiskManager::h5SetSyncDiskStateNSD(const H5OnOffNSDReq& request, H5NSDBase& result) {
    return CCloudSyncZone::instance()->setSyncDiskState(request, result) ? 1 : 0;
}
qint64 CloudDiskManager::GetOptionRecordNSD(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    return CCloudSyncZone::instance()->getOptionRecord(request, result);
}
int CloudDiskManager::getTransListCount() {
    if (!CCloudSyncZone::isInstanceExist()) return 0;  // don't create the link only for this
    return CCloudSyncZone::instance()->get_m_nTransListSyncingStatusCnt();
}

qint64 CloudDiskManager::h5GetSkinConfig(QVector<ChangeSkinInfo>& skins) {
    return CloudSkinQuery::instance()->getSkinList(skins);
}
qint64 CloudDiskManager::h5GetGrayStatus() { return CloudSkinQuery::instance()->getGrayStatus(); }
qint64 CloudDiskManager::h5SetSkinStatus(const QString& skinId, int status) {
    return CloudSkinQuery::instance()->setH5Status(skinId, status);
}

void CloudDiskManager::initAccount(const QString& account) {
    using accountjobs::For;
    accountjobs::post(For::Categories, account, [account] {
        CloudClassifiedQuery::instance()->initAccount(account);
        emit AppCallDocPreview::instance()->sigLogin(account);
    });
    accountjobs::logOn<CCloudSyncZone>(For::SyncFolder, account);
    accountjobs::logOn<CCloudBackupZone>(For::BackupDisk, account);
    accountjobs::post(For::ServiceChannel, account, [account] {
        const auto channel = LinkUsers::hold<CServiceIpcManager>();
        channel->updateAccount(account);
        channel->logonAccount(account);
        channel->logoutAccount(account);  // the system service expects all three calls
    });
}

// Starts one job for the whole process, which updates the skins on each new day. It looks at the date twice a minute
// instead of waiting for midnight, because the computer may sleep then.
void CloudDiskManager::initSkin() {
    static std::atomic_flag isAtWork = ATOMIC_FLAG_INIT;
    if (isAtWork.test_and_set()) return;
    AsynOp::run([] {
        using namespace std::chrono_literals;
        QDate refreshed;
        for (auto pause = 2s; ProcessEnd::sleep(pause); pause = 30s) {
            const QDate today = QDate::currentDate();
            if (today == refreshed) continue;
            CloudSkinQuery::instance()->init();
            refreshed = today;
        }
    });
}
