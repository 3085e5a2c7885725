// What the host asks the sync folder's process.
#include <QJsonArray>
#include <QJsonDocument>

#include "base/records/namedmembers.h"
#include "base/text/redact.h"
#include "companionvalues.h"
#include "links/cloudsynczone.h"
#include "links/syncdisknotificationmanager.h"

static QString forLog(const QJsonObject& object) {
    return bodyForLog(QString::fromUtf8(QJsonDocument(object).toJson(QJsonDocument::Compact)));
}

// Sends a command like ask(), but always logs the request and the answer.
LinkReply CCloudSyncZone::askAloud(const char* word, const QJsonObject& body, std::chrono::milliseconds limit,
                                   const char* caller) {
    logLine(level::critical, caller) << " begin " << word << ", req=" << forLog(body);
    const LinkReply reply = ask(word, body, limit, caller);
    if (reply.sent == 0)
        logLine(level::critical, caller) << " end " << word << ", response=" << reply.code << reply.errorCode
                                         << reply.summary << forLog(reply.object());
    return reply;
}

// ---- The process

int CCloudSyncZone::callCloudSyncDiskExe() {
    return 0;  // the library doesn't start this process
}
int CCloudSyncZone::closeCloudSyncDiskExe() {
    constexpr std::chrono::seconds HostEndsToo{5};
    return askPlain("closeSyncDisk", HostEndsToo).result();
}

int CCloudSyncZone::syncReloadProxy(int newType) {
    return ask("syncReloadProxy", {{"newType", newType}}, HeardOut).result();
}

// ---- Settings

int CCloudSyncZone::setSyncConfig(SyncDiskConfig& config) {
    constexpr int Refused = 1;
    const LinkReply reply =
        ask("setSyncConfig",
            MEMBERS_OF(config, account, status, reason, SyncDiskPath, noticeEvent, virtualDisk, quickEntry, interval),
            HeardOut);
    if (!reply.isSuccess()) return reply.sent ? reply.result() : Refused;
    const QJsonObject verdict = reply.object();
    if (verdict["account"].toString() != config.account) return 0;
    READ_MEMBERS(verdict, config, illegalType, illegalMsg, dialogType, dialogMsg);
    return 0;
}

int CCloudSyncZone::getSyncConfig(SyncDiskConfig& config) {
    const LinkReply reply = ask("getSyncConfig", {{"account", config.account}});
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject settings = reply.object();
    if (settings["account"].toString() != config.account) return -1;  // these are the settings of another account
    READ_MEMBERS(settings, config, status, reason, SyncDiskPath);
    return 0;
}

int CCloudSyncZone::refixedSyncData(const QString& account, const QString& sid) {
    return ask("refixedSyncData", {{"account", account}, {"sid", sid}}, HeardOut).result();
}

// ---- State and progress

int CCloudSyncZone::readList(const char* word, const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    constexpr int Unfinished = 1;
    const LinkReply reply =
        ask(word, MEMBERS_OF(request, account, dataType, dataRange, index, count), UsualLimit, word);
    if (!reply.isSuccess()) return reply.result();
    companionvalues::readList(reply.object(), result);
    if (request.dataType == Unfinished) {
        m_nTransListSyncingCnt = result.transCount;
        m_nTransListWaitingCnt = result.waitCount;
    }
    return 0;
}

int CCloudSyncZone::getTransferInfo(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    return readList("getTransferInfo", request, result);
}

int CCloudSyncZone::getOptionRecord(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    return readList("getOptionRecord", request, result);
}

int CCloudSyncZone::getMacroStatus(const H5NSDBase& request, H5MacroStatusVar& result) {
    if (!m_isConnectToSync) {
        result.account = request.account;
        result.enable = -1;
        result.status = 0;
        result.message = "";
        result.errorCode = 0;
        return 0;
    }
    const LinkReply reply = ask("getMacroStatus", MEMBERS_OF(request, account, personalDiskFreeSize));
    companionvalues::readVerdict(reply, result);
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject var = reply.object();
    READ_MEMBERS(var, result, account, enable, status, message, syncCount, isSyncDirExsit);
    return 0;
}

int CCloudSyncZone::getSyncTaskStatus(const QString& account, const int& optType, int& taskStatus) {
    const LinkReply reply = ask("getTaskStatus", {{"account", account}, {"optType", optType}});
    if (reply.sent) taskStatus = 1;
    if (reply.isSuccess()) taskStatus = reply.object()["taskStatus"].toInt();
    return reply.result();
}

// The user goes through the guide before the process answers, so the time limit is long.
int CCloudSyncZone::openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result) {
    const LinkReply reply = askAloud("openSyncGuide",
                                     {{"account", request.account},
                                      {"syncDir", request.syncDir},
                                      {"operType", request.operType},
                                      {"createMode", request.createMode.isEmpty() ? "default" : request.createMode}},
                                     std::chrono::minutes(10));
    companionvalues::readVerdict(reply, result);
    if (!reply.isSuccess()) return reply.result();
    const QJsonObject var = reply.object();
    READ_MEMBERS(var, result, account, syncDir, status);
    return 0;
}

int CCloudSyncZone::getSyncLocalDir(const QString& account, const QString& sid, QString& localDir) {
    const LinkReply reply = ask("getSyncLocalDir", {{"account", account}, {"sid", sid}});
    if (reply.isSuccess()) localDir = reply.object()["SyncDiskPath"].toString();
    return reply.result();
}

bool CCloudSyncZone::checkCloudSyncDirEmpty(const QString& account, bool& isEmpty) {
    const LinkReply reply = ask("checkCloudSyncDirEmpty", {{"account", account}});
    if (reply.isSuccess()) isEmpty = reply.object()["isCloudSyncDirEmpty"].toBool();
    return reply.isSuccess();
}

// ---- Switching on and off, removing transfers

int CCloudSyncZone::switchOnOff(const H5OnOffNSDReq& request, H5NSDBase& result) {
    const LinkReply reply = ask("onOffNSD", MEMBERS_OF(request, account, operation), HeardOut);
    companionvalues::readVerdict(reply, result);
    return reply.result();
}

bool CCloudSyncZone::setSyncDiskState(const H5OnOffNSDReq& request, H5NSDBase& result) {
    const LinkReply reply = ask("setSyncDiskState", MEMBERS_OF(request, account, operation, SyncDiskPath), HeardOut);
    companionvalues::readVerdict(reply, result);
    return !reply.isSuccess();
}

bool CCloudSyncZone::openedByExplorer() {
    SyncDiskNotificationManager::instance()->openByExplorer();
    return true;
}

int CCloudSyncZone::clearSyncTask(const QString& account) {
    return ask("clearSyncTask", {{"account", account}}, HeardOut).refusal();
}

int CCloudSyncZone::removeSyncTask(const QString& account, const QString& taskId) {
    return ask("removeSyncTask", {{"account", account}, {"taskId", taskId}}, HeardOut).refusal();
}

int CCloudSyncZone::OperateTranslateNSD(const H5TransferOperateNSDReq& request) {
    QJsonArray items;
    for (auto item = request.syncids.begin(); item != request.syncids.end(); ++item)
        items.append(QJsonObject{{"id", item.key()}, {"status", item.value()}});
    return ask("removeTransferTask", {{"account", request.account}, {"syncids", items}}, HeardOut).refusal();
}

// ---- Checks and repairs

int CCloudSyncZone::getSyncTaskServerPath(int taskId, QString& serverPath) {
    const LinkReply reply = ask("getTaskServerPath", {{"taskid", taskId}});
    if (!reply.code.isEmpty()) serverPath = reply.var.toString();
    return reply.refusal();
}

int CCloudSyncZone::startDetection(const QString& cloudPath, const QString& localPath) {
    return ask("startDetection", {{"cloudPath", cloudPath}, {"localPath", localPath}}, HeardOut).refusal();
}

int CCloudSyncZone::repairCacheTree() { return ask("repairCacheTree", {}, HeardOut).refusal(); }

int CCloudSyncZone::getCloudSyncDiskDirInfo(const QJsonObject& request, QJsonObject& answer) {
    const LinkReply reply = askAloud("getCloudSyncDiskDirInfo", request, UsualLimit);
    if (!reply.code.isEmpty()) answer = reply.object();
    return reply.result();
}
