#pragma once
// The one object of a class, created on first use.
//
// A class derives from Singleton<T>, makes Singleton<T> a friend and keeps its constructor and (virtual)
// destructor protected. Any thread may call instance(). The constructor runs under the class's creation
// mutex: it may create other singletons, never its own. A lock that it takes and that callers of instance()
// may hold must come before that mutex: the class returns it from a lockForCreation() of its own. destroy()
// is for the host, and only when nobody uses the object any more; the library itself never destroys one.
//
// Host and library share the object when T is marked with CLOUD_API, as this template is. This header depends
// on nothing but Qt and serves every room.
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

    static void destroy() { delete s_instance.fetchAndStoreOrdered(nullptr); }

    static bool isInstanceExist() { return s_instance.loadRelaxed() != nullptr; }

    Singleton(const Singleton&) = delete;
    Singleton& operator=(const Singleton&) = delete;

protected:
    Singleton() = default;
    ~Singleton() = default;

    static int lockForCreation() { return 0; }  // none

private:
    static T* create() {
        [[maybe_unused]] const auto first = T::lockForCreation();
        QMutexLocker lock(&s_mutex);
        T* existing = s_instance.loadAcquire();
        if (!existing) {
            existing = new T();
            s_instance.storeRelease(existing);
        }
        return existing;
    }

    // Constant-initialised, so a static object of another file may already use them.
    static inline QAtomicPointer<T> s_instance{nullptr};
    static inline QMutex s_mutex;
};
