#pragma once
// What the transfer lists of both façades have in common.
#include <QSet>
#include <QString>
#include <QVector>
#include <algorithm>

#include "cache/taskstatus.h"

namespace pages {

enum ListType { UploadList = 1, DownloadList = 2, FinishedList = 3 };
inline Direction directionOfList(int type) { return type == UploadList ? Direction::Up : Direction::Down; }

// The commands of the buttons in a list, as pages number them.
enum Operation { Pause = 1, Start = 2, Stop = 3, PauseAll = 4, StartAll = 5, StopAll = 6 };

// The state of a row, by the numbers that pages know.
enum PageStatus {
    Uploading = 1,
    UploadHeld = 2,
    UploadWaiting = 3,
    UploadFinished = 4,
    Downloading = 5,
    DownloadHeld = 6,
    DownloadWaiting = 7,
    DownloadFinished = 8,
    UploadFinishedAtOnce = 9,
    UploadBegun = 10,  // only in the lists of the classic façade
    DownloadPreparing = 11,
    UploadPreparing = 15,
    UploadScanned = 16,
    NoStatus = -1,
};

constexpr int MostFrontUploads = 10, MostFrontDownloads = 5;

QString speedText(qint64 bytesPerSecond, const QString& whenZero);

// Moves the first running tasks to the front, at most `most` of them. All others keep their order.
template <class IsRunning>
void runningFirst(QVector<int>& ids, int most, IsRunning isRunning) {
    QVector<int> front, others;
    for (int id : qAsConst(ids)) (front.size() < most && isRunning(id) ? front : others).append(id);
    ids = front + others;
}

enum class Row { Made, None, Unknown };
// Calls makeRow() for one id after the other, until `count` rows are made, or one row if `count` is 0. The first id is
// at position `start`, counted from 1. Removes the ids for which makeRow() returns Unknown, and returns their number.
template <class Id, class MakeRow>
int makeRows(QVector<Id>& ids, int start, int count, MakeRow makeRow) {
    QSet<Id> unknown;
    int rows = 0;
    for (int i = start - 1; i < ids.size() && rows < std::max(count, 1); i++) {
        const Row row = makeRow(ids[i]);
        rows += row == Row::Made;
        if (row == Row::Unknown) unknown.insert(ids[i]);
    }
    if (!unknown.isEmpty())
        ids.erase(std::remove_if(ids.begin(), ids.end(), [&](const Id& id) { return unknown.contains(id); }),
                  ids.end());
    return unknown.size();
}

}  // namespace pages
