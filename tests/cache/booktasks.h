/*
 * Helpers for tests that fill the task book of the one CloudDiskCache: newTask() builds a record,
 * addTask() hands it to the book, and allRoots() reads the keys back.
 */
#pragma once
#include "cache/clouddiskcache.h"

// Uploads come before downloads in the result, each in the order of the book's list.
inline TaskBook::Keys allRoots(const TaskBook& book = CloudDiskCache::instance()->book()) {
    TaskBook::Keys keys;
    for (const Direction direction : {Direction::Up, Direction::Down})
        for (const auto& task : book.listed(direction)) keys.append(task->getlsid());
    return keys;
}

inline CloudFileBasePtr newTask(const QString& lsid, bool isFolder, int operType, const QString& parent,
                                const QString& root) {
    CloudFileBasePtr task;
    if (isFolder)
        task = QSharedPointer<CloudFolder>::create();
    else
        task = QSharedPointer<CloudFile>::create();
    task->setlsid(lsid);
    task->operType = operType;
    task->accountId = 1;
    // The waiting state depends on the direction, so whatever isn't OperUpload becomes a waiting
    // download.
    task->status = operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
    task->size = 10;
    task->setplsid(parent);
    task->setsourceLsid(root);
    return task;
}

// Returns the task's key, or an empty text if the book has refused the task.
inline QString addTask(const QString& lsid, bool isFolder, int operType, const QString& parent, const QString& root,
                       Era era) {
    // The book may refuse a task by its era, so callers must look at the result.
    const CloudFileBasePtr task = newTask(lsid, isFolder, operType, parent, root);
    return CloudDiskCache::instance()->book().add(task, era) ? lsid : QString();
}
