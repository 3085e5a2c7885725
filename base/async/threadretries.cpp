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
