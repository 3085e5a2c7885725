#pragma once
#include <pthread.h>

#include <mutex>

// For what is held for microseconds by many threads at once: whoever waits looks again for a moment before he
// sleeps, because being sent to sleep and woken costs more than the whole wait.
struct BriefMutex : std::mutex {
    BriefMutex() {
        pthread_mutexattr_t kind;
        pthread_mutexattr_init(&kind);
        pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_ADAPTIVE_NP);
        pthread_mutex_init(native_handle(), &kind);
        pthread_mutexattr_destroy(&kind);
    }
};
