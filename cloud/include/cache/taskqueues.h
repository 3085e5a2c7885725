#pragma once
// The port through which the disk's task book queues keys in the room `schedule`. The mounted drive's book queues only
// its scans there. Until that room is connected, nothing is queued. The task book's mutex is free during these calls.
#include <QStringList>

#include "core/port.h"

class TaskQueues : public cloudcore::Port<TaskQueues> {
public:
    virtual ~TaskQueues() = default;

    // The keys of tasks that are ready, sorted by queue.
    struct Ready {
        QStringList uploads, downloads;              // of files
        QStringList uploadFolders, downloadFolders;  // of folders; the disk begins with uploadFolders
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
    virtual Pool uploadPool(bool) const { return {}; }  // true: for small files, false: for large ones
    virtual Pool downloadPool(bool) const { return {}; }
};
