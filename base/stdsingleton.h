#pragma once
// A singleton that is created on first use and never destroyed, because other code may use it until the process has
// ended.
#include "base/api.h"

template <class T>
class CLOUD_API StdSingleton {
public:
    static T& getInstance();
};

template <class T>
T& StdSingleton<T>::getInstance() {
    static T* const instance = new T;
    return *instance;
}
