#pragma once
// The one object of a class that other code may still use while the process ends: made on first use, never
// destroyed.
#include "base/api.h"

template <class T>
class CLOUD_API StdSingleton {
public:
    static T& getInstance() {
        static T* const instance = new T;
        return *instance;
    }
};
