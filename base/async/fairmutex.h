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
    void lock() {
        if (!isHeldHere() && (isWaitedFor() || !lockSoon())) {
            const std::lock_guard line(m_line);
            m_isWaitedFor = true;
            pthread_mutex_lock(&m_mutex);
            m_isWaitedFor = false;
        }
        take();
    }
    bool try_lock() {
        if (!isHeldHere() && pthread_mutex_trylock(&m_mutex) != 0) return false;
        take();
        return true;
    }
    void unlock() {
        if (--m_holds > 0) return;
        m_owner = std::thread::id();
        pthread_mutex_unlock(&m_mutex);
    }
    bool isHeldHere() const { return m_owner == std::this_thread::get_id(); }
    bool isWaitedFor() const { return m_isWaitedFor; }  // for longer than a moment

private:
    bool lockSoon() {
        constexpr long MomentNs = 200'000, SecondNs = 1'000'000'000;
        if (pthread_mutex_trylock(&m_mutex) == 0) return true;
        timespec end;
        clock_gettime(CLOCK_REALTIME, &end);
        end.tv_nsec += MomentNs;
        if (end.tv_nsec >= SecondNs) end = {end.tv_sec + 1, end.tv_nsec - SecondNs};
        return pthread_mutex_timedlock(&m_mutex, &end) == 0;
    }
    void take() {
        m_owner = std::this_thread::get_id();
        m_holds++;
    }

    pthread_mutex_t m_mutex = PTHREAD_ADAPTIVE_MUTEX_INITIALIZER_NP;  // adaptive: looks again before it sleeps
    std::mutex m_line;  // held by the thread that waits for m_mutex until it has it
    std::atomic<bool> m_isWaitedFor{false};
    std::atomic<std::thread::id> m_owner{};
    int m_holds = 0;  // of the owner
};
