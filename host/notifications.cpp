#include "host/notifications.h"

#include <QMap>

#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "host/terminal.h"

namespace {

void printNotice(const QString& text) {
    Terminal::instance().warn("notice: " + text);
}

QString describeTransfer(const NotifyRecord& record) {
    return QStringList{record.operation, record.path, record.head, record.body}.join(" ").simplified();
}

void onNotification(NotifyType type, int event, void* payload) {
    static const QMap<int, QString> known{
        {EventLoginExpired, "the login has expired, please log in again"},
        {EventListingsChanged, "a listing has changed"},
        {EventPageNotOpened, "a web page can't be opened"},
        {EventTokenInvalid, "the service refused the login"},
        {EventUploadRefused, "the service refused a file's name or size"},
    };
    const bool isTransfer =
        event == EventTransferNotice || event == EventContentNeeded || event == EventNetworkLost;
    if (isTransfer && payload) {
        printNotice(describeTransfer(*static_cast<const NotifyRecord*>(payload)));
    } else {
        printNotice(known.value(event, QStringLiteral("event %1 of type %2").arg(event).arg(type)));
    }
}

void onTransferEnd(const char* direction, const QString& localPath, qint64 code, const QString& text) {
    const QString outcome = code == 0 ? "done" : QStringLiteral("failed with code %1 %2").arg(code).arg(text);
    printNotice(QStringLiteral("%1 of %2 %3").arg(direction, localPath, outcome.trimmed()));
}

}  // namespace

void printNotifications() {
    HostHooks hooks;
    hooks.execNotify = onNotification;
    hooks.notifyUploadResult = [](const QString&, const QString& localPath, qint64 code,
                                  const QString& text) { onTransferEnd("upload", localPath, code, text); };
    hooks.notifyDownloadResult = [](const QString&, const QString& localPath, qint64 code,
                                    const QString& text) {
        onTransferEnd("download", localPath, code, text);
    };
    installHostHooks(hooks);
}
