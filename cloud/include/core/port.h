#pragma once
// A port: an interface that a room declares for what only a later room can do. The later room's object is connected
// when the library loads (cloud/src/wiring); until then an object of the interface itself answers, with its
// do-nothing defaults.
//
//     class TaskQueues : public Port<TaskQueues> { ... virtual members with bodies ... };
//     TaskQueues::current().queue(keys);
//
// What is connected lives as long as the process, or is taken back when nobody calls it any more.
#include <atomic>
#include <cstddef>

#include "base/api.h"

template <class T>
class CLOUD_API Port {
public:
    static T& current() {
        static T none;
        if (T* const port = s_object.load(std::memory_order_acquire)) return *port;
        const auto find = s_find.load(std::memory_order_acquire);
        return find ? *find() : none;
    }
    static void setCurrent(T* object) { s_object.store(object, std::memory_order_release); }  // null: as before
    // For an object that is to be created on first use.
    static void setCurrent(T* (*find)()) { s_find.store(find, std::memory_order_release); }
    static void setCurrent(std::nullptr_t) { setCurrent(static_cast<T*>(nullptr)); }

private:
    static inline std::atomic<T*> s_object{nullptr};
    static inline std::atomic<T* (*)()> s_find{nullptr};
};
