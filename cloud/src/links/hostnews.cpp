#include "hostnews.h"

#include <QJsonDocument>

#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "base/settings.h"

namespace hostnews {

void tellPages(const char* word, const QString& json) {
    QString text = QLatin1String(word) + QLatin1String("\r\n") + json;
    ExecNotify(NotifyGeneral, EventPageMessage, &text);
}

void tellPages(int userId, int messageType, QJsonObject more) {
    more["userId"] = userId;
    more["messageType"] = messageType;
    QString text = QString::fromUtf8(QJsonDocument(more).toJson(QJsonDocument::Compact));
    ExecNotify(NotifyGeneral, EventPageMessage, &text);
}

void showSyncFinished(const QJsonObject& push) {
    NotifyRecord notice;
    notice.kind = NotifyRecord::SyncFolder;
    notice.count1 = push["successNumber"].toInt();
    notice.count2 = push["failNumber"].toInt();
    notice.path = SettingsSingleton::instance()->getValue("SyncDiskDir", false, "").toString();
    ExecNotify(NotifyGeneral, EventCompanionNotice, &notice);
}

}  // namespace hostnews
