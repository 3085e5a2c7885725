#pragma once
// A pool whose waiting and running items can be looked at and taken back.
//
// An item waits until a worker starts it, then runs until the runner returns. One that is removed while it
// waits is never run. Items are compared as pointers are; those with labels are also found and counted by
// them, whatever else the pool holds. Predicates run under the pool's lock and may only read records.
#include <QSet>
#include <algorithm>
#include <functional>
#include <mutex>
#include <type_traits>
#include <vector>

#include "base/api.h"
#include "base/async/icancellabletask.h"
#include "base/async/threadpool.h"
#include "schedule/keyedline.h"

// Read when an item comes and kept as long as it is there, since records change.
struct PoolLabel {
    QString key, group;
    bool isLimited = false;
};

template <class T>
class CLOUD_API TaskThreadPool {
public:
    using Items = std::vector<T>;
    using Predicate = std::function<bool(const T&)>;

    TaskThreadPool(int minThreads, int maxThreads, int idleWaitMs, const char* name)
        : m_pool(unsigned(minThreads), unsigned(maxThreads), idleWaitMs, name) {}

    // All before the first item. The last is called without a lock when an item has been run.
    void setRunner(std::function<void(T)> runner) { m_runner = std::move(runner); }
    void setLabels(std::function<PoolLabel(const T&)> labelOf) { m_labelOf = std::move(labelOf); }
    void setAfterEach(std::function<void()> afterEach) { m_afterEach = std::move(afterEach); }

    void enqueue(T item) {
        const PoolLabel label = m_labelOf(item);
        {
            Lock lock(m_mutex);
            m_waiting.pushBack({std::move(item), label}, label.key, label.group);
            m_limitedWaiting += label.isLimited;
        }
        m_pool.enqueue([this] { runNext(); });
    }

    int waitingCount() const { return Lock(m_mutex), m_waiting.size(); }
    int runningCount() const { return Lock(m_mutex), int(m_running.size()); }
    int activeCount() const { return Lock(m_mutex), m_waiting.size() + int(m_running.size()); }
    int limitedWaitingCount() const { return Lock(m_mutex), m_limitedWaiting; }
    int limitedRunningCount() const {
        Lock lock(m_mutex);
        return int(
            std::count_if(m_running.begin(), m_running.end(), [](const Item& item) { return item.label.isLimited; }));
    }
    int waitingCountOf(const QString& group) const { return Lock(m_mutex), m_waiting.sizeOf(group); }
    bool isWaiting(const QString& key) const { return Lock(m_mutex), m_waiting.contains(key); }
    bool isRunning(const QString& key) const {
        Lock lock(m_mutex);
        return std::any_of(m_running.begin(), m_running.end(),
                           [&key](const Item& item) { return item.label.key == key; });
    }
    T first(const Predicate& wanted) const {  // of those that run, else of those that wait; null: none
        Lock lock(m_mutex);
        const auto isWanted = [&wanted](const Item& item) { return wanted(item.value); };
        const auto running = std::find_if(m_running.begin(), m_running.end(), isWanted);
        if (running != m_running.end()) return running->value;
        const Item* const waiting = m_waiting.find(isWanted);
        return waiting ? waiting->value : T();
    }
    Items waitingTasks() const {
        return findWaiting([](const T&) { return true; });
    }
    Items runningTasks() const {
        Lock lock(m_mutex);
        return values(m_running);
    }
    Items findWaiting(const Predicate& wanted) const {
        Lock lock(m_mutex);
        Items found;
        m_waiting.forEach([&](const Item& item) {
            if (wanted(item.value)) found.push_back(item.value);
        });
        return found;
    }

    // First what waited and will never run, then what runs and was asked to stop, if it can be.
    Items removeIf(const Predicate& wanted) {
        Lock lock(m_mutex);
        Items removed = leave(m_waiting.takeIf([&wanted](const Item& item) { return wanted(item.value); }));
        for (const Item& item : m_running)
            if (wanted(item.value)) removed.push_back(cancelled(item.value));
        return removed;
    }
    Items remove(const QSet<QString>& keys) {  // the same by keys
        Lock lock(m_mutex);
        Items removed;
        for (const QString& key : keys)
            for (T& value : leave(m_waiting.takeAll(key))) removed.push_back(std::move(value));
        for (const Item& item : m_running)
            if (keys.contains(item.label.key)) removed.push_back(cancelled(item.value));
        return removed;
    }
    Items cancelAll() {
        return removeIf([](const T&) { return true; });
    }
    // For those who put back what may still run.
    Items takeWaiting(const Predicate& wanted = [](const T&) { return true; }) {
        Lock lock(m_mutex);
        return leave(m_waiting.takeIf([&wanted](const Item& item) { return wanted(item.value); }));
    }

    T takeFirstWaiting() {  // null: none
        Lock lock(m_mutex);
        if (m_waiting.isEmpty()) return T();
        Item item = m_waiting.takeFront();
        m_limitedWaiting -= item.label.isLimited;
        return std::move(item.value);
    }

    int maxThreads() const { return int(m_pool.maxThreads()); }
    void setMaxThreads(int count) { m_pool.setMaxThreads(count); }
    void stop() { m_pool.stop(); }
    bool isStopped() const { return m_pool.isStopped(); }                      // nobody runs what waits
    bool stop(std::chrono::milliseconds limit) { return m_pool.stop(limit); }  // false: an item still runs
    bool waitForIdle(std::chrono::milliseconds limit) { return m_pool.waitForIdle(limit); }  // the same

private:
    using Lock = std::lock_guard<std::recursive_mutex>;
    struct Item {
        T value;
        PoolLabel label;
    };

    static Items values(const std::vector<Item>& items) {
        Items all;
        for (const Item& item : items) all.push_back(item.value);
        return all;
    }
    Items leave(const std::vector<Item>& items) {
        for (const Item& item : items) m_limitedWaiting -= item.label.isLimited;
        return values(items);
    }
    static const T& cancelled(const T& item) {
        if constexpr (std::is_polymorphic_v<std::remove_reference_t<decltype(*item)>>)
            if (auto* const task = item ? dynamic_cast<ICancellableTask*>(&*item) : nullptr) task->cancel();
        return item;
    }

    void runNext() {
        std::unique_lock<std::recursive_mutex> lock(m_mutex);
        if (m_waiting.isEmpty()) return;  // it was removed
        m_running.push_back(m_waiting.takeFront());
        const T item = m_running.back().value;
        m_limitedWaiting -= m_running.back().label.isLimited;
        lock.unlock();
        struct Ended {  // also when the runner throws
            TaskThreadPool& pool;
            const T& item;
            ~Ended() {
                {
                    Lock again(pool.m_mutex);
                    const auto isIt = [this](const Item& running) { return running.value == item; };
                    pool.m_running.erase(std::find_if(pool.m_running.begin(), pool.m_running.end(), isIt));
                }
                pool.m_afterEach();
            }
        } ended{*this, item};
        m_runner(item);
    }

    mutable std::recursive_mutex m_mutex;  // guards what waits and what runs
    KeyedLine<Item> m_waiting;
    int m_limitedWaiting = 0;
    std::vector<Item> m_running;  // no more than the pool has workers
    std::function<void(T)> m_runner = [](T) {};
    std::function<PoolLabel(const T&)> m_labelOf = [](const T&) { return PoolLabel(); };
    std::function<void()> m_afterEach = [] {};
    ThreadPool m_pool;  // last: its workers end before the rest goes
};
