#pragma once
// A thread pool that can list its waiting and running items, and give back waiting ones.
//
// Items are pointers, and one function works on all of them (setRunner()). Predicates are called with the pool's lock
// held, so they may only read records.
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

    void setRunner(std::function<void(T)> runner) { m_runner = std::move(runner); }  // call it before enqueue()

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

    // Removes waiting items, and cancels running ones if they are an ICancellableTask. Returns first the waiting, then
    // the running items.
    Items removeIf(const Predicate& wanted) {
        Lock lock(m_mutex);
        Items removed = takeWaiting(wanted);
        for (const T& item : m_running)
            if (wanted(item)) removed.push_back(cancelled(item));
        return removed;
    }
    Items cancelAll() { return removeIf(anyItem); }
    // Removes and returns waiting items. Running ones aren't cancelled.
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
    bool isStopped() const { return m_pool.isStopped(); }                      // waiting items won't run any more
    bool stop(std::chrono::milliseconds limit) { return m_pool.stop(limit); }  // false: an item still runs
    bool waitForIdle(std::chrono::milliseconds limit) { return m_pool.waitForIdle(limit); }  // false: time is up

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
        if (m_waiting.empty()) return;  // the item was removed
        const T item = std::move(m_waiting.front());
        m_waiting.pop_front();
        m_running.push_back(item);
        lock.unlock();
        struct Ended {  // its destructor also runs if m_runner throws
            TaskThreadPool& pool;
            const T& item;
            ~Ended() {
                Lock again(pool.m_mutex);
                pool.m_running.erase(std::find(pool.m_running.begin(), pool.m_running.end(), item));
            }
        } ended{*this, item};
        m_runner(item);
    }

    mutable std::recursive_mutex m_mutex;  // guards m_waiting and m_running
    std::deque<T> m_waiting;
    Items m_running;  // at most one for each thread
    std::function<void(T)> m_runner = [](T) {};
    ThreadPool m_pool;  // must be the last member: its threads use the others
};
