#pragma once
// A recursive mutex for which nobody waits long while others come and go.
//
// A plain one mostly goes to the thread that has just let go of it: whoever works on a long list, a part at a time, would
// keep the others out until its end. Here all who come stand in line once the first one there has waited for a moment.
// Until then they may pass him, as it takes time to wake him up.
#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

class FairMutex {
public:
    void lock() {
        if (!isHeldHere() && (isWaitedForLong() || !m_mutex.try_lock())) {
            const std::lock_guard line(m_line);
            m_waitsSince = now();
            m_mutex.lock();
            m_waitsSince = Nobody;
        }
        take();
    }
    bool try_lock() {
        if (!isHeldHere() && !m_mutex.try_lock()) return false;
        take();
        return true;
    }
    void unlock() {
        if (--m_holds > 0) return;
        m_owner = std::thread::id();
        m_mutex.unlock();
    }
    bool isHeldHere() const { return m_owner == std::this_thread::get_id(); }
    bool isWaitedFor() const { return m_waitsSince != Nobody; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr Clock::rep Nobody = 0;
    static Clock::rep now() { return Clock::now().time_since_epoch().count(); }
    bool isWaitedForLong() const {
        constexpr Clock::duration Moment = std::chrono::microseconds(200);
        const Clock::rep since = m_waitsSince;
        return since != Nobody && now() - since > Moment.count();
    }
    void take() {
        m_owner = std::this_thread::get_id();
        m_holds++;
    }

    std::mutex m_mutex, m_line;  // the second one is held by whoever gets the first next
    std::atomic<Clock::rep> m_waitsSince{Nobody};
    std::atomic<std::thread::id> m_owner{};
    int m_holds = 0;  // of the owner
};
