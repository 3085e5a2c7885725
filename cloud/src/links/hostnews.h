#pragma once
// Passes messages of companions on to the host. Any thread may call these functions, but it must not hold a lock.
#include <QJsonObject>

namespace hostnews {

// The names of these messages as the host's pages know them. Companions have other names for some of them.
namespace page {
constexpr const char* BackupStatus = "pushBackupStatus";
constexpr const char* BackupErrors = "pushBackupErrorInfo";
constexpr const char* SyncStatus = "pushMacroStatusNSD";
constexpr const char* SyncSettings = "pushSyncSetMsg";
constexpr const char* SyncCount = "pushSyncCountNSD";
constexpr const char* SyncErrors = "pushSyncErrorInfoNSD";
constexpr const char* SyncList = "pushUpdateListNSD";
constexpr const char* DetectionDone = "pushDectectFinishedNSD";
}  // namespace page
void tellPages(const char* word, const QString& json);

// Sends the pages a message that they know by its number. `more` has further members for it. The caller makes sure that
// `userId` is valid.
constexpr int TransfersChanged = 1;
void tellPages(int userId, int messageType, QJsonObject more = {});

void showSyncFinished(const QJsonObject& push);

}  // namespace hostnews
