#pragma once
// A pool whose waiting and running items can be looked at and taken back.
//
// An item waits until a worker starts it, then runs until the runner returns. One that is removed while it
// waits is never run. Items are compared as pointers are. Predicates run under the pool's lock and may only read
// records.
#include <algorithm>
#include <deque>
#include <functional>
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

    void setRunner(std::function<void(T)> runner) { m_runner = std::move(runner); }  // before the first item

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
    Items waitingTasks() const { return findWaiting(anyItem); }
    Items runningTasks() const { return Lock(m_mutex), m_running; }
    Items findWaiting(const Predicate& wanted) const {
        Lock lock(m_mutex);
        Items found;
        std::copy_if(m_waiting.begin(), m_waiting.end(), std::back_inserter(found), wanted);
        return found;
    }

    // First what waited and will never run, then what runs and was asked to stop, if it can be.
    Items removeIf(const Predicate& wanted) {
        Lock lock(m_mutex);
        Items removed = takeWaiting(wanted);
        for (const T& item : m_running)
            if (wanted(item)) removed.push_back(cancelled(item));
        return removed;
    }
    Items cancelAll() { return removeIf(anyItem); }
    // For those who put back what may still run.
    Items takeWaiting(const Predicate& wanted = anyItem) {
        Lock lock(m_mutex);
        const auto taken = std::stable_partition(m_waiting.begin(), m_waiting.end(), std::not_fn(wanted));
        const Items items(std::make_move_iterator(taken), std::make_move_iterator(m_waiting.end()));
        m_waiting.erase(taken, m_waiting.end());
        return items;
    }

    int maxThreads() const { return int(m_pool.maxThreads()); }
    void setMaxThreads(int count) { m_pool.setMaxThreads(count); }
    void stop() { m_pool.stop(); }
    bool isStopped() const { return m_pool.isStopped(); }                      // nobody runs what waits
    bool stop(std::chrono::milliseconds limit) { return m_pool.stop(limit); }  // false: an item still runs
    bool waitForIdle(std::chrono::milliseconds limit) { return m_pool.waitForIdle(limit); }  // the same

private:
    using Lock = std::lock_guard<std::recursive_mutex>;

    static bool anyItem(const T&) { return true; }
    static const T& cancelled(const T& item) {
        if constexpr (std::is_polymorphic_v<std::remove_reference_t<decltype(*item)>>)
            if (auto* const task = item ? dynamic_cast<ICancellableTask*>(&*item) : nullptr) task->cancel();
        return item;
    }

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
                Lock again(pool.m_mutex);
                pool.m_running.erase(std::find(pool.m_running.begin(), pool.m_running.end(), item));
            }
        } ended{*this, item};
        m_runner(item);
    }

    mutable std::recursive_mutex m_mutex;  // guards what waits and what runs
    std::deque<T> m_waiting;
    Items m_running;  // no more than the pool has workers
    std::function<void(T)> m_runner = [](T) {};
    ThreadPool m_pool;  // last: its workers end before the rest goes
};
