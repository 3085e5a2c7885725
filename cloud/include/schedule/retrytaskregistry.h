#pragma once
// Tasks that are to be tried once more. Any thread.
#include <QString>
#include <mutex>
#include <string>
#include <unordered_set>

#include "base/api.h"

class CLOUD_API RetryTaskRegistry {
public:
    static RetryTaskRegistry& instance();
    bool TryAdd(QString key);  // false: it was there
    void Remove(QString key) { Consume(key); }
    bool Consume(QString key);  // true: it was there, and is no longer

private:
    RetryTaskRegistry() = default;
    std::mutex m_mutex;
    std::unordered_set<std::string> m_keys;
};
