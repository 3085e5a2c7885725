// Opens web pages in the browser, most of them with the user already logged in. Also passes on requests of the host's
// pages, and controls the companions.
#include "../pages/webpages.h"
#include "../requests/commandtasks.h"
#include "base/refused.h"
#include "classictree.h"
#include "facade/icloudbase.h"

using namespace classic;

// ---- web pages ----

namespace {

using FolderPtr = QSharedPointer<CloudFolder>;

int jumpFrom(const FolderPtr& folder, pages::AddressOf address, const QString& target = {}) {
    if (!folder) return 1;
    pages::jumpTo({[=](QString& url) { return (manager().*address)(folder, url); }, target});
    return 0;
}
int jumpFrom(int folderId, pages::AddressOf address, const QString& target = {}) {
    return jumpFrom(tree().getCloudFolderById(folderId), address, target);
}

// Finds the account whose pages are shown.
int findPageAccount(ICloudBase& facade, FolderPtr& account) {
    const int userId = facade.getH5CurrentUserId();
    int id = userId;
    if (const int code = facade.onH5MailAccIdToCloudAccId(id))
        return REFUSED(code) << " onH5MailAccIdToCloudAccId return failure, error = " << code
                             << ", userId = " << userId;
    account = tree().getCloudFolderById(id);
    return account ? 0 : 1;
}
int jumpFromPage(ICloudBase& facade, pages::AddressOf address) {
    FolderPtr account;
    const int code = findPageAccount(facade, account);
    return code ? code : jumpFrom(account, address);
}

}  // namespace

int ICloudBase::jumpWebRecycle(int folderId) { return jumpFrom(folderId, &ClassicManager::getRecycleUrl); }
int ICloudBase::jumpWebChangePassword(int folderId) {
    return jumpFrom(folderId, &ClassicManager::getChangePasswordUrl);
}
int ICloudBase::jumpWebDocPreview(int folderId, QString docUrl) {
    return jumpFrom(folderId, &ClassicManager::getZavizoWebAuthenticationUrl, docUrl);
}
int ICloudBase::jumpWebZavizo() { return jumpFromPage(*this, &ClassicManager::getZavizoWebUrl); }
int ICloudBase::jumpAIWebchat() { return jumpFromPage(*this, &ClassicManager::getAIWebchatUrl); }
int ICloudBase::jumpWebShare(const QString& shareLink, const QString& unused, const QString& accessCode) {
    FolderPtr account;
    if (const int code = findPageAccount(*this, account)) return code;
    pages::jumpTo({[=](QString& url) { return manager().getShareUrl(account, url, shareLink, unused, accessCode); }});
    return 0;
}

int ICloudBase::h5OpenWebExtractFile(const QString& url, int userId) {
    return pages::openBehindLogin(manager(), url, userId);
}
int ICloudBase::h5OpenWebSite(QString url) { return pages::openWebSite(url); }

// ---- requests that pages have written themselves, and data for pages ----

int ICloudBase::h5Passthrough(QString account, const QString& url, const QString& request, QString& response,
                              bool xmlToJson, bool toBase64, int) {
    return int(manager().passthrough(account, url, request, response, xmlToJson, toBase64));
}
int ICloudBase::h5Passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                              bool toBase64) {
    return int(manager().passthrough(url, request, response, xmlToJson, toBase64));
}
int ICloudBase::h5GetSafeBoxEncryptPwd(const QString& password, QString& out) {
    return manager().h5SafeBoxEncrypt(password, out);
}
int ICloudBase::h5GetCloudDynamicEncryptPwd(const QString& text, QString& out) {
    return manager().h5GetCloudDynamicEncryptPwd(text, out);
}
int ICloudBase::h5GetCloudDynamicAuthentication(const QString& text, QString& out) {
    return manager().h5GetCloudDynamicAuthentication(text, out);
}
int ICloudBase::h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv) {
    return manager().h5AesEncrypt(text, out, key, iv);
}
int ICloudBase::h5GetAccountLoginInfo(const QString& account, QString& token, qint64& value) {
    return manager().h5GetAccountLoginInfo(account, token, value);
}
int ICloudBase::h5SetSafeBoxSession(const QString& account, const QString& session, const QString& time, qint64 value) {
    const int code = manager().h5SetSafeBoxSession(account, session, time, value);
    if (!session.isEmpty()) commands::goOnInSafeBox(account);
    return code;
}
int ICloudBase::isSupportSim(const QString& account) { return manager().isSupportSim(account); }

// ---- companions ----

int ICloudBase::setSyncDiskConfig(SyncDiskConfig& config) { return manager().setSyncDiskConfig(config); }
void ICloudBase::callCloudSyncDiskExe() { manager().callCloudSyncDiskExe(); }
void ICloudBase::closeCloudSyncDiskExe() { manager().closeCloudSyncDiskExe(); }
void ICloudBase::callBackupDiskExe() { manager().callBackupDiskExe(); }
void ICloudBase::closeBackupDiskExe() { manager().closeBackupDiskExe(); }

// ---- reports of usage, which are ignored ----

void ICloudBase::NGBuryingPonte(int, int) {}
void ICloudBase::currentIDBuryingPointe(int) {}
