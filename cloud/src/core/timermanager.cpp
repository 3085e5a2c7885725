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
        (*created)->m_pool.endWithProcess();
        return created;
    }();
    return *shared;
}

TimerManager::TimerManager()
    : m_pool(fewestWorkers, mostWorkers, idleWaitMs), m_clock(0, 1, idleWaitMs, "timerthread") {
    m_clock.enqueue([this] { run(); });
}

TimerManager::~TimerManager() { stop(); }

void TimerManager::stop() {
    {
        std::lock_guard lock(m_mutex);
        m_stopping = true;
        m_changed.notify_one();
    }
    m_clock.stop();
}

qint64 TimerManager::addTask(std::chrono::milliseconds delay, std::function<void()> callback) {
    const auto due = Clock::now() + std::clamp<std::chrono::milliseconds>(delay, {}, longestDelay);
    std::lock_guard lock(m_mutex);
    const qint64 id = m_nextId++;
    const auto place = m_armed.emplace(Place(due, id), std::move(callback)).first;
    m_dueTimes.emplace(id, due);
    if (place == m_armed.begin()) m_changed.notify_one();
    return id;
}

void TimerManager::cancelTask(qint64 id) {
    // Declared before the lock, so that the callback is deleted after unlocking: objects that it owns may call this
    // timer again when they are destroyed.
    decltype(m_armed)::node_type cancelled;
    std::lock_guard lock(m_mutex);
    const auto due = m_dueTimes.find(id);
    if (due == m_dueTimes.end()) return;
    cancelled = m_armed.extract(Place(due->second, id));
    m_dueTimes.erase(due);
}

void TimerManager::run() {
    std::unique_lock lock(m_mutex);
    while (!m_stopping) {
        if (m_armed.empty()) {
            m_changed.wait(lock);
        } else if (const auto due = m_armed.begin()->first.first; due > Clock::now()) {
            m_changed.wait_until(lock, due);
        } else {
            auto next = m_armed.extract(m_armed.begin());
            m_dueTimes.erase(next.key().second);
            lock.unlock();
            m_pool.enqueue(std::move(next.mapped()));
            lock.lock();
        }
    }
}
