#pragma once
// A value that any thread may replace, while others take copies. Keep it in a function, never destroyed:
//
//     static auto& source = *new Replaceable<RouteSource>;  // threads may outlive the statics
#include <mutex>
#include <utility>

template <class T>
class Replaceable {
public:
    explicit Replaceable(T value = {}) : m_value(std::move(value)) {}

    void set(T value) {  // the old one goes after the lock
        std::lock_guard<std::mutex> lock(m_mutex);
        std::swap(m_value, value);
    }
    T get() const {
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_value;
    }

private:
    mutable std::mutex m_mutex;
    T m_value;
};
