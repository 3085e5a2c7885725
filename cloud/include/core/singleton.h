#pragma once
// Creates the only object of a class when it is first used.
//
// A class T derives from Singleton<T>, makes Singleton<T> a friend, and has a protected constructor and a protected
// virtual destructor. Any thread may call instance().
//
// The constructor runs while the mutex of its class is locked, so it may create other singletons, but must not call its
// own instance(). If the constructor takes a lock that callers of instance() may already hold, T needs its own
// lockForCreation(), which takes this lock before the mutex. Otherwise two threads could wait for each other for ever:
// one has the mutex and needs the lock, the other has the lock and needs the mutex.
//
// Only the host calls destroy(), when nobody uses the object any more. If T is marked with CLOUD_API, host and library
// share the object. Every room may include this header.
//
// If hosts get the header of T, it declares `extern template class Singleton<T>;`, and the source of T has the same line
// without `extern`. Then only the library creates and deletes the object, so compiled hosts don't depend on its size.
#include <QAtomicPointer>
#include <QMutex>
#include <QMutexLocker>

#include "base/api.h"

template <class T>
class CLOUD_API Singleton {
public:
    static T* instance() {
        T* existing = s_instance.loadAcquire();
        return existing ? existing : create();
    }

    static void destroy();

    static bool isInstanceExist() { return s_instance.loadRelaxed() != nullptr; }

    Singleton(const Singleton&) = delete;
    Singleton& operator=(const Singleton&) = delete;

protected:
    Singleton() = default;
    ~Singleton() = default;

    static int lockForCreation() { return 0; }  // locks nothing, unless T has a function of its own (see above)

private:
    static T* create();

    // Initialised at compile time, so that static objects of other files can already call instance().
    static inline QAtomicPointer<T> s_instance{nullptr};
    static inline QMutex s_mutex;
};

template <class T>
T* Singleton<T>::create() {
    [[maybe_unused]] const auto first = T::lockForCreation();
    QMutexLocker lock(&s_mutex);
    T* existing = s_instance.loadAcquire();
    if (!existing) {
        existing = new T();
        s_instance.storeRelease(existing);
    }
    return existing;
}

template <class T>
void Singleton<T>::destroy() {
    delete s_instance.fetchAndStoreOrdered(nullptr);
}
