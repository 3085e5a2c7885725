#pragma once
// A recursive mutex for what many threads use all the time: mostly for microseconds, some for a long list, a part at a time.
//
// Whoever finds it taken looks again for a moment before he sleeps: being sent to sleep and woken costs more than most
// waits. And a plain one mostly goes to the thread that has just let go of it, so that work on a long list would keep the
// others out until its end. Here nobody passes one who has waited for longer.
#include <pthread.h>

#include <atomic>
#include <ctime>
#include <mutex>
#include <thread>

class FairMutex {
public:
    FairMutex() {
        pthread_mutexattr_t kind;
        pthread_mutexattr_init(&kind);
        pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_ADAPTIVE_NP);
        pthread_mutex_init(m_mutex.native_handle(), &kind);
        pthread_mutexattr_destroy(&kind);
    }

    void lock() {
        if (!isHeldHere() && (isWaitedFor() || !lockSoon())) {
            const std::lock_guard line(m_line);
            m_isWaitedFor = true;
            m_mutex.lock();
            m_isWaitedFor = false;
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
    bool isWaitedFor() const { return m_isWaitedFor; }  // for longer than a moment

private:
    bool lockSoon() {
        constexpr long MomentNs = 200'000, SecondNs = 1'000'000'000;
        if (m_mutex.try_lock()) return true;
        timespec end;
        clock_gettime(CLOCK_REALTIME, &end);
        end.tv_nsec += MomentNs;
        if (end.tv_nsec >= SecondNs) end = {end.tv_sec + 1, end.tv_nsec - SecondNs};
        return pthread_mutex_timedlock(m_mutex.native_handle(), &end) == 0;
    }
    void take() {
        m_owner = std::this_thread::get_id();
        m_holds++;
    }

    std::mutex m_mutex, m_line;  // the second one is held by whoever gets the first next
    std::atomic<bool> m_isWaitedFor{false};
    std::atomic<std::thread::id> m_owner{};
    int m_holds = 0;  // of the owner
};
