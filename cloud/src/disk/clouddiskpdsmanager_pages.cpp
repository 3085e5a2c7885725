// Requests of the host's pages, for the account and space that the page names.

#include "disk/clouddiskpdsmanager.h"

// Also the answer to a move that misses its space, so callers can't tell that case from a missing
// client.
constexpr qint64 NoClient = net::Failed;

// ---- files and folders: the service moves them in the background ----

qint64 CloudDiskPDSManager::h5MoveContentsAsync(const H5MoveContentsParam& request, QString& taskId) {
    // Checked first, so that a refused move never reaches batchMove() and taskId keeps its value.
    if (missesSpace(request.businessType, request.dstBusinessType, request.dstDirId)) return NoClient;
    // The source's space and session choose the client. The destination only travels inside the
    // request.
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->batchMove(request, taskId) : NoClient;
}

// ---- the account ----

int CloudDiskPDSManager::onH5GetPersonalDisk(const QString& account, const QString& userDomainId) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    return int(client ? client->getPersonalDisk(account, userDomainId) : NoClient);
}

qint64 CloudDiskPDSManager::h5GetRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    if (!client) return NoClient;
    // Cleared only once there is a client: without one, the caller keeps its former routes.
    routes.clear();
    // Any result but zero counts as failure. Its value is dropped, so 5 and 7 both become
    // net::Failed.
    return client->getRoutePolicy(account, routes, answer) ? net::Failed : net::Success;
}

qint64 CloudDiskPDSManager::h5GetUserStatus(const QString& account, QString& userDomainId, int& cutoverStatus,
                                            int& belongsPlatform, int& assetFlag) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    if (!client) return NoClient;
    // True means failure here, the reverse of what a success flag would say.
    const bool hasFailed = client->getUserStatus(account, userDomainId, cutoverStatus, belongsPlatform, assetFlag);
    return hasFailed ? net::Failed : net::Success;
}

int CloudDiskPDSManager::onH5GetAIMouseWhiteListStatus(const QString& account, const QString& userDomainId,
                                                       int& status) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    // Unlike in h5GetUserStatus(), the client's own result is returned as it is.
    return client ? client->getGetAImouseStatus(account, userDomainId, status) : int(NoClient);
}

qint64 CloudDiskPDSManager::logout(const QString& account) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    return client ? client->logout() : NoClient;
}

// ---- requests that a page has written itself ----

qint64 CloudDiskPDSManager::albumpassthrough(QString account, const QString& url, const QString& request,
                                             QString& response, bool xmlToJson, bool toBase64) {
    // Q_FUNC_INFO has to be expanded here, so that it names this method and not relay().
    return relay(Q_FUNC_INFO, &CloudNetPDSBase::albumpassthrough, account, url, request, response, xmlToJson, toBase64);
}
