// What the host asks the sync folder's process, and how the answers and other messages get to the host.
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <functional>

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/records/namedmembers.h"
#include "base/records/notify.h"
#include "base/refused.h"
#include "companionvalues.h"
#include "hostnews.h"
#include "links/cloudsyncdisk.h"

using companionvalues::orderedObject;

namespace {

QJsonObject requestOf(const H5NSDBase& request) { return MEMBERS_OF(request, Function, account, sourecCmd, cmdIndex); }

void readHead(const QJsonObject& var, H5NSDBase& head) { READ_MEMBERS(var, head, account, sourecCmd, cmdIndex); }

H5MacroStatusVar statusOf(const QJsonObject& values, int error) {
    H5MacroStatusVar status;
    readHead(values, status);
    READ_MEMBERS(values, status, enable, status, message);
    status.errorCode = error;
    return status;
}

H5SyncErrorInfoNSDRes syncErrorsOf(const QJsonObject& message) {
    const QJsonObject var = message["var"].toObject();
    H5SyncErrorInfoNSDRes errors;
    errors.error = message["error"].toInt();
    READ_MEMBERS(var, errors, account, count);
    const QJsonArray records = var["records"].toArray();
    for (const QJsonValue& value : records) {
        const QJsonObject record = value.toObject();
        errors.records.append({record["name"].toString(), record["type"].toInt(), record["localPath"].toString(),
                               record["errorCode"].toInt(), record["errorInfo"].toString()});
    }
    return errors;
}

template <class Payload>
void tell(HostEvent event, Payload payload, NotifyType type = NotifyGeneral) {
    ExecNotify(type, event, &payload);
}

}  // namespace

// ---- Requests

qint64 CCloudSyncDisk::getTransferInfo(const H5TransferInfoNSDReq& request) {
    QJsonObject message = requestOf(request);
    ADD_MEMBERS(message, request, index, count, dataType, dataRange);
    sendObject(message);
    return 0;
}

qint64 CCloudSyncDisk::getMacroStatus(const H5NSDBase& request) {
    if (!client()) {
        H5MacroStatusVar unknown;
        unknown.account = request.account;
        unknown.sourecCmd = request.sourecCmd;
        unknown.cmdIndex = request.cmdIndex;
        unknown.enable = -1;
        tell(EventSyncStatus, unknown);
    }
    sendObject(requestOf(request));
    return 0;
}

qint64 CCloudSyncDisk::switchOnOff(const H5OnOffNSDReq& request) {
    QJsonObject message = requestOf(request);
    message["operation"] = request.operation;
    message["syncDir"] = request.SyncDiskPath;
    sendObject(message);
    return 0;
}

qint64 CCloudSyncDisk::openGuide(const H5OpenGuideNSDReq& request) {
    QJsonObject message = requestOf(request);
    ADD_MEMBERS(message, request, syncDir, operType);
    sendObject(message);
    return 0;
}

qint64 CCloudSyncDisk::OperateTranslateNSD(const H5TransferOperateNSDReq& request) {
    QJsonArray ids;
    for (const int id : request.syncids) ids.append(id);
    QJsonObject message = requestOf(request);
    message["operate"] = request.operate;
    message["ids"] = ids;
    sendObject(message);
    return 0;
}

qint64 CCloudSyncDisk::setSyncConfig(SyncDiskConfig& config) {
    const bool isSent = sendObject({{"Function", "setSyncDiskConfig"},
                                    {"account", config.account},
                                    {"status", config.status},
                                    {"reason", config.reason},
                                    {"SyncDiskPath", config.SyncDiskPath}});
    return isSent ? 0 : 1;
}

qint64 CCloudSyncDisk::getSyncConfig(SyncDiskConfig& config) {
    return sendObject({{"Function", "getSyncDiskConfig"}, {"account", config.account}}) ? 0 : 1;
}

qint64 CCloudSyncDisk::clearSyncTask(const QString& json) {
    const QJsonDocument request = QJsonDocument::fromJson(json.toUtf8());
    if (!request.isObject()) return 1;
    const QJsonObject message{{"Function", "clearSyncTaskRec"}, {"account", request["account"].toString()}};
    return postMessage(QString::fromUtf8(QJsonDocument(message).toJson(QJsonDocument::Compact)));
}

bool CCloudSyncDisk::immediatelySync() { return sendObject({{"Function", "immediatelySync"}}); }

bool CCloudSyncDisk::getSyncTaskStatus(const H5OnOffNSDReq& request) {
    QJsonObject message = requestOf(request);
    message["Function"] = "SyncTaskStatus";
    message["optType"] = request.operation;
    return sendObject(message);
}

// ---- Answers and pushes

void CCloudSyncDisk::tellHost(const QString& function, const QString& message, const QJsonObject& object) {
    using Handler = std::function<void(CCloudSyncDisk&, const QString&, const QJsonObject&)>;
    static const QMap<QString, Handler> handlers{
        {"getTransferInfoNSD",
         [](auto& link, auto&, auto& object) {
             QString answer;  // too long for a message, so it comes in a shared text
             link.m_transferInfoMemory.readMemory(answer);
             link.onTransferInfo(link.QstringToJson(answer), object["error"].toInt());
         }},
        {"pushSyncErrorInfoNSD", [](auto&, auto&, auto& object) { tell(EventSyncErrors, syncErrorsOf(object)); }},
        {"pushSyncCountNSD",
         [](auto& link, auto&, auto& object) {
             const QString account = object["account"].toString();
             hostnews::tellPages(hostnews::page::SyncCount,
                                 QString::fromUtf8(orderedObject({{"syncing", object["transCount"].toInt()},
                                                                  {"waitSync", object["waitCount"].toInt()},
                                                                  {"user", account}})));
             link.h5PushMessage(account.toInt(), hostnews::TransfersChanged);
         }},
        {"pushUpdataListNSD",
         [](auto&, auto&, auto& object) {
             tell(EventListingsChanged, H5PushUpdataList{AccountManager::instance()->getCurrentUserID(), -1,
                                                         object["message"].toString().split(',')});
         }},
        {"getMacroStatusNSD",
         [](auto&, auto&, auto& object) {
             tell(EventSyncStatus, statusOf(object["var"].toObject(), object["error"].toInt()));
         }},
        {"pushMacroStatusNSD",
         [](auto&, auto&, auto& object) {
             H5MacroStatusVar status = statusOf(object, object["error"].toInt());
             status.syncCount = object["syncCount"].toInt();
             hostnews::tellPages(
                 hostnews::page::SyncStatus,
                 QString::fromUtf8(orderedObject(
                     {{"enable", status.enable}, {"status", status.status}, {"message", status.message}})));
             tell(EventSyncStatusPushed, status);
         }},
        {"onOffNSD",
         [](auto&, auto&, auto& object) {
             const QJsonObject var = object["var"].toObject();
             H5NSDBase done;
             readHead(var, done);
             done.summary = var["summary"].toString();
             done.errorCode = var["error"].toInt();
             tell(EventSyncDone, done);
         }},
        {"openSyncGuide",
         [](auto&, auto&, auto& object) {
             const QJsonObject var = object["var"].toObject();
             H5OpenGuidNSDRes guide;
             guide.resultCode = object["error"].toInt();
             readHead(var, guide.answer);
             READ_MEMBERS(var, guide.answer, syncDir, status);
             tell(EventSyncGuide, guide);
         }},
        {"getSyncDiskConfig", [](auto&, auto& message, auto&) { tell(EventSyncConfig, message, NotifySyncConfig); }},
        {"getSyncLocalDir", [](auto&, auto& message, auto&) { tell(EventSyncLocalDir, message); }},
        {"syncDiskFinished", [](auto& link, auto& message, auto&) { link.HandleSyncFinishedNotice(message); }},
        {"SyncTaskStatus",
         [](auto& link, auto& message, auto&) {
             QString payload = message;
             link.notifySyncTaskStatus(&payload);
         }},
    };
    if (const Handler handler = handlers.value(function)) handler(*this, message, object);
}

void CCloudSyncDisk::onTransferInfo(const QJsonObject& answer, int error) {
    const QJsonObject var = answer["var"].toObject();
    H5TransferInfoNSDRes list;
    list.resultCode = error;
    companionvalues::readList(var, list);
    readHead(var, list.head);
    tell(EventSyncTransfers, list);
}

void CCloudSyncDisk::HandleSyncFinishedNotice(const QString& message) {
    hostnews::showSyncFinished(QstringToJson(message));
}

int CCloudSyncDisk::h5PushMessage(int userId, int messageType) {
    if (userId == -1)
        return REFUSED(1) << " userId is invalid. "
                          << "m_h5currentUserId = " << userId << ", msg = " << messageType;
    hostnews::tellPages(userId, messageType);
    return 0;
}

void CCloudSyncDisk::notifySyncTaskStatus(void* payload) { ExecNotify(NotifyGeneral, EventSyncTaskStatus, payload); }
