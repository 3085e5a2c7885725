#pragma once
// What the admission of downloads asks of the task queues: how busy they are, and to take a task back.
//
// The queues live in a later room, which puts its own answer in place of this one; until then nothing is
// queued and nothing is held back. Any thread may ask.
#include <QString>

#include "base/api.h"
#include "base/async/bell.h"

class CLOUD_API DownloadQueues {
public:
    virtual ~DownloadQueues() = default;

    struct Load {
        unsigned running = 0;
        unsigned waiting = 0;
        unsigned active() const { return running + waiting; }
    };
    virtual Load total() const { return {}; }
    virtual Load limited() const { return {}; }         // those large enough to count against the limit
    virtual unsigned globalLimit() const { return 5; }  // downloads at a time, 1 to 5

    virtual bool isDownloading(const QString&) const { return true; }  // the task is queued or runs
    virtual void pushDownloadTask(const QString&) {}                   // by lsid, to the end of the queue

    // Tested whenever a download has ended, a limit has changed or a loop is to stop; false when the time is over.
    virtual bool await(const Bell::Test& test, std::chrono::milliseconds limit) { return Bell().await(test, limit); }

    static DownloadQueues& current();
    static void setCurrent(DownloadQueues* queues);  // null: none
};
