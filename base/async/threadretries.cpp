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
        // Waits until the new thread has opened the file descriptors for its event loop. As soon as `start` returns,
        // useFreeFiles() lets other new threads take the free ones.
        while (thread.isRunning() && !thread.eventDispatcher()) std::this_thread::yield();
    };
    for (int failures = 1;; failures++) {
        // Qt ends the process if a new thread finds no free file descriptor. So the first tries start the thread only
        // if many are free. Later tries need fewer, because some processes never have many.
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
        // In the last stage, because the writes before it may still need a new thread.
        ProcessEnd::atEnd(ProcessEnd::TidyUp, [made] { made->end(); });
        return made;
    }();
    return *only;
}

void ThreadRetries::prepare() {
    std::lock_guard lock(mutex);
    if (thread.joinable() || isEnding) return;
    try {
        thread = std::thread([this] { run(); });
    } catch (const std::system_error&) {
        // The next call of prepare() tries again.
    }
}

void ThreadRetries::askAt(Clock::time_point time, ThreadPool& pool) {
    prepare();
    std::lock_guard lock(mutex);
    due[&pool] = time;
    changed.notify_all();
}

void ThreadRetries::forget(const ThreadPool& pool) {
    std::unique_lock lock(mutex);
    due.erase(const_cast<ThreadPool*>(&pool));
    changed.wait(lock, [&] { return asked != &pool; });
}

void ThreadRetries::end() {
    {
        std::lock_guard lock(mutex);
        isEnding = true;
        changed.notify_all();
    }
    if (thread.joinable()) thread.join();
}

void ThreadRetries::run() {
    setCurrentThreadName("threadretries");
    std::unique_lock lock(mutex);
    while (!isEnding) {
        const auto next =
            std::min_element(due.begin(), due.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
        if (next == due.end()) {
            changed.wait(lock);
        } else if (const Clock::time_point time = next->second; time > Clock::now()) {
            changed.wait_until(lock, time);
        } else {
            ThreadPool& pool = *next->first;
            due.erase(next);
            asked = &pool;
            lock.unlock();
            pool.addWorkers();
            lock.lock();
            asked = nullptr;
            changed.notify_all();
        }
    }
}
