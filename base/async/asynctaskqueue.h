#pragma once
// Runs jobs that write to the databases, one at a time on one thread, in the order in which they were added.
//
// Any thread may add a job, and a job may add others. No accepted job is lost: the process ends only after all have
// run, unless one hangs (see finish()).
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
    // Adds a job and returns at once. After finish() it returns false, and the job will not run.
    bool addTask(std::function<void()> job);

    // Waits until all jobs have run that were added before this call. Returns false if the time runs out. A job must
    // not call this, because it would wait for itself.
    bool waitUntilDone(std::chrono::milliseconds limit);

    // Accepts no more jobs and waits until all have run. If a single job takes longer than the limit, finish() stops
    // waiting, logs an error and returns false.
    bool finish(std::chrono::milliseconds limitPerJob = std::chrono::seconds(30));

protected:
    AsyncTaskQueue();
    virtual ~AsyncTaskQueue();

private:
    void runAndCount(std::function<void()> job);

    std::mutex m_mutex;  // guards the members below; also held while m_worker gets a job, so that jobs keep their order
    std::condition_variable m_jobDone;
    quint64 m_added = 0;
    quint64 m_done = 0;
    bool m_closed = false;
    ThreadPool m_worker;  // must be the last member: it is destroyed first, and its jobs use the others
};
extern template class Singleton<AsyncTaskQueue>;
