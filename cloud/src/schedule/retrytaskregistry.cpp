#include "schedule/retrytaskregistry.h"

RetryTaskRegistry& RetryTaskRegistry::instance() {
    static RetryTaskRegistry registry;
    return registry;
}

bool RetryTaskRegistry::TryAdd(QString key) {
    std::lock_guard<std::mutex> lock(m_mutex);
    return m_keys.insert(key.toStdString()).second;
}
bool RetryTaskRegistry::Consume(QString key) {
    std::lock_guard<std::mutex> lock(m_mutex);
    return m_keys.erase(key.toStdString()) != 0;
}
