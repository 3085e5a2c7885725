#include "core/timermanager.h"

#include <algorithm>

#include "base/async/processend.h"

constexpr unsigned fewestWorkers = 1, mostWorkers = 8;
constexpr int idleWaitMs = 60000;
constexpr std::chrono::hours longestDelay{24 * 3650};  // a longer delay could overflow when the current time is added

std::shared_ptr<TimerManager> TimerManager::instance() {
    // Never destroyed: the destructor would wait for running tasks, so a task that hangs could keep the process from
    // ending.
    static const auto* const shared = [] {
        auto* created = new std::shared_ptr<TimerManager>(std::make_shared<TimerManager>());
        ProcessEnd::atEnd(ProcessEnd::StopWork, [created] { (*created)->stop(); });
        (*created)->pool.endWithProcess();
        return created;
    }();
    return *shared;
}

TimerManager::TimerManager() : pool(fewestWorkers, mostWorkers, idleWaitMs), clock(0, 1, idleWaitMs, "timerthread") {
    clock.enqueue([this] { run(); });
}

TimerManager::~TimerManager() { stop(); }

void TimerManager::stop() {
    {
        std::lock_guard lock(mutex);
        stopping = true;
        changed.notify_one();
    }
    clock.stop();
}

qint64 TimerManager::addTask(std::chrono::milliseconds delay, std::function<void()> callback) {
    const auto due = Clock::now() + std::clamp<std::chrono::milliseconds>(delay, {}, longestDelay);
    std::lock_guard lock(mutex);
    const qint64 id = nextId++;
    const auto place = armed.emplace(Place(due, id), std::move(callback)).first;
    dueTimes.emplace(id, due);
    if (place == armed.begin()) changed.notify_one();
    return id;
}

void TimerManager::cancelTask(qint64 id) {
    // Declared before the lock, so that the callback is deleted after unlocking: objects that it owns may call this
    // timer again when they are destroyed.
    decltype(armed)::node_type cancelled;
    std::lock_guard lock(mutex);
    const auto due = dueTimes.find(id);
    if (due == dueTimes.end()) return;
    cancelled = armed.extract(Place(due->second, id));
    dueTimes.erase(due);
}

void TimerManager::run() {
    std::unique_lock lock(mutex);
    while (!stopping) {
        if (armed.empty()) {
            changed.wait(lock);
        } else if (const auto due = armed.begin()->first.first; due > Clock::now()) {
            changed.wait_until(lock, due);
        } else {
            auto next = armed.extract(armed.begin());
            dueTimes.erase(next.key().second);
            lock.unlock();
            pool.enqueue(std::move(next.mapped()));
            lock.lock();
        }
    }
}
