// What the backup disk tells and asks the library.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "hostnews.h"
#include "links/cloudbackupzone.h"

void CCloudBackupZone::listenToPushes() {
    onQuestion("checkOnline", [](const QString&, const QString& request) { return request.toUtf8(); });
    onQuestion("updateToken", [this](const QString& text, const QString&) { return loginFor(text); });
    onPush("pushStatus", [this](const QJsonObject& push, const QString&) { onStatus(push); });
    onPush(
        "pushBackupCount", [this](const QJsonObject& push, const QString&) { onCount(push); }, Answered::Always);
    onPush("pushBackupErrorInfo",
           [](const QJsonObject&, const QString& text) { hostnews::tellPages(hostnews::page::BackupErrors, text); });
    onPush("pushBubbleNotify", [](const QJsonObject& push, const QString&) { showBubble(push); });
    onPush("pushRelogin", [this](const QJsonObject&, const QString&) { sendCurrentAccount(); });
}

void CCloudBackupZone::onStatus(QJsonObject push) {
    QJsonObject status{{"account", push["account"].toString()}, {"message", push["message"].toString()}};
    for (const char* number : {"enable", "status"}) status[number] = push[number].toInt();
    for (const char* count : {"syncCount", "transCount", "waitCount"}) status[count] = qMax(push[count].toInt(), 0);
    m_nTransListSyncingCnt = status["transCount"].toInt();
    m_nTransListWaitingCnt = status["waitCount"].toInt();
    hostnews::tellPages(hostnews::page::BackupStatus, QJsonDocument(status).toJson());
}

void CCloudBackupZone::onCount(const QJsonObject& push) {
    // Ignore a 0. It doesn't mean that no transfers are left: only the message "pushStatus" tells that.
    if (const int waiting = push["waitCount"].toInt(); waiting > 0) m_nTransListWaitingCnt = waiting;
    if (const int syncing = push["syncingCount"].toInt(); syncing > 0) m_nTransListSyncingCnt = syncing;
    const int user = AccountManager::instance()->getCurrentUserID();
    if (user == -1) {
        logLine(level::critical, "onRpcPushBackupCount") << " m_h5currentUserId is invalid. userID = " << user;
        return;
    }
    hostnews::tellPages(user, hostnews::TransfersChanged);
}
