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
        } catch (const std::system_error&) {  // while the process ends, others leave soon
            if (!ProcessEnd::sleep(ThreadPool::creationDelay(failures))) std::this_thread::yield();
        }
    }
}

void startThread(QThread& thread) {
    const auto start = [&thread] {
        thread.start();
        while (thread.isRunning() && !thread.eventDispatcher()) std::this_thread::yield();  // it opens one for itself
    };
    for (int failures = 1;; failures++) {
        // Without a free file Qt would end the process. One that never has more than a few may use them.
        constexpr int Patient = 5;
        useFreeFiles(failures < Patient ? SomeFreeFiles : FewestFreeFiles, start);
        if (thread.isRunning() || thread.isFinished()) return;
        if (!ProcessEnd::sleep(ThreadPool::creationDelay(failures))) return;
    }
}

// Never destroyed: pools may end with the process.
ThreadRetries& ThreadRetries::instance() {
    static ThreadRetries* const only = [] {
        auto* made = new ThreadRetries;
        ProcessEnd::atEnd(ProcessEnd::TidyUp, [made] { made->end(); });  // the last writes may need a thread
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
        // The next pool or failure tries again.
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
