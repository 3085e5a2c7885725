#pragma once
// Runs tasks once, after a delay. One thread waits until the next task is due and gives it to a thread pool, which runs
// it.
//
// Any thread may add and cancel tasks, and a running task may do it, too. The destructor waits for the tasks that are
// running; the others never run. No task is run or deleted while the mutex is locked.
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
    // Returns the timer that the whole process shares. It is created at the first call and stops when the process ends.
    static std::shared_ptr<TimerManager> instance();

    TimerManager();
    ~TimerManager();
    Q_DISABLE_COPY(TimerManager)

    // Returns the task's id, 1 or more.
    qint64 addTask(std::chrono::milliseconds delay, std::function<void()> callback);

    // Cancels a task that is still waiting for its time. Has no effect if the thread pool already has the task: it may
    // be running, or may still start.
    void cancelTask(qint64 id);

private:
    using Clock = std::chrono::steady_clock;
    using Place = std::pair<Clock::time_point, qint64>;

    void run();
    void stop();

    std::mutex m_mutex;  // guards the members up to m_stopping
    std::condition_variable m_changed;
    std::map<Place, std::function<void()>> m_armed;  // sorted by the time when they are due
    std::map<qint64, Clock::time_point> m_dueTimes;  // by the task's id
    qint64 m_nextId = 1;
    bool m_stopping = false;
    // Declared after m_armed, so that it is destroyed earlier: tasks that still run in it may add others to m_armed.
    ThreadPool m_pool;
    // The one thread that waits for the next task. It is in a pool, because a pool tries again if the system refuses a
    // thread.
    ThreadPool m_clock;
};
