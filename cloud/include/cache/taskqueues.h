#pragma once
// What the task cache asks of the task queues, which stand in a later room and install their answer here.
// Without one nothing is queued. Never called under a lock.
#include <QStringList>

#include "core/port.h"

class TaskQueues : public Port<TaskQueues> {
public:
    virtual ~TaskQueues() = default;

    // Keys of tasks that are ready, each for its own queue.
    struct Ready {
        QStringList uploads, downloads;              // files, to the back
        QStringList uploadFolders, downloadFolders;  // for the loop of other tasks: to the front, to the back
        QStringList scans;
        bool isEmpty() const {
            return uploads.isEmpty() && downloads.isEmpty() && uploadFolders.isEmpty() && downloadFolders.isEmpty() &&
                   scans.isEmpty();
        }
    };
    virtual void queue(const Ready&) {}

    struct Pool {
        int size = 0, waiting = 0;
    };
    virtual Pool uploadPool(bool) const { return {}; }  // fast or normal
    virtual Pool downloadPool(bool) const { return {}; }
};
