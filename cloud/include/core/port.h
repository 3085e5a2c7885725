#pragma once
// A port is an interface by which a room calls a later room, whose headers it can't include. The earlier room declares
// the interface. An object of the later room is connected to it, mostly when the library loads (cloud/src/wiring).
// Until then, calls go to an object of the interface itself. Its functions do nothing and return a default value or an
// error.
//
//     class TaskQueues : public Port<TaskQueues> { ... virtual members with bodies ... };
//     TaskQueues::current().queue(keys);
//
// A connected object should live as long as the process. If it has to be destroyed earlier, its owner first disconnects
// it, and waits until no thread uses it any more.
#include <atomic>
#include <cstddef>

#include "base/api.h"

namespace cloudcore {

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
    // Connects a function that returns the object. The function can create the object when it is first needed.
    static void setCurrent(T* (*find)()) { s_find.store(find, std::memory_order_release); }
    static void setCurrent(std::nullptr_t) { setCurrent(static_cast<T*>(nullptr)); }

private:
    static inline std::atomic<T*> s_object{nullptr};
    static inline std::atomic<T* (*)()> s_find{nullptr};
};

}  // namespace cloudcore
