#include "base/async/threadretries.h"

#include <QThread>
#include <algorithm>
#include <system_error>

#include "base/async/processend.h"
#include "base/async/threadpool.h"
#include "platform/freefiles.h"
#include "platform/thread.h"

std::thread startThread(std::function<void()> work) {
    for (int failures = 1;; failures++) {
        try {
            return std::thread(work);
        } catch (const std::system_error&) {
            // While the process ends, sleep() doesn't wait, so this loop tries again at once. That doesn't take long,
            // because other threads are ending.
            if (!ProcessEnd::sleep(ThreadPool::creationDelay(failures))) std::this_thread::yield();
        }
    }
}

void startThread(QThread& thread) {
    const auto start = [&thread] {
        thread.start();
        // Waits until the new thread has opened the file descriptors for its event loop. If `start` returned earlier,
        // other new threads could take these descriptors first.
        while (thread.isRunning() && !thread.eventDispatcher()) std::this_thread::yield();
    };
    for (int failures = 1;; failures++) {
        // Qt ends the process if a new thread finds no free file descriptor. So the first tries start the thread only
        // if many descriptors are free. Later tries are content with a few, because a process with a low limit never
        // has many.
        constexpr int Patient = 5;
        useFreeFiles(failures < Patient ? SomeFreeFiles : FewestFreeFiles, start);
        if (thread.isRunning() || thread.isFinished()) return;
        if (!ProcessEnd::sleep(ThreadPool::creationDelay(failures))) return;
    }
}

// Never destroyed: pools may use it until the process is gone.
ThreadRetries& ThreadRetries::instance() {
    static ThreadRetries* const only = [] {
        auto* made = new ThreadRetries;
        // TidyUp is the last stage. In the stage before, the last writes may still need a new thread.
        ProcessEnd::atEnd(ProcessEnd::TidyUp, [made] { made->end(); });
        return made;
    }();
    return *only;
}

void ThreadRetries::prepare() {
    std::lock_guard lock(m_mutex);
    if (m_thread.joinable() || m_isEnding) return;
    try {
        m_thread = std::thread([this] { run(); });
    } catch (const std::system_error&) {
        // The next call of prepare() tries again.
    }
}

void ThreadRetries::askAt(Clock::time_point time, ThreadPool& pool) {
    prepare();
    std::lock_guard lock(m_mutex);
    m_due[&pool] = time;
    m_changed.notify_all();
}

void ThreadRetries::forget(const ThreadPool& pool) {
    std::unique_lock lock(m_mutex);
    m_due.erase(const_cast<ThreadPool*>(&pool));
    m_changed.wait(lock, [&] { return m_asked != &pool; });
}

void ThreadRetries::end() {
    {
        std::lock_guard lock(m_mutex);
        m_isEnding = true;
        m_changed.notify_all();
    }
    if (m_thread.joinable()) m_thread.join();
}

void ThreadRetries::run() {
    setCurrentThreadName("threadretries");
    std::unique_lock lock(m_mutex);
    while (!m_isEnding) {
        const auto next = std::min_element(m_due.begin(), m_due.end(),
                                           [](const auto& a, const auto& b) { return a.second < b.second; });
        if (next == m_due.end()) {
            m_changed.wait(lock);
        } else if (const Clock::time_point time = next->second; time > Clock::now()) {
            m_changed.wait_until(lock, time);
        } else {
            ThreadPool& pool = *next->first;
            m_due.erase(next);
            m_asked = &pool;
            lock.unlock();
            pool.addWorkers();
            lock.lock();
            m_asked = nullptr;
            m_changed.notify_all();
        }
    }
}
