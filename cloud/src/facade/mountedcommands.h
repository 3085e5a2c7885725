#pragma once
// The person's commands for tasks of the mounted drive, whose cache writes their rows at once. Only the named
// tasks are meant, never what lies below them.
#include <QVector>

namespace mounted {

// Only what is paused is started; gives what is to be queued.
QVector<int> startUploads(const QVector<int>& ids);
QVector<int> startDownloads(const QVector<int>& ids);
// Whatever hasn't finished is paused. False when no task was known.
bool pauseUploads(const QVector<int>& ids);
bool pauseDownloads(const QVector<int>& ids);
// Gives the files that the service has begun to take.
QVector<int> stopUploads(const QVector<int>& ids);
bool stopDownloads(const QVector<int>& ids);

}  // namespace mounted
