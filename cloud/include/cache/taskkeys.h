#pragma once
// What lists of tasks are named by, their lsids or the ids of their rows, and which of them are meant.
#include <algorithm>

#include "cache/taskbook.h"
#include "db/clouddiskdb.h"

inline TaskBook::Keys lsidsOf(const TaskBook::Tasks& tasks) {
    TaskBook::Keys lsids;
    lsids.reserve(tasks.size());
    for (const CloudFileBasePtr& task : tasks) lsids.append(task->getlsid());
    return lsids;
}

inline QVector<int> idsOf(const TaskBook::Tasks& tasks) {
    QVector<int> ids;
    ids.reserve(tasks.size());
    for (const CloudFileBasePtr& task : tasks) ids.append(task->id);
    return ids;
}

template <class Test>
TaskBook::Tasks filtered(const TaskBook::Tasks& tasks, Test test) {
    TaskBook::Tasks found;
    std::copy_if(tasks.begin(), tasks.end(), std::back_inserter(found), test);
    return found;
}

// Work on a whole list, a thousand at a time: in between others get at the book and the tables.
template <class List, class Step>
void inParts(const List& all, Step step) {
    constexpr int Part = 1000;
    for (int first = 0; first < all.size(); first += Part) {
        if (first > 0) CloudDiskDb::instance()->letOthersIn();
        step(all.mid(first, Part));
    }
}
