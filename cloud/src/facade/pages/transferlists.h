#pragma once
// What the lists of transfers have in common, whichever façade shows them.
#include <QString>
#include <QVector>

namespace pages {

enum ListType { UploadList = 1, DownloadList = 2, FinishedList = 3 };

constexpr int MostFrontUploads = 10, MostFrontDownloads = 5;

QString speedText(qint64 bytesPerSecond, const QString& whenZero);

// The first few that run come first; all others keep their order.
template <class IsRunning>
void runningFirst(QVector<int>& ids, int most, IsRunning isRunning) {
    QVector<int> front, others;
    for (int id : qAsConst(ids)) (front.size() < most && isRunning(id) ? front : others).append(id);
    ids = front + others;
}

}  // namespace pages
