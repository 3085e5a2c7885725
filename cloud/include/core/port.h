#pragma once
// A port: an interface that a room declares for what only a later room can do. The later room installs its own when
// the library loads; until then an object of the interface itself answers, with its do-nothing defaults.
//
//     class TaskQueues : public Port<TaskQueues> { ... virtual members with bodies ... };
//     TaskQueues::current().queue(keys);
//
// What is installed lives as long as the process, or is taken back with setCurrent(nullptr) when nobody calls it
// any more.
#include <atomic>

template <class T>
class Port {
public:
    static T& current() {
        static T none;
        T* const port = s_installed.load(std::memory_order_acquire);
        return port ? *port : none;
    }
    static void setCurrent(T* port) { s_installed.store(port, std::memory_order_release); }

private:
    static inline std::atomic<T*> s_installed{nullptr};
};
