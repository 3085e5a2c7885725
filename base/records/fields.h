#pragma once
// How records declare their fields.
//
// A record lists its fields once; from the list come the plain struct that holds the values and the
// getter and setter of each. Texts, times and lists are read and written under the record's own lock and
// handed out as copies, so a record may be shared between threads. Numbers are public atomics: each is
// read or changed singly, without a lock.
#include <QAtomicInteger>
#include <QMutex>
#include <QMutexLocker>

using AtomicInt64 = QAtomicInteger<qint64>;

// Every lock-guarded value of one class level. Copying it copies every field.
template <class Values>
class GuardedValues {
public:
    GuardedValues() = default;
    GuardedValues(const GuardedValues& other) : values(other.copy()) {}
    GuardedValues& operator=(const GuardedValues& other) {
        if (this == &other) return *this;
        Values next = other.copy();
        QMutexLocker lock(&mutex);
        std::swap(values, next);
        return *this;
    }

    template <class T>
    T get(T Values::*field) const {
        QMutexLocker lock(&mutex);
        return values.*field;
    }
    template <class T>
    void set(T Values::*field, T value) {
        QMutexLocker lock(&mutex);
        std::swap(values.*field, value);  // the old text is freed after the lock
    }
    // Several fields in one step: change(values) runs under the lock and must not call the record.
    template <class Function>
    auto with(Function&& change) {
        QMutexLocker lock(&mutex);
        return change(values);
    }
    template <class Function>
    auto with(Function&& read) const {
        QMutexLocker lock(&mutex);
        return read(const_cast<const Values&>(values));
    }

private:
    Values copy() const {
        QMutexLocker lock(&mutex);
        return values;
    }
    mutable QMutex mutex;
    Values values;
};

#define RECORD_FIELD_MEMBER(type, name) type name{};
#define RECORD_FIELD_ACCESSORS(type, name)                       \
    type get##name() const { return fields.get(&Fields::name); } \
    void set##name(const type& value) { fields.set(&Fields::name, value); }

// In a class body: the struct Fields, the member that holds it, and the accessors.
#define RECORD_FIELDS(LIST)       \
public:                           \
    struct Fields {               \
        LIST(RECORD_FIELD_MEMBER) \
    };                            \
    LIST(RECORD_FIELD_ACCESSORS)  \
private:                          \
    GuardedValues<Fields> fields; \
                                  \
public:
