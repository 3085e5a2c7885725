// What the host's pages ask for: one request each, by a client of the account and space that the page names. The
// page hears the service's code and decides whether to try again.
#include <QJsonDocument>

#include "base/log.h"
#include "base/text/redact.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"

namespace {

using Client = QSharedPointer<CloudNetPDSBase>;

constexpr qint64 NoClient = net::Failed;
constexpr qint64 NoAccount = -1;

// Null after a log line in the name of the operation.
Client clientFor(const char* operation, const QString& account, int businessType = PersonalPds,
                 const QString& sessionId = {}) {
    const Client client = CloudNetFactory::pdsCreate(account, businessType, sessionId);
    if (!client)
        SpdlogBridge::getInstance().stream(level::critical).at(__FILE__, __LINE__).cloud(operation)
            << "  CloudNetFactory::pdsCreate return failure, name = " << AccountDesensitization(account)
            << ", businessType = " << businessType;
    return client;
}

// A copy is begun by the space that isn't the personal one.
int spaceThatCopies(const H5TransferContentsPDSParam& request) {
    if (request.srcBusinessType != PersonalPds) return request.srcBusinessType;
    switch (request.dstBusinessType) {
        case FamilyPds:
        case FamilyAlbumPds: return FamilyPds;
        case GroupPds: return GroupPds;
        default: return PersonalPds;
    }
}

using Relay = qint64 (CloudNetPDSBase::*)(const QString&, const QString&, QString&, bool, bool);

// The request itself may hold a login and stays out of the log.
qint64 relay(const char* operation, Relay send, const QString& account, const QString& url, const QString& request,
             QString& response, bool xmlToJson, bool toBase64) {
    if (account.isEmpty()) {
        CLOUD_LOG(level::critical) << "account is empty.";
        return NoAccount;
    }
    const Client client = clientFor(operation, account);
    return client ? (*client.*send)(url, request, response, xmlToJson, toBase64) : NoClient;
}

}  // namespace

// ---- files and folders; the service works on them in a task of its own ----

qint64 CloudDiskPDSManager::h5DeleteContentsAsync(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->batchTrash(request, taskId) : NoClient;
}

qint64 CloudDiskPDSManager::h5RestoreContentsAsync(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->batchRestore(request, taskId) : NoClient;
}

qint64 CloudDiskPDSManager::h5BatchDelete(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->batchDelete(request, taskId) : NoClient;
}

qint64 CloudDiskPDSManager::h5RecyclebinClear(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->recyclebinClear(request, taskId) : NoClient;
}

qint64 CloudDiskPDSManager::h5MoveContentsAsync(const H5MoveContentsParam& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->batchMove(request, taskId) : NoClient;
}

// The client only brings the service's answer, which may be a refusal: then there is no task to wait for.
qint64 CloudDiskPDSManager::h5TransferContentsAsync(const H5TransferContentsPDSParam& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.userId, spaceThatCopies(request));
    if (!client) return NoClient;
    QString text;
    const qint64 code = client->createAsyncTaks(request, text);
    if (code != net::Success) return code;
    const QJsonObject answer = QJsonDocument::fromJson(text.toUtf8()).object();
    const QString begun = answer["data"].toObject()["taskId"].toString();
    if (begun.isEmpty()) {
        const qint64 refusal = net::resultOf(net::codeText(answer["code"]));
        return refusal == net::Success ? qint64(net::Failed) : refusal;
    }
    taskId = begun;
    return code;
}

qint64 CloudDiskPDSManager::h5QueryTaskAsync(const InAsyncTaskPDSParam& request, OutAsyncTaskPDSParam& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.userId, request.businessType, request.sessionId);
    return client ? client->queryAsyncTask(request, answer) : NoClient;
}

// ---- versions, previews, addresses ----

qint64 CloudDiskPDSManager::h5GetFileVerInfo(const CloudContentReqBase& request, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->getFileVerInfo(request.contentID, request.revisionID, answer) : NoClient;
}

qint64 CloudDiskPDSManager::h5MgtFileVer(const CloudContentReqBase& request) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->mgtFileVer(request.contentID, request.revisionID) : NoClient;
}

qint64 CloudDiskPDSManager::h5GetVideoData(const H5VideoDataParam& request, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.userId, PersonalPds, request.sessionId);
    return client ? client->getVideoDataInformation(request, answer) : NoClient;
}

qint64 CloudDiskPDSManager::h5GetIndividualContent(const IndividualContent& request, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->getIndividualContent(request, answer) : NoClient;
}

qint64 CloudDiskPDSManager::h5GetDownloadUrl(const CloudH5DownloadRequest& request, QString& url) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->getDownloadUrl(request, url) : NoClient;
}

// ---- the account ----

int CloudDiskPDSManager::onH5GetPersonalDisk(const QString& account, const QString& userDomainId) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    return int(client ? client->getPersonalDisk(account, userDomainId) : NoClient);
}

qint64 CloudDiskPDSManager::h5GetRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    if (!client) return NoClient;
    routes.clear();
    return client->getRoutePolicy(account, routes, answer) ? net::Failed : net::Success;
}

qint64 CloudDiskPDSManager::h5GetUserStatus(const QString& account, QString& userDomainId, int& cutoverStatus,
                                            int& belongsPlatform, int& assetFlag) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    if (!client) return NoClient;
    const bool hasFailed = client->getUserStatus(account, userDomainId, cutoverStatus, belongsPlatform, assetFlag);
    return hasFailed ? net::Failed : net::Success;
}

int CloudDiskPDSManager::onH5GetAIMouseWhiteListStatus(const QString& account, const QString& userDomainId,
                                                       int& status) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    return client ? client->getGetAImouseStatus(account, userDomainId, status) : int(NoClient);
}

qint64 CloudDiskPDSManager::logout(const QString& account) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    return client ? client->logout() : NoClient;
}

void CloudDiskPDSManager::deleteNetLoginAccount(const QString& account) {
    CloudNetPDSBase::deleteNetLoginAccount(account);
}

// ---- requests that a page has written itself ----

qint64 CloudDiskPDSManager::passthrough(QString account, const QString& url, const QString& request, QString& response,
                                        bool xmlToJson, bool toBase64) {
    return relay(Q_FUNC_INFO, &CloudNetPDSBase::passthrough, account, url, request, response, xmlToJson, toBase64);
}

qint64 CloudDiskPDSManager::albumpassthrough(QString account, const QString& url, const QString& request,
                                             QString& response, bool xmlToJson, bool toBase64) {
    return relay(Q_FUNC_INFO, &CloudNetPDSBase::albumpassthrough, account, url, request, response, xmlToJson, toBase64);
}

qint64 CloudDiskPDSManager::passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                        bool toBase64) {
    return CloudNetPDSBase::passthroughNotLogin(url, request, response, xmlToJson, toBase64);
}

// ---- web pages ----

// The address holds a ticket that works once: it never gets into the log.
int CloudDiskPDSManager::getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase> task, QString& url) {
    CloudPDSNet client{QString()};
    if (getCloudNet(task, client, PersonalPds) != net::Success) return net::Failed;
    QString address;
    const qint64 code = client.webLoginUrlEx(address);
    if (code != net::Success) return int(code);
    url = address;
    CLOUD_LOG(level::critical) << " the web login address was obtained.";
    return net::Success;
}
