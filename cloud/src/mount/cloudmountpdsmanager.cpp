/*
 * Sends the mounted drive's requests to the service through clients of type CloudMountPDSNet. For
 * work on a task, getCloudNetEx() finds the account in the store, logs in and hands over the
 * task's session id. Requests of the host's pages mostly build a short-lived client from the
 * account in the request. Two functions get theirs from clientFor() instead, and can therefore
 * fail before they have sent anything.
 */
#include "mount/cloudmountpdsmanager.h"

#include "base/log.h"
#include "base/text/redact.h"
#include "mount/cloudmountcache.h"
#include "net/cloudnetfactory.h"

template class Singleton<CloudMountPDSManager>;

TaskStore& CloudMountPDSManager::store() const { return *CloudMountCache::instance(); }

PdsDisk::Client CloudMountPDSManager::makeClient(const QString& account, int businessType, const QString& sessionId) {
    return CloudNetFactory::mountCreate(account, businessType, sessionId);
}

PdsDisk::Client CloudMountPDSManager::getCloudNetEx(QSharedPointer<CloudFileBase> task, qint64& code,
                                                    int businessType) {
    // Set first, so that each early return below leaves an error in code. The caller gets a client
    // exactly when code is net::Success.
    code = net::Failed;
    if (!task) {
        CLOUD_LOG(level::critical) << " Parameter to input is empty.";
        return {};
    }
    // TypeOfTask stands for the type stored in the task. Another value takes precedence over the
    // stored one.
    const int type = businessType == TypeOfTask ? task->businessType.loadAcquire() : businessType;
    const QString account = store().accountOf(*task);
    const auto client = QSharedPointer<CloudMountPDSNet>::create(account);
    // The types from GroupPds to SafeBoxPds belong to other spaces. A task with such a type gets no client.
    if (!account.isEmpty() && (type < GroupPds || type > SafeBoxPds)) code = client->login();
    // Also reached without a login: if the account is empty or the type is excluded, code is still
    // net::Failed from the start.
    if (code != net::Success) {
        CLOUD_LOG(level::critical) << " name = " << AccountDesensitization(account) << ", user login failure.";
        return {};
    }
    client->setSessionid(task->getSessionId());
    return client;
}

// ---- the drive itself ----

qint64 CloudMountPDSManager::getMountDisk(const QString& owner, MountDiskBaseInfo& info) {
    // The client is built from an empty value instead of an account. It is the owner's id that
    // says whose drive is meant.
    return CloudMountPDSNet({}).getMountDisk(owner, info);
}
qint64 CloudMountPDSManager::createMountDisk(const QString& owner, MountDiskBaseInfo& info) {
    return CloudMountPDSNet({}).createMountDisk(owner, info);
}
qint64 CloudMountPDSManager::getContentHashAlgorithm(const QString& account, const QString& userId, QString& hashName) {
    const Client client = clientFor(Q_FUNC_INFO, account);
    // Without a client, hashName stays as the caller passed it.
    return client ? client->getContentHashAlgorithm(userId, hashName) : net::Failed;
}

// ---- requests of the host's pages ----
// These functions use the account that the page names, or else the current one.

qint64 CloudMountPDSManager::h5MountBatchTrash(const batchTrashData& request, QString& taskId) {
    return CloudMountPDSNet(request.account).mountBatchTrash(request, taskId);
}
qint64 CloudMountPDSManager::h5MountBatchRestore(const batchTrashData& request, QString& taskId) {
    return CloudMountPDSNet(request.account).mountBatchRestore(request, taskId);
}
qint64 CloudMountPDSManager::h5MountBatchDelete(const batchTrashData& request, QString& taskId) {
    return CloudMountPDSNet(request.account).mountBatchDelete(request, taskId);
}
qint64 CloudMountPDSManager::h5MountRecyclebinClear(const batchTrashData& request, QString& taskId) {
    return CloudMountPDSNet(request.account).mountRecyclebinClear(request, taskId);
}
qint64 CloudMountPDSManager::h5MountFileGetTask(const InAsyncTaskPDSParam& request, OutAsyncTaskPDSParam& answer) {
    // The account comes from userId here, because this request is of another type than the batch
    // requests above.
    return CloudMountPDSNet(request.userId).mountFileGetTask(request, answer);
}
// Doesn't pass on the page's session id: it may belong to the safe box, and this drive's files aren't in there.
qint64 CloudMountPDSManager::h5MgtFileVer(const CloudContentReqBase& request) {
    // Works on a copy, so the caller's request keeps its session id.
    CloudContentReqBase here = request;
    here.sessionId.clear();
    return PdsDisk::h5MgtFileVer(here);
}
qint64 CloudMountPDSManager::h5MountMoveContentsAsync(const batchTrashData& request, QString& taskId,
                                                      OutAsyncTaskPDSParam& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    // If there is no client, neither taskId nor answer is written.
    return client ? client->mountBatchMove(request, taskId, answer) : net::Failed;
}
