// What the host's pages ask of the backup disk.
#include <QJsonArray>

#include "base/records/namedmembers.h"
#include "companionvalues.h"
#include "links/cloudbackupzone.h"

namespace {
void readHead(const LinkReply& reply, const H5BackupDirReq& request, H5NSDBase& result) {
    companionvalues::readVerdict(reply, result);
    if (!reply.sent) result.account = request.account;
}

int readFolders(const LinkReply& reply, H5BackupDirInfoBKDRes& result) {
    if (reply.sent) return reply.result();
    result.errorCode = reply.errorNumber();
    result.errorCodeText = reply.errorCode;
    result.summary = reply.summary;
    if (!reply.isSuccess()) return reply.result();
    for (const QJsonValue& entry : reply.object()["list"].toArray()) {
        const QJsonObject folder = entry.toObject();
        result.list.append({folder["pathKey"].toString(), folder["path"].toString(), folder["type"].toInt()});
    }
    return 0;
}
}  // namespace

int CCloudBackupZone::getMacroStatus(const H5NSDBase& base, H5MacroStatusVar& status) {
    const LinkReply reply = ask("getMacroStatus", {{"account", base.account}});
    companionvalues::readVerdict(reply, status);
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject var = reply.object();
    READ_MEMBERS(var, status, account, enable, status, message, syncCount);
    return 0;
}

int CCloudBackupZone::getTransferInfo(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    constexpr int RunningTransfers = 1;
    const LinkReply reply = ask("getTransferInfo", MEMBERS_OF(request, account, dataType, dataRange, index, count));
    if (!reply.isSuccess()) return reply.result();
    companionvalues::readList(reply.object(), result);
    if (request.dataType == RunningTransfers) {
        m_nTransListSyncingCnt = result.transCount;
        m_nTransListWaitingCnt = result.waitCount;
    }
    return 0;
}

int CCloudBackupZone::closeCloudSyncDiskExe() { return askPlain("closeBackupDisk", HeardOut).result(); }

int CCloudBackupZone::setBackupDiskConfig(QString account, int operation) {
    return ask("setConfig", {{"account", account}, {"operation", operation}}, HeardOut).result();
}

int CCloudBackupZone::getBackupDiskConfig(QString account, int& operation) {
    const LinkReply reply = ask("getConfig", {{"account", account}});
    if (!reply.isSuccess()) return reply.result();
    if (reply.object()["account"].toString() != account) return -1;  // these are the settings of another account
    operation = reply.object()["operation"].toInt();
    return 0;
}

int CCloudBackupZone::getBackupTaskStatus(const H5NSDBase& base, QString& account, int& taskStatus) {
    const LinkReply reply = ask("getTaskStatus", {{"account", base.account}});
    if (!reply.isSuccess()) return reply.result();
    account = reply.object()["account"].toString();
    taskStatus = reply.object()["taskStatus"].toInt();
    return 0;
}

int CCloudBackupZone::backupReloadProxy(int newType) {
    return ask("backupReloadProxy", {{"newType", newType}}, HeardOut).result();
}

int CCloudBackupZone::clearBackupTask(const QString& account, int type) {
    return ask("clearBackupTask", {{"account", account}, {"type", type}}, HeardOut).refusal();
}

int CCloudBackupZone::removeBackupTask(const QString& account, const QString& taskId) {
    return ask("removeBackupTask", {{"account", account}, {"taskId", taskId}}, HeardOut).refusal();
}

int CCloudBackupZone::addBackupDir(const H5BackupDirReq& request, H5NSDBase& result) {
    const LinkReply reply =
        ask("addBackupDir", MEMBERS_OF(request, account, type, path, pathNew, WXORQQNumber), HeardOut);
    readHead(reply, request, result);
    return reply.result();
}

int CCloudBackupZone::delBackupDir(const H5BackupDirReq& request, H5NSDBase& result) {
    const LinkReply reply = ask("delBackupDir", MEMBERS_OF(request, account, type, pathKey, path), HeardOut);
    readHead(reply, request, result);
    return reply.result();
}

int CCloudBackupZone::modifyBackupDir(const H5BackupDirReq& request, H5NSDBase& result) {
    const LinkReply reply =
        ask("modifyBackupDir", MEMBERS_OF(request, account, type, path, pathNew, pathKey, WXORQQNumber), HeardOut);
    readHead(reply, request, result);
    return reply.result();
}

int CCloudBackupZone::getBackupCloudPath(const H5BackupDirReq& request, H5BackupDirReq& result) {
    const LinkReply reply = ask("getBackupCloudPath", MEMBERS_OF(request, account, type, pathKey, path));
    readHead(reply, request, result);
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject var = reply.object();
    READ_MEMBERS(var, result, type, pathKey, path, cloudPath);
    return 0;
}

int CCloudBackupZone::isCustomBackupDir(const H5BackupDirReq& request, H5BackupDirReq& result) {
    const LinkReply reply = ask("isCustomBackupDir", MEMBERS_OF(request, account, type));
    readHead(reply, request, result);
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject var = reply.object();
    READ_MEMBERS(var, result, type, WXORQQNumber, path);
    return 0;
}

int CCloudBackupZone::getBackupDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result) {
    return readFolders(ask("getBackupDirList", {{"account", request.account}}), result);
}

// H5NSDBase has no members for the folder's type and for WXORQQNumber, so pages send them in cmdIndex and sourecCmd.
int CCloudBackupZone::getBackupCloudDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result) {
    return readFolders(
        ask("getBackupCloudDirList",
            {{"account", request.account}, {"type", request.cmdIndex}, {"WXORQQNumber", request.sourecCmd}}),
        result);
}
