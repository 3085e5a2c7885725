#pragma once
// What companions push, on its way to the host. Any thread, without a lock.
#include <QJsonObject>

namespace hostnews {

// The pages know these words, whatever the companions call theirs.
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

// A message that the pages know by its number; more members go along. The caller knows that there is a user.
constexpr int TransfersChanged = 1;
void tellPages(int userId, int messageType, QJsonObject more = {});

void showSyncFinished(const QJsonObject& push);

}  // namespace hostnews
