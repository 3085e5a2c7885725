#pragma once
// What costs little more for many than for one, such as a transaction, done for several threads at once.
//
// Who comes while others are served is served next, with all that have come by then, by one of them. When several came the
// last time, that one waits a moment for as many: threads that work alike come in step, and each would else find himself
// just behind the others.
#include <QtGlobal>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

template <class Item>
class Together {
public:
    // Returns when a serve(items) has returned that had this item among them, here or on another thread, and throws what
    // that has thrown. No lock is held meanwhile.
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
        m_isServed[(mine + 1) % 2].notify_one();  // who serves the next; the others would only go to sleep again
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

    std::mutex m_mutex;                                // guards the rest
    std::condition_variable m_isServed[2], m_hasCome;  // the first: of the round under way, and of the next
    std::vector<Waiting> m_next;
    size_t m_lastSize = 1;
    quint64 m_begun = 0, m_ended = 0;
    bool m_isServing = false;
};
