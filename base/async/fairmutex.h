#pragma once
// A recursive mutex for data that many threads use all the time. Most threads lock it for microseconds. Work on a long
// list locks it again and again, for one part of the list at a time.
//
// If the mutex is locked, a thread first tries again for a moment, because falling asleep and waking up take longer
// than most waits. If that isn't enough, or if others wait already, the thread waits in a line. The first thread in the
// line gets the mutex before all threads that call lock() later. A plain mutex mostly goes to the thread that has just
// unlocked it. Then work on a long list would keep all others waiting until its end.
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
    bool isWaitedFor() const { return m_isWaitedFor; }  // true while a thread has to wait for longer than a moment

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

    pthread_mutex_t m_mutex = PTHREAD_ADAPTIVE_MUTEX_INITIALIZER_NP;  // adaptive: tries again before it sleeps
    std::mutex m_line;  // held by the first thread in the line until it has m_mutex; the others wait for m_line
    std::atomic<bool> m_isWaitedFor{false};
    std::atomic<std::thread::id> m_owner{};
    int m_holds = 0;  // how many times the owner has locked it
};
