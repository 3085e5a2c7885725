#pragma once
// A list for hosts: the keys of failed tasks that they have tried again (for the mounted drive: the ids of the rows).
// keepTrying() in docs/host/errors.md uses it. The library only removes keys. It removes a key when the host stops the
// task itself, not only a folder above it. On the disk it also removes the key of a file that has been transferred. Any
// thread may call any member.
#include <QString>
#include <string>
#include <unordered_set>

#include "base/api.h"
#include "base/async/guarded.h"

class CLOUD_API RetryTaskRegistry {
public:
    static RetryTaskRegistry& instance();
    bool TryAdd(QString key) { return m_keys->insert(key.toStdString()).second; }  // false: it was there already
    void Remove(QString key) { Consume(key); }
    bool Consume(QString key) { return m_keys->erase(key.toStdString()) != 0; }  // true: it was there and is removed

private:
    RetryTaskRegistry() = default;
    cloudcore::Guarded<std::unordered_set<std::string>> m_keys;
};
