#pragma once
// What the transfer lists of both façades have in common.
#include <QSet>
#include <QString>
#include <QVector>
#include <algorithm>

#include "cache/taskstatus.h"
#include "facade/transferlists.h"

namespace pages {

inline Direction directionOfList(int type) { return type == UploadList ? Direction::Up : Direction::Down; }

constexpr int NoStatus = -1;  // the row gets no "status"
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
