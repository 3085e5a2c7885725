#pragma once
// Keeps two commands of the host apart that work on the same task. (Who may transfer it is another matter: see
// cache/taskrun.h.) Any thread.
#include <QString>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/api.h"
#include "base/async/guarded.h"

class CLOUD_API TransferOpGuard {
public:
    static TransferOpGuard& instance();
    bool tryEnter(const QString& key) {
        return m_keys->insert(key.toStdString()).second;
    }  // false: another command has it
    void leave(const QString& key) { m_keys->erase(key.toStdString()); }

private:
    TransferOpGuard() = default;
    Guarded<std::unordered_set<std::string>> m_keys;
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
