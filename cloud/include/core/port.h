#pragma once
// By a port, a room calls a later room, which it can't include. It declares an interface for this. When the library
// loads, an object of the later room is connected to it (cloud/src/wiring). Until then, calls go to an object of the
// interface itself, whose functions do nothing.
//
//     class TaskQueues : public Port<TaskQueues> { ... virtual members with bodies ... };
//     TaskQueues::current().queue(keys);
//
// A connected object must live as long as the process, or be disconnected when nobody calls it any more.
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
    static void setCurrent(T* object) { s_object.store(object, std::memory_order_release); }  // null: disconnects it
    // Connects a function that returns the object. So the object is created only when it is first needed.
    static void setCurrent(T* (*find)()) { s_find.store(find, std::memory_order_release); }
    static void setCurrent(std::nullptr_t) { setCurrent(static_cast<T*>(nullptr)); }

private:
    static inline std::atomic<T*> s_object{nullptr};
    static inline std::atomic<T* (*)()> s_find{nullptr};
};
