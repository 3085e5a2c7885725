#pragma once
// Lets threads wait until a condition is true. Each thread that may have changed the condition calls ring():
//
//     bell.await([&] { return !queue.isEmpty() || isStopped; });   // on the thread that waits
//     queue.put(...); bell.ring();                                 // on another thread
//
// await() runs the test on the waiting thread, without a lock: first at the start, and again when another thread has
// called ring(). Any thread may call any member.
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/api.h"

namespace cloudcore {

class Bell {
public:
    using Test = std::function<bool()>;

    void ring() {
        {
            std::lock_guard<std::mutex> lock(m_mutex);
            m_rings++;
        }
        m_rung.notify_all();
    }
    void await(const Test& test) {
        const auto wait = [this](Lock& lock, const auto& hasRung) { m_rung.wait(lock, hasRung); };
        while (!awaitOnce(test, wait)) {
        }
    }
    bool await(const Test& test, std::chrono::milliseconds limit) {  // false: the time ran out
        const auto end = std::chrono::steady_clock::now() + limit;
        bool isInTime = true;
        const auto wait = [&](Lock& lock, const auto& hasRung) { isInTime = m_rung.wait_until(lock, end, hasRung); };
        while (isInTime)
            if (awaitOnce(test, wait)) return true;
        return test();
    }

private:
    using Lock = std::unique_lock<std::mutex>;

    template <class Wait>
    bool awaitOnce(const Test& test, const Wait& wait) {
        Lock lock(m_mutex);
        const auto seen = m_rings;
        lock.unlock();
        if (test()) return true;
        lock.lock();
        wait(lock, [&] { return m_rings != seen; });
        return false;
    }

    std::mutex m_mutex;  // guards m_rings
    std::condition_variable m_rung;
    unsigned long long m_rings = 0;
};

}  // namespace cloudcore
