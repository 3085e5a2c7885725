#include "schedule/transferopguard.h"

TransferOpGuard& TransferOpGuard::instance() {
    static TransferOpGuard guard;
    return guard;
}

bool TransferOpBatchGuard::tryAdd(const QString& key) {
    if (!TransferOpGuard::instance().tryEnter(key)) return false;
    m_keys.push_back(key);
    return true;
}
TransferOpBatchGuard::~TransferOpBatchGuard() {
    for (const QString& key : m_keys) TransferOpGuard::instance().leave(key);
}
