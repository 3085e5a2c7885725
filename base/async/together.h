#pragma once
// Does work for several threads at once, if that costs little more than for one thread. A database transaction is an
// example.
//
// Each thread adds an item. One of the threads does the work for all items that wait, and the others wait for it. Items
// that are added meanwhile belong to the next round, which one of their threads serves.
//
// If the last round had several items, the next round first waits until it has as many, but at most a millisecond.
// Threads with similar work add their items at almost the same time. Without the wait, the first item would often be
// served alone.
#include <QtGlobal>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

#include "base/api.h"

namespace cloudcore {

template <class Item>
class Together {
public:
    // Returns when serve() has run with a list that contains this item, on this thread or on another one. Throws what
    // serve() has thrown. No lock is held meanwhile.
    template <class Serve>
    void add(Item item, Serve serve) {
        std::exception_ptr thrown;
        std::unique_lock lock(m_mutex);
        m_next.push_back({std::move(item), &thrown});
        const quint64 mine = m_begun + 1;
        m_hasCome.notify_one();
        m_isServed[mine % 2].wait(lock, [&] { return m_ended >= mine || !m_isServing; });
        if (m_ended >= mine) return throwOn(thrown);
        m_isServing = true;
        m_hasCome.wait_for(lock, LongestWait, [this] { return m_next.size() >= m_lastSize; });
        m_begun = mine;
        std::vector<Waiting> all = std::exchange(m_next, {});
        m_lastSize = all.size();
        lock.unlock();
        try {
            std::vector<Item> items;
            for (Waiting& each : all) items.push_back(std::move(each.item));
            serve(items);
        } catch (...) {
            for (const Waiting& each : all) *each.thrown = std::current_exception();
        }
        lock.lock();
        m_ended = mine;
        m_isServing = false;
        lock.unlock();
        m_isServed[mine % 2].notify_all();
        // Wakes only one thread of the next round. It does the work for the others, which go on sleeping.
        m_isServed[(mine + 1) % 2].notify_one();
        throwOn(thrown);
    }

private:
    struct Waiting {
        Item item;
        std::exception_ptr* thrown;
    };
    static void throwOn(const std::exception_ptr& thrown) {
        if (thrown) std::rethrow_exception(thrown);
    }

    static constexpr std::chrono::milliseconds LongestWait{1};

    std::mutex m_mutex;  // guards everything below
    // The threads of round n wait for m_isServed[n % 2]. So the current round and the next one have a condition each.
    std::condition_variable m_isServed[2], m_hasCome;
    std::vector<Waiting> m_next;
    size_t m_lastSize = 1;
    quint64 m_begun = 0, m_ended = 0;
    bool m_isServing = false;
};

}  // namespace cloudcore
