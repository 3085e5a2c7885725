#pragma once
// A value with a mutex of its own. Each access by -> locks the mutex until the end of the statement. hold() locks it
// for as long as its result exists, so that several accesses are one step:
//
//     Guarded<QStringList> m_keys;
//     m_keys->append(key);
//     if (const auto keys = m_keys.hold(); !keys->contains(key)) keys->append(key);
#include <mutex>
#include <utility>

#include "base/api.h"

namespace cloudcore {

template <class T>
class Guarded {
    template <class Value>
    struct Hold {
        std::unique_lock<std::mutex> lock;
        Value& value;
        Value* operator->() const { return &value; }
    };

public:
    explicit Guarded(T value = {}) : m_value(std::move(value)) {}

    Hold<T> hold() { return {std::unique_lock<std::mutex>(m_mutex), m_value}; }
    Hold<const T> hold() const { return {std::unique_lock<std::mutex>(m_mutex), m_value}; }
    Hold<T> operator->() { return hold(); }
    Hold<const T> operator->() const { return hold(); }
    T get() const { return hold().value; }
    void set(T value) { std::swap(hold().value, value); }  // destroys the old value after the unlock
    T take() { return std::exchange(hold().value, {}); }

private:
    mutable std::mutex m_mutex;
    T m_value;
};

}  // namespace cloudcore
