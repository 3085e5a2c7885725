#pragma once
// What lists of tasks are named by, their lsids or the ids of their rows, and which of them are meant.
#include <QElapsedTimer>
#include <algorithm>

#include "base/mapped.h"
#include "cache/taskbook.h"
#include "db/clouddiskdb.h"

inline TaskBook::Keys lsidsOf(const TaskBook::Tasks& tasks) {
    return mapped<TaskBook::Keys>(tasks, &CloudFileBase::getlsid);
}
inline QVector<int> idsOf(const TaskBook::Tasks& tasks) { return mapped<QVector<int>>(tasks, &CloudFileBase::id); }
template <class Ids>
QStringList textsOf(const Ids& ids) {
    return mapped<QStringList>(ids, [](int id) { return QString::number(id); });
}

template <class Test>
TaskBook::Tasks filtered(const TaskBook::Tasks& tasks, Test test) {
    TaskBook::Tasks found;
    std::copy_if(tasks.begin(), tasks.end(), std::back_inserter(found), test);
    return found;
}

// Work on a whole list, a part at a time: in between others get at the book and the tables. As many as take a moment.
template <class List, class Step>
void inParts(const List& all, Step step) {
    constexpr qint64 Smallest = 100, Largest = 1000, Moment = 20'000'000;  // in nanoseconds
    QElapsedTimer clock;
    for (int first = 0, size = 250, next; first < all.size(); first += size, size = next) {
        clock.start();
        step(all.mid(first, size));
        next = int(qBound(Smallest, size * Moment / qMax<qint64>(clock.nsecsElapsed(), 1), Largest));
    }
}
