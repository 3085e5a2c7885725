// What the sync folder's process tells and asks the library.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/records/linkrecords.h"
#include "base/records/namedmembers.h"
#include "base/records/notify.h"
#include "hostnews.h"
#include "links/cloudsynczone.h"
#include "links/syncdisknotificationmanager.h"

namespace page = hostnews::page;

namespace {

QString laidOut(const QJsonObject& object) { return QString::fromUtf8(QJsonDocument(object).toJson()); }

constexpr int OneFolder = 1;  // the "wndType" in a message about a single folder

// The notice that the host shows after the process has examined the sync folder. noticeFor() chooses it by what the
// process's message says.
struct DetectionNotice {
    int message = NotifyRecord::NoMessage, style = 1, state = 0;
    bool namesFolder = false, isForPages = false;
};

DetectionNotice noticeFor(int window, bool hasNewFolders, bool hasConflicts) {
    static const DetectionNotice ofOneFolder[2][2] = {{{212, 4, 1, true, true}, {101, 8, 0, true}},
                                                      {{102, 8, 0, true}, {103, 8, 0, true}}};
    static const QMap<int, DetectionNotice> others{
        {0, {202, 4, 2}},
        {2, {201, 4, 0, false, true}},
        {3, {222, 4, 0, false, true}},
        {4, {221, 4, 0, false, true}},
        {5, {211, 4, 2, true, true}},
        {6, {NotifyRecord::NoMessage, 1, 0, false, true}},
    };
    return window == OneFolder ? ofOneFolder[hasNewFolders][hasConflicts] : others.value(window);
}

}  // namespace

void CCloudSyncZone::listenToPushes() {
    const auto forPages = [this](const char* word, const char* pageWord) {
        onPush(word, [pageWord](const QJsonObject&, const QString& text) { hostnews::tellPages(pageWord, text); });
    };
    forPages("pushSyncCount", page::SyncCount);
    forPages("pushSyncErrorInfo", page::SyncErrors);
    forPages("pushUpdataList", page::SyncList);
    onPush("pushSyncMsg",
           [](const QJsonObject& push, const QString&) { hostnews::tellPages(page::SyncSettings, laidOut(push)); });
    onPush("pushStatus", [this](const QJsonObject& push, const QString&) { onStatus(push); });
    onPush("pushBubbleNotify", [](const QJsonObject& push, const QString&) { showBubble(push); });
    onPush("pushSyncFinished", [](const QJsonObject& push, const QString&) { hostnews::showSyncFinished(push); });
    onPush("pushDetection", [this](const QJsonObject& push, const QString& text) { onDetection(push, text); });
    onPush("pushUpdateTransferCount", [this](const QJsonObject& push, const QString&) { onTransferCount(push); });
    onQuestion("checkOnline", [](const QString&, const QString&) { return success(); });
    onQuestion("updateToken", [this](const QString& text, const QString&) { return loginFor(text); });
}

void CCloudSyncZone::onStatus(const QJsonObject& push) {
    constexpr int Syncing = 1;
    H5MacroStatusVar status;
    READ_MEMBERS(push, status, account, enable, status, message, syncCount, nowLocalTime, totalSize, abnormalSize);
    status.syncCount = qMax(0, status.syncCount);
    m_nTransListSyncingCnt = qMax(0, push["transCount"].toInt());
    m_nTransListWaitingCnt = qMax(0, push["waitCount"].toInt());

    QJsonObject told =
        MEMBERS_OF(status, account, enable, status, message, syncCount, nowLocalTime, totalSize, abnormalSize);
    told["transCount"] = m_nTransListSyncingCnt.load();
    told["waitCount"] = m_nTransListWaitingCnt.load();
    told["changeCount"] = push["changeCount"].toInt();
    told["currentSyncFileName"] = push["currentSyncFileName"].toString();
    told["isSyncDirExsit"] = push["isSyncDirExsit"].toBool();
    hostnews::tellPages(page::SyncStatus, laidOut(told));
    ExecNotify(NotifyGeneral, EventSyncStatusPushed, &status);
    const int before = std::exchange(m_status, status.status);
    if (status.status == Syncing && before != Syncing) SyncDiskNotificationManager::instance()->syncingByExplorer();
}

void CCloudSyncZone::onDetection(const QJsonObject& push, const QString& text) {
    const int newFolders = push["createNodeNum"].toInt(), conflicts = push["conflictNodeNum"].toInt();
    const int window = push["wndType"].toInt();
    const DetectionNotice looks = noticeFor(window, newFolders != 0, conflicts != 0);
    if (looks.isForPages) hostnews::tellPages(page::DetectionDone, text);
    NotifyRecord notice;
    notice.kind = NotifyRecord::Detection;
    notice.messageId = looks.message;
    notice.style = looks.style;
    notice.state = looks.state;
    if (looks.namesFolder) notice.title = push["folderName"].toString();
    if (window == OneFolder) {
        notice.number = newFolders;
        notice.bigNumber = conflicts;
    }
    ExecNotify(NotifyGeneral, EventCompanionNotice, &notice);
}

void CCloudSyncZone::onTransferCount(const QJsonObject& push) {
    const int user = AccountManager::instance()->getCurrentUserID();
    if (user == -1) {
        CLOUD_LOG(level::critical) << " m_h5currentUserId is invalid. "
                                   << "userID = " << user << ", msgType = " << hostnews::TransfersChanged;
        return;
    }
    m_nTransListSyncingStatusCnt = push["transCount"].toInt();
    hostnews::tellPages(user, hostnews::TransfersChanged, push);
}
