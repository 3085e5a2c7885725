#pragma once
// A pool whose waiting and running items can be looked at and taken back.
//
// An item waits until a worker starts it, then runs until the runner returns. One that is removed while it waits
// is never run. Items are compared as pointers are. Predicates run under the pool's lock and may only read
// records.
#include <algorithm>
#include <functional>
#include <list>
#include <mutex>
#include <type_traits>
#include <vector>

#include "base/api.h"
#include "base/async/icancellabletask.h"
#include "base/async/threadpool.h"

template <class T>
class CLOUD_API TaskThreadPool {
public:
    using Items = std::vector<T>;
    using Predicate = std::function<bool(const T&)>;

    TaskThreadPool(int minThreads, int maxThreads, int idleWaitMs, const char* name)
        : m_pool(unsigned(minThreads), unsigned(maxThreads), idleWaitMs, name) {}

    // Both before the first item. The second is called without a lock when an item has left the pool.
    void setRunner(std::function<void(T)> runner, std::function<void()> afterEach = [] {}) {
        m_runner = std::move(runner);
        m_afterEach = std::move(afterEach);
    }

    void enqueue(T item) {
        {
            Lock lock(m_mutex);
            m_waiting.push_back(std::move(item));
        }
        m_pool.enqueue([this] { runNext(); });
    }

    int waitingCount() const { return Lock(m_mutex), int(m_waiting.size()); }
    int runningCount() const { return Lock(m_mutex), int(m_running.size()); }
    int activeCount() const { return Lock(m_mutex), int(m_waiting.size() + m_running.size()); }
    Items waitingTasks() const { return Lock(m_mutex), Items(m_waiting.begin(), m_waiting.end()); }
    Items runningTasks() const { return Lock(m_mutex), m_running; }

    Items findWaiting(const Predicate& wanted) const {
        Lock lock(m_mutex);
        Items found;
        std::copy_if(m_waiting.begin(), m_waiting.end(), std::back_inserter(found), wanted);
        return found;
    }
    bool has(const Predicate& wanted, bool alsoRunning) const {
        Lock lock(m_mutex);
        return std::any_of(m_waiting.begin(), m_waiting.end(), wanted) ||
               (alsoRunning && std::any_of(m_running.begin(), m_running.end(), wanted));
    }
    int countWaiting(const Predicate& wanted) const {
        Lock lock(m_mutex);
        return int(std::count_if(m_waiting.begin(), m_waiting.end(), wanted));
    }
    int countRunning(const Predicate& wanted) const {
        Lock lock(m_mutex);
        return int(std::count_if(m_running.begin(), m_running.end(), wanted));
    }
    // First what waited and will never run, then what runs and was asked to stop, if it can be.
    Items removeIf(const Predicate& wanted) {
        Lock lock(m_mutex);
        Items removed = takeWaitingIf(wanted);
        for (const T& item : m_running) {
            if (!wanted(item)) continue;
            removed.push_back(item);
            if constexpr (std::is_polymorphic_v<std::remove_reference_t<decltype(*item)>>)
                if (auto* const task = item ? dynamic_cast<ICancellableTask*>(&*item) : nullptr) task->cancel();
        }
        return removed;
    }
    Items takeWaitingIf(const Predicate& wanted) {  // for those who put back what may still run
        Lock lock(m_mutex);
        Items removed;
        for (auto it = m_waiting.begin(); it != m_waiting.end();) {
            if (!wanted(*it)) {
                ++it;
                continue;
            }
            removed.push_back(std::move(*it));
            it = m_waiting.erase(it);
        }
        return removed;
    }
    Items cancelAll() {
        return removeIf([](const T&) { return true; });
    }
    Items takeWaiting() {
        return takeWaitingIf([](const T&) { return true; });
    }

    int maxThreads() const { return int(m_pool.maxThreads()); }
    void setMaxThreads(int count) { m_pool.setMaxThreads(count); }
    void stop() { m_pool.stop(); }
    bool stop(std::chrono::milliseconds limit) { return m_pool.stop(limit); }  // false: an item still runs

private:
    using Lock = std::lock_guard<std::recursive_mutex>;

    void runNext() {
        std::unique_lock<std::recursive_mutex> lock(m_mutex);
        if (m_waiting.empty()) return;  // it was removed
        const T item = std::move(m_waiting.front());
        m_waiting.pop_front();
        m_running.push_back(item);
        lock.unlock();
        struct Ended {  // also when the runner throws
            TaskThreadPool& pool;
            const T& item;
            ~Ended() {
                {
                    Lock again(pool.m_mutex);
                    pool.m_running.erase(std::find(pool.m_running.begin(), pool.m_running.end(), item));
                }
                pool.m_afterEach();
            }
        } ended{*this, item};
        m_runner(item);
    }

    mutable std::recursive_mutex m_mutex;  // guards the two lists
    std::list<T> m_waiting;
    Items m_running;
    std::function<void(T)> m_runner = [](T) {};
    std::function<void()> m_afterEach = [] {};
    ThreadPool m_pool;  // last: its workers end before the rest goes
};
