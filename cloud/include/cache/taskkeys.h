#pragma once
// Helpers for lists of tasks: their lsids, the ids of their rows, filters, and work in parts.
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

// Works on a long list in parts, so that other threads can use the task book and the database in between. A part is
// smaller if the one before has taken long.
template <class List, class Step>
void inParts(const List& all, Step step) {
    constexpr qint64 Smallest = 100, Largest = 1000, Moment = 20'000'000;  // a part should take 20 ms (Moment)
    QElapsedTimer clock;
    for (int first = 0, size = 250, next; first < all.size(); first += size, size = next) {
        clock.start();
        step(all.mid(first, size));
        next = int(qBound(Smallest, size * Moment / qMax<qint64>(clock.nsecsElapsed(), 1), Largest));
    }
}
