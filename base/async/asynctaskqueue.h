#pragma once
// The writer's queue: jobs run one at a time, in the order in which they were added, on one thread.
//
// Any thread may add a job, also a job. Nothing that was accepted is lost: at the end of the process, and
// when the queue is destroyed, what still waits is run first.
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/api.h"
#include "base/async/threadpool.h"
#include "core/singleton.h"

class CLOUD_API AsyncTaskQueue : public Singleton<AsyncTaskQueue> {
    friend class Singleton<AsyncTaskQueue>;

public:
    // Returns at once. False only after finish(): the job was not taken.
    bool addTask(std::function<void()> job);

    // Until every job has run that was added before this call; false when the time ran out. Not for a job.
    bool waitUntilDone(std::chrono::milliseconds limit);

    // Takes no more jobs and runs the waiting ones to the end. Gives up, with a line in the log and false,
    // only when one job alone takes longer than the limit.
    bool finish(std::chrono::milliseconds limitPerJob = std::chrono::seconds(30));

protected:
    AsyncTaskQueue();
    virtual ~AsyncTaskQueue();

private:
    void runAndCount(std::function<void()> job);

    std::mutex mutex;  // held while a job is added, so that jobs are counted in their order
    std::condition_variable jobDone;
    quint64 added = 0;
    quint64 done = 0;
    bool closed = false;
    ThreadPool worker;  // the last member: it ends before what its jobs count with
};
