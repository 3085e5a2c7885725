/*
 * Connects account names with nodes of the shared CloudCache tree and answers simple requests of
 * pages. A name becomes an id by a search from the tree's root, and a node leads back to its
 * account through accountId(). Lists and renames are handed on to listPage() and rename(), while
 * the log requests end in one signature made from the fields, the key and a new random text.
 */
#include "disk/cloudmanager.h"

#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "accountjobs.h"
#include "base/crypto/random.h"
#include "base/log.h"
#include "base/settings.h"
#include "base/text/redact.h"
#include "cache/cloudcache.h"
#include "cache/cloudclassifiedquery.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "net/signature.h"

template class Singleton<CloudManager>;

namespace {

CloudCache& tree() { return *Singleton<CloudCache>::instance(); }

// If nothing is found, id keeps its value. An empty name is refused without a search.
bool findAccount(const QString& name, int& id) {
    const int found = name.isEmpty() ? Tree::NoNode : tree().find(tree().rootId(), name, false);
    if (found == Tree::NoNode) return false;
    id = found;
    return true;
}

}  // namespace

// Designated initializers must stay in the order in which the struct declares its fields.
CloudManager::CloudManager()
    : ClassicManager({.knowsKind113 = false,
                      .takesRoute = false,
                      .takesTicketSource = false,
                      .tellsSignInFailure = false,
                      .tellsGroupsError = true,
                      .copiesAnywhere = false,
                      .storesWithDownloads = false,
                      .isOfDisk = false}) {
    cloudFileStorageDir();  // creates the folder for files that the user opens
}

CloudManager::~CloudManager() = default;

void CloudManager::initAccount(const QString& account) {
    using accountjobs::For;
    // The job holds its own copy of the name, so it doesn't depend on the caller's string.
    accountjobs::post(For::Categories, account, [account] { CloudClassifiedQuery::instance()->initAccount(account); });
    accountjobs::logOn<CCloudBackupZone>(For::BackupDisk, account);
}

// ---- accounts ----

const TaskBook& CloudManager::book() const { return tree().entries().book(); }

QString CloudManager::accountOf(const QSharedPointer<CloudFileBase>& node) const {
    return node ? accountOf(node->id) : QString();
}
QString CloudManager::accountOf(int id) const { return tree().name(tree().accountId(id)); }

bool CloudManager::getCurrentAccountID(int& id) {
    return findAccount(AccountManager::instance()->getCurrentAccount(), id);
}

// The parameter is input and output: if mail id 3 belongs to an account with node 57, id becomes
// 57 and the result is 0.
int CloudManager::onH5MailAccIdToCloudAccId(int& id) {
    const QString account = MailAccount::find(id).account;
    if (findAccount(account, id)) return 0;
    // After a failed search id still holds the mail id, so the log shows what was asked for.
    CLOUD_LOG(level::critical) << " id convert failure.  id = " << id << ", name = " << AccountDesensitization(account);
    return -1;
}

QString CloudManager::chosenDownloadDir() const {
    // The empty default tells the caller that no folder has been stored.
    return SettingsSingleton::instance()->getValue("DefaultDownloadPath", QString()).toString();
}

// ---- what pages ask for ----

qint64 CloudManager::requestList(const H5fileListParam& param, QList<QSharedPointer<CloudFileBase>>& nodes,
                                 int& total) {
    // listPage() also reports a path, for which this interface has no place.
    QString path;
    return listPage(param, nodes, total, path);
}

qint64 CloudManager::h5RenameContent(const H5RenameParam& param) {
    // Only the code reaches the caller; the text about the problem is dropped.
    QString problem;
    return rename(param, problem, nullptr);
}

// Does nothing: the disk's manager searches the categories.
qint64 CloudManager::getIndividualContent(const CloudFindContentRequest&,
                                          std::function<void(QVector<CloudFile2>&, bool)>, bool, bool) {
    return 0;
}

QVector<int> CloudManager::getDownloadListIdsCache(int id) { return tree().getDownloadListIdsCache(id); }

int CloudManager::getTransListCount() {
    const CCloudSyncZone& zone = *CCloudSyncZone::instance();
    // Waiting transfers count, too: 2 running and 3 waiting give 5.
    return zone.get_nTransListSyncingCnt() + zone.get_nTransListWaitingCnt();
}

// ---- the log service ----

QString CloudManager::createNonstr() {
    constexpr int length = 16;
    return randomText(length);
}

QString CloudManager::makeUploadLogFileCMS_SIGN(const QMap<QString, QString>& fields, const H5UploadLogParam& param) {
    // A new random text goes into each signature, so one from an earlier call shouldn't be
    // expected to match.
    return net::logSignature(fields, param.key, createNonstr());
}

QString CloudManager::signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam& param) {
    return makeUploadLogFileCMS_SIGN(params, param);
}
