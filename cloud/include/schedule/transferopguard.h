#pragma once
// Keeps two commands of the host apart that work on the same task. (Who may transfer it is another matter: see
// cache/taskrun.h.) Any thread.
#include <QString>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/api.h"

class CLOUD_API TransferOpGuard {
public:
    static TransferOpGuard& instance();
    bool tryEnter(const QString& key);  // false: another command has it
    void leave(const QString& key);

private:
    TransferOpGuard() = default;
    std::mutex m_mutex;
    std::unordered_set<std::string> m_keys;
};

// The tasks of one command, which leaves them when it ends.
class CLOUD_API TransferOpBatchGuard {
public:
    TransferOpBatchGuard() = default;
    ~TransferOpBatchGuard();
    Q_DISABLE_COPY(TransferOpBatchGuard)
    bool tryAdd(const QString& key);

private:
    std::vector<QString> m_keys;
};
