#pragma once
// How records declare their fields.
//
// A record lists its fields once. From this list, macros make a struct that holds the values, and a getter and a setter
// for each field. Getters and setters use the record's own lock, and getters return copies. So threads can share a
// record. Numbers that change often are public atomics instead: each is read or changed by itself, without a lock.
#include <QAtomicInteger>
#include <QMutex>
#include <QMutexLocker>

using AtomicInt64 = QAtomicInteger<qint64>;

// Holds the values of a record's fields under a lock. Copying it copies all values.
template <class Values>
class GuardedValues {
public:
    GuardedValues() = default;
    GuardedValues(const GuardedValues& other) : m_values(other.copy()) {}
    GuardedValues& operator=(const GuardedValues& other) {
        if (this == &other) return *this;
        Values next = other.copy();
        QMutexLocker lock(&m_mutex);
        std::swap(m_values, next);
        return *this;
    }

    template <class T>
    T get(T Values::*field) const {
        QMutexLocker lock(&m_mutex);
        return m_values.*field;
    }
    template <class T>
    void set(T Values::*field, T value) {
        QMutexLocker lock(&m_mutex);
        std::swap(m_values.*field, value);  // frees the old value only after releasing the lock
    }
    // Changes several fields at once. `change` runs under the lock, so it must not call the record's getters or
    // setters.
    template <class Function>
    auto with(Function&& change) {
        QMutexLocker lock(&m_mutex);
        return change(m_values);
    }
    template <class Function>
    auto with(Function&& read) const {
        QMutexLocker lock(&m_mutex);
        return read(const_cast<const Values&>(m_values));
    }

private:
    Values copy() const {
        QMutexLocker lock(&m_mutex);
        return m_values;
    }
    mutable QMutex m_mutex;
    Values m_values;
};

#define RECORD_FIELD_MEMBER(type, name) type name{};
#define RECORD_FIELD_ACCESSORS(type, name)                         \
    type get##name() const { return m_fields.get(&Fields::name); } \
    void set##name(const type& value) { m_fields.set(&Fields::name, value); }

// For a class body: declares the struct Fields, the member that holds it, and the getters and setters.
#define RECORD_FIELDS(LIST)         \
public:                             \
    struct Fields {                 \
        LIST(RECORD_FIELD_MEMBER)   \
    };                              \
    LIST(RECORD_FIELD_ACCESSORS)    \
private:                            \
    GuardedValues<Fields> m_fields; \
                                    \
public:
