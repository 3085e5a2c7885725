#pragma once
// Runs jobs on a pool of worker threads.
//
// A pool starts with its minimum number of workers. It adds workers while there are more jobs than workers, up to its
// maximum. An added worker ends when it has had no job for a while. If the system refuses a thread, the pool asks again
// by itself as long as jobs need it.
//
// stop() and the destructor discard the waiting jobs and wait for the running ones.
//
// Any thread may call any member. A job of the pool may do so, too, but it must not wait for the pool to become idle
// and must not destroy the pool.
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <string>

#include "base/api.h"

namespace boost {
class thread;
}

class CLOUD_API ThreadPool {
public:
    // idleWaitMs: how long a worker beyond the minimum waits for its next job before it ends; 0 means 500 ms. A maximum
    // below the minimum is raised to the minimum. The names of the worker threads begin with `name`, or with
    // "boostThreadPool" if it is null.
    ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name = nullptr);
    virtual ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    // Queues the job, unless the pool is stopped. The result only tells whether a worker was started for it.
    // CreationBacksOff: the system has refused a thread, and the pool will ask again.
    enum Enqueued { WorkerStarted = 0, NoWorkerNeeded = 1, CreationBacksOff = 2 };
    int enqueue(std::function<void()> task);

    // Discards the waiting jobs and returns when all running jobs have ended. If a job calls this, stop() doesn't wait
    // for that job. If jobs of two pools stop each other's pool, neither waits for the other.
    void stop();
    bool isStopped() const;  // true: new jobs are dropped
    // Like stop(), but waits no longer than the limit. Returns false if a job still runs that stop() would wait for.
    bool stop(std::chrono::milliseconds limit);

    // Lets the pool finish its jobs when the process ends, but no longer than ProcessEnd allows. Then the pool is
    // stopped. Only for a pool that is never destroyed.
    void endWithProcess();
    // Creates a pool that is never destroyed and ends with the process. Callers keep it in a static reference.
    static ThreadPool& ofProcess(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name);

    // Wait until no job waits or runs. The second one returns false if the time runs out.
    void waitForIdle();
    bool waitForIdle(std::chrono::milliseconds limit);

    unsigned maxThreads() const;
    // Changes the maximum; a number below the minimum is ignored. If the maximum grows, waiting jobs get workers at
    // once. If it shrinks, surplus workers end after their current job.
    void setMaxThreads(int number);
    int threadCount() const;
    int waitingCount() const;  // the jobs that no worker has taken yet

    // Returns how long to wait before asking for a thread again, after the system has refused it failStreak times in a
    // row.
    static std::chrono::milliseconds creationDelay(int failStreak);

protected:
    // Creates a thread. Tests pass a function of their own; if it throws, that counts as a thread refused by the
    // system.
    using StartThread = std::function<boost::thread(std::function<void()>)>;
    ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name, StartThread start);

private:
    friend class ThreadRetries;
    enum class Kind { Permanent, Added };
    using Workers = std::list<boost::thread>;
    using Lock = std::unique_lock<std::mutex>;

    // The caller of the functions in this block holds m_mutex.
    void startWorker(Kind kind);  // throws if the thread can't be created
    bool needsWorker() const;
    int addWorker(std::string& failure);  // if the system refuses the thread, ThreadRetries asks again later
    bool hasTooManyWorkers() const { return m_workers.size() > m_maxNumThreads; }
    bool waitForJob(Lock& lock, Kind kind);  // false: the worker has to end
    void runNextJob(Lock& lock);
    void leave(Lock& lock, Workers::iterator self);
    bool isIdle() const { return m_running == 0 && (m_queue.empty() || m_stopping); }

    void addWorkers();                             // as many as the jobs need
    void work(Kind kind, Workers::iterator self);  // what each worker thread runs
    void runCaught(std::function<void()> job) const;
    enum class WaitFor { Others, Everyone };  // Others: leaves out the jobs that stop() doesn't wait for
    bool stopUntil(std::chrono::steady_clock::time_point deadline, WaitFor whom = WaitFor::Others);
    void joinLeft();

    const unsigned m_minNumThreads;
    const int m_idleWaitMs;
    const std::string m_name;
    const StartThread m_startThread;

    mutable std::mutex m_mutex;  // guards everything below
    unsigned m_maxNumThreads;
    std::condition_variable m_jobQueued;  // notified also if workers have to end
    std::condition_variable m_becameIdle;
    Workers m_workers;
    Workers m_left;  // the worker that ended last, until another thread joins it
    std::deque<std::function<void()>> m_queue;
    int m_running = 0;
    bool m_stopping = false;
    int m_failStreak = 0;
    std::chrono::steady_clock::time_point m_lastFailure;
};
