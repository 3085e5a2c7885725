#include "schedule/transferopguard.h"

TransferOpGuard& TransferOpGuard::instance() {
    static TransferOpGuard guard;
    return guard;
}

bool TransferOpGuard::tryEnter(const QString& key) {
    std::lock_guard<std::mutex> lock(m_mutex);
    return m_keys.insert(key.toStdString()).second;
}
void TransferOpGuard::leave(const QString& key) {
    std::lock_guard<std::mutex> lock(m_mutex);
    m_keys.erase(key.toStdString());
}

bool TransferOpBatchGuard::tryAdd(const QString& key) {
    if (!TransferOpGuard::instance().tryEnter(key)) return false;
    m_keys.push_back(key);
    return true;
}
TransferOpBatchGuard::~TransferOpBatchGuard() {
    for (const QString& key : m_keys) TransferOpGuard::instance().leave(key);
}
