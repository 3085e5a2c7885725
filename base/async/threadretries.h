#pragma once
// Asks for the threads that the system has refused, so that a job doesn't wait for a thread until somebody comes with
// another job. Its own thread is there before it is needed: there may be none to have then.
//
// Any thread may call; a pool calls with its mutex held, except forget().
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "base/api.h"

class QThread;
class ThreadPool;

// For threads that are no pool's. They return when the system has granted it; for the latter also when the process ends.
CLOUD_API std::thread startThread(std::function<void()> work);
void startThread(QThread& thread);

class ThreadRetries {
public:
    using Clock = std::chrono::steady_clock;
    static ThreadRetries& instance();

    void prepare();
    void askAt(Clock::time_point time, ThreadPool& pool);
    void forget(const ThreadPool& pool);  // which isn't asked any more when this returns

private:
    void run();
    void end();

    std::mutex mutex;  // guards everything below; not held while a pool is asked
    std::condition_variable changed;
    std::map<ThreadPool*, Clock::time_point> due;
    const ThreadPool* asked = nullptr;
    bool isEnding = false;
    std::thread thread;
};
