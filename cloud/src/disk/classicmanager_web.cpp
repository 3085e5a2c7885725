#include <QFileInfo>
#include <QSaveFile>
#include <QUrl>

#include "account/accountnetconfig.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "disk/classicmanager.h"
#include "net/businesstype.h"
#include "net/filetransfer.h"
#include "platform/filetruth.h"

namespace {

QString encoded(const QString& text) { return QString::fromLatin1(text.toUtf8().toPercentEncoding()); }

// Returns the space to whose server the address leads. The servers of families and groups need headers of their own.
int spaceOfAddress(const QString& url) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const auto isOn = [host = QUrl(url).host()](const QString& service) {
        return !host.isEmpty() && QUrl(service).host() == host;
    };
    if (isOn(config.albumUrl)) return FamilySpace;
    return isOn(config.groupUrl) ? GroupSpace : PersonalSpace;
}

}  // namespace

int ClassicManager::signedInPage(const QString& account, SignIn signIn, const QString& page, QString& url) {
    qint64 code;
    const auto client = personalNet(account, code);
    if (!client) return net::Failed;
    QString address;
    code = (client.data()->*signIn)(address);
    if (code != net::Success && m_facts.tellsSignInFailure) return int(code);
    url = address.isEmpty() ? address : address + encoded(page);
    CLOUD_LOG(level::info) << " return string = " << urlForLog(url);
    return net::Success;
}

int ClassicManager::getRecycleUrl(QSharedPointer<CloudFileBase> node, QString& url) {
    return signedInPage(accountOf(node), &CloudNet::webLoginUrl, AccountNetConfig::instance()->values().recycleBinPage,
                        url);
}

int ClassicManager::getChangePasswordUrl(QSharedPointer<CloudFileBase> node, QString& url) {
    return signedInPage(accountOf(node), &CloudNet::webLoginUrl,
                        AccountNetConfig::instance()->values().changePasswordPage, url);
}

int ClassicManager::getZavizoWebUrl(QSharedPointer<CloudFileBase> node, QString& url) {
    return signedInPage(accountOf(node), &CloudNet::webLoginUrl, AccountNetConfig::instance()->values().webHomePage,
                        url);
}

int ClassicManager::getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase> node, QString& url) {
    return signedInPage(accountOf(node), &CloudNet::webLoginUrlEx, {}, url);
}

int ClassicManager::getAIWebchatUrl(QSharedPointer<CloudFileBase> node, QString& url) {
    return signedInPage(accountOf(node), &CloudNet::webLoginAIWebchatUrl, {}, url);
}

int ClassicManager::getShareUrl(QSharedPointer<CloudFileBase> node, QString& url, const QString& shareLink,
                                const QString&, const QString& accessCode) {
    qint64 code;
    const auto client = personalNet(accountOf(node), code);
    if (!client) return net::Failed;
    const QString link = accessCode.isEmpty() ? shareLink : shareLink + "&PC=" + accessCode;
    QString address;
    if (client->webLoginShareUrl(address) != net::Success) address.clear();  // the share opens without a login, too
    url = address.isEmpty() ? link : address + encoded(link);
    return net::Success;
}

int ClassicManager::getWebLoginUrl(int id, QString& url) {
    QString address;
    const int code = signedInPage(accountOf(id), &CloudNet::webLoginUrl, {}, address);
    if (code != net::Success || address.isEmpty()) return code != net::Success ? code : int(net::Failed);
    url = address;
    return net::Success;
}

int ClassicManager::h5GetAccountTicket(const QString& account, QString& source, QString& ticket) {
    qint64 code;
    const auto client = personalNet(account, code);
    if (!client) return net::Failed;
    if (source.isEmpty() || !m_facts.takesTicketSource) source = "001005";
    return int(client->queryTempTicket(source, ticket));
}

qint64 ClassicManager::passthrough(QString account, const QString& url, const QString& request, QString& response,
                                   bool xmlToJson, bool toBase64) {
    const Net client = clientForPage(account, url);
    if (!client) return account.isEmpty() ? net::Unusable : net::Failed;
    return client->passthrough(url, request, response, xmlToJson, toBase64);
}

qint64 ClassicManager::passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                   bool toBase64) {
    return CloudNetBase::passthroughNotLogin(url, request, response, xmlToJson, toBase64);
}

ClassicManager::Net ClassicManager::clientForPage(const QString& account, const QString& url) {
    return account.isEmpty() ? Net() : clientFor(account, spaceOfAddress(url));
}

// Doesn't replace an existing file. The new file gets its name only when it is complete. The address may lead to any
// server, so the request has none of the headers that describe this client.
int ClassicManager::downloadFileNotLogin(const QString& url, const QString& localPath) {
    if (url.isEmpty() || localPath.isEmpty() || QFileInfo::exists(localPath)) {
        CLOUD_LOG(level::debug) << " not downloaded, url = " << urlForLog(url) << ", path = " << localPath;
        return net::Failed;
    }
    QSaveFile file(localPath);
    const bool hasCome = file.open(QIODevice::WriteOnly) &&
                         net::download({url, {}, {}, {}}, 0, file, {}) == net::Success && commitWhole(file);
    return hasCome ? 0 : 1;
}

qint64 ClassicManager::h5GetDownloadUrl(const CloudH5DownloadRequest& request, QString& url) {
    const Net client = clientFor(request.account, request.businessType);
    if (!client) return net::Failed;
    CloudNetDownloadRequestParam param;
    param.contentID = request.sid;
    param.fileType = getCloudFileBaseType(request.contentType, request.businessType, false);
    param.path = request.serverFilePath;
    if (param.path.endsWith("/" + request.sid)) param.path = folderOf(param.path);
    QString cdnUrl;
    const qint64 code = client->getDownloadFileUrl(param, url, cdnUrl, request.businessRootSid);
    if (code == net::Success && !url.isEmpty()) return net::Success;
    CLOUD_LOG(level::critical) << " name = " << request.name << ", sid = " << request.sid << ", url got is empty.";
    return net::Failed;
}
