#pragma once
// Delayed one-shot jobs: a timer thread waits for whichever is due next and hands it to a pool, where it
// runs.
//
// Any thread may add and cancel, also a running job. Destroying a manager waits for the jobs that run; what
// is armed, or still waits for a worker, never runs. The mutex guards the armed tasks; no job is run, started
// or freed under it.
#include <QtGlobal>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "base/api.h"
#include "base/async/threadpool.h"

class CLOUD_API TimerManager {
public:
    // The one of the process, created on the first call. It stops when the process ends.
    static std::shared_ptr<TimerManager> instance();

    TimerManager();
    ~TimerManager();
    Q_DISABLE_COPY(TimerManager)

    // Returns the task's id, 1 or more.
    qint64 addTask(std::chrono::milliseconds delay, std::function<void()> callback);

    // The task will not start, unless it was due and has been handed to the pool.
    void cancelTask(qint64 id);

private:
    using Clock = std::chrono::steady_clock;
    using Place = std::pair<Clock::time_point, qint64>;

    void run();
    void stop();

    std::mutex mutex;  // guards what stands up to the pool
    std::condition_variable changed;
    std::map<Place, std::function<void()>> armed;  // the next one due first
    std::map<qint64, Clock::time_point> dueTimes;  // by id
    qint64 nextId = 1;
    bool stopping = false;
    ThreadPool pool;   // behind the tasks, which its running jobs may still add to while it ends
    ThreadPool clock;  // of the one thread that waits; the system may refuse it for a while
};
