#pragma once
// If the system refuses a thread to a pool, for example because there are too many, this class asks again a little
// later. Otherwise the pool's waiting jobs would have to wait until another job is added. ThreadRetries has a thread of
// its own, which is created early: later the system might refuse that one, too.
//
// Any thread may call any member. A pool holds its mutex during these calls, except during forget().
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "base/api.h"

class QThread;
class ThreadPool;

// Starts a thread that belongs to no pool. If the system refuses it, startThread() tries again until it succeeds. Only
// for a QThread, it gives up when the process ends.
CLOUD_API std::thread startThread(std::function<void()> work);
void startThread(QThread& thread);

class ThreadRetries {
public:
    using Clock = std::chrono::steady_clock;
    static ThreadRetries& instance();

    void prepare();
    void askAt(Clock::time_point time, ThreadPool& pool);
    void forget(const ThreadPool& pool);  // when this returns, the pool may be destroyed

private:
    void run();
    void end();

    std::mutex mutex;  // guards everything below; unlocked during ThreadPool::addWorkers()
    std::condition_variable changed;
    std::map<ThreadPool*, Clock::time_point> due;
    const ThreadPool* asked = nullptr;
    bool isEnding = false;
    std::thread thread;
};
