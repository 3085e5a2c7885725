#pragma once
// The one object of a class that other code may still use while the process ends: made on first use, never
// destroyed.
template <class T>
class StdSingleton {
public:
    static T& getInstance() {
        static T* const instance = new T;
        return *instance;
    }
};
