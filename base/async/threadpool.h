#pragma once
// The worker pool for jobs that nobody waits for one by one.
//
// A pool keeps its minimum of workers alive, adds one whenever more jobs run or wait than workers exist, up
// to its maximum, and lets the added ones go again after the idle wait. It owns its threads and joins every
// one: stop() and the destructor wait for the jobs that run and discard those that still wait. When the system refuses
// a thread, the pool asks again by itself as long as jobs need it.
//
// Any thread may call any member, also a job of the pool, with two exceptions: a job may not wait for the
// pool to become idle, and may not destroy it. No job runs, and none is destroyed, under the mutex.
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
    // idleWaitMs: how long an added worker waits for its next job before it leaves; 0 stands for 500 ms. A
    // maximum below the minimum is raised to it. The name, "boostThreadPool" when null, begins every
    // worker's.
    ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name = nullptr);
    virtual ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    // The job is queued unless the pool has stopped; the result only tells what became of the workers.
    enum Enqueued { WorkerStarted = 0, NoWorkerNeeded = 1, CreationBacksOff = 2 };
    int enqueue(std::function<void()> task);

    // Returns when every running job has ended, whoever stopped the pool first. Called by a job, it doesn't
    // wait for that one, nor for others that wait for it by stopping its pool.
    void stop();
    bool isStopped() const;  // a job that is queued from now on will not run
    // The same for no longer than the limit. False when a job still runs, apart from the caller's own.
    bool stop(std::chrono::milliseconds limit);

    // For a pool that is never destroyed: when the process ends, its jobs get their time, then its threads
    // end.
    void endWithProcess();
    // Makes such a pool. Whoever shares it keeps it in a static reference.
    static ThreadPool& ofProcess(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name);

    // Until no job waits or runs; on a stopped pool, until none runs. With a limit, false when time ran out.
    void waitForIdle();
    bool waitForIdle(std::chrono::milliseconds limit);

    unsigned maxThreads() const;
    // Nothing changes for a number below the minimum. With a higher one, jobs that wait get their workers at
    // once; with a lower one, as many workers as are too many leave after the job in work.
    void setMaxThreads(int number);
    int threadCount() const;   // the workers that exist
    int waitingCount() const;  // the jobs that no worker has taken yet

    // How long the next worker has to wait after so many failed creations in a row.
    static std::chrono::milliseconds creationDelay(int failStreak);

protected:
    // How a thread comes into being; whatever it throws counts as a failed creation. For tests.
    using StartThread = std::function<boost::thread(std::function<void()>)>;
    ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name, StartThread start);

private:
    friend class ThreadRetries;
    enum class Kind { Permanent, Added };
    using Workers = std::list<boost::thread>;
    using Lock = std::unique_lock<std::mutex>;

    // All of these are called with the mutex held.
    void startWorker(Kind kind);  // throws what the creation throws
    bool needsWorker() const;
    int addWorker(std::string& failure);  // one that backs off is asked for again
    bool hasTooManyWorkers() const { return workers.size() > maxNumThreads; }
    bool waitForJob(Lock& lock, Kind kind);  // false: the worker's time is over
    void runNextJob(Lock& lock);
    void leave(Lock& lock, Workers::iterator self);
    bool isIdle() const { return running == 0 && (queue.empty() || stopping); }

    void addWorkers();                             // as many as the jobs need
    void work(Kind kind, Workers::iterator self);  // a worker's life
    void runCaught(std::function<void()> job) const;
    enum class WaitFor { WhomItMay, Everyone };
    bool stopUntil(std::chrono::steady_clock::time_point deadline, WaitFor whom = WaitFor::WhomItMay);
    void joinLeft();

    const unsigned minNumThreads;
    const int idleWaitMs;
    const std::string name;
    const StartThread startThread;

    mutable std::mutex mutex;  // guards everything below
    unsigned maxNumThreads;
    std::condition_variable jobQueued;  // or the pool stops
    std::condition_variable becameIdle;
    Workers workers;
    Workers left;  // the worker that left last, until somebody joins it; it joins those before it
    std::deque<std::function<void()>> queue;
    int running = 0;
    bool stopping = false;
    int failStreak = 0;
    std::chrono::steady_clock::time_point lastFailure;
};
