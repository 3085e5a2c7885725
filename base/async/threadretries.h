#pragma once
// The system may refuse to create a thread for a pool, for example because there are too many. Then ThreadRetries lets
// the pool try again a little later. Otherwise the pool's waiting jobs might have to wait until another job is added.
// ThreadRetries does this on a thread of its own, which is created early: later the system might refuse that one, too.
//
// Any thread may call any member. Pools call prepare() and askAt() with their own mutex locked, so these two mustn't
// call the pool.
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "base/api.h"

class QThread;
class ThreadPool;

// Both start a thread that belongs to no pool. If the system refuses the thread, they try again until it starts. But
// the second function gives up when the process is ending.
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

    std::mutex m_mutex;  // guards everything below; unlocked during ThreadPool::addWorkers()
    std::condition_variable m_changed;
    std::map<ThreadPool*, Clock::time_point> m_due;
    const ThreadPool* m_asked = nullptr;
    bool m_isEnding = false;
    std::thread m_thread;
};
