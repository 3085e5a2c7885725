#pragma once
// Keeps two commands of the host from working on the same task at the same time. Only commands that start or pause
// uploads by their lsids use it. It doesn't decide who may transfer a task: see cache/taskrun.h. Any thread may call
// any member.
#include <QString>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/api.h"
#include "base/async/guarded.h"

class CLOUD_API TransferOpGuard {
public:
    static TransferOpGuard& instance();
    // Returns false if another command works on this task.
    bool tryEnter(const QString& key) { return m_keys->insert(key.toStdString()).second; }
    void leave(const QString& key) { m_keys->erase(key.toStdString()); }

private:
    TransferOpGuard() = default;
    cloudcore::Guarded<std::unordered_set<std::string>> m_keys;
};

// The tasks that one command works on. The destructor lets other commands work on them again.
class CLOUD_API TransferOpBatchGuard {
public:
    TransferOpBatchGuard() = default;
    ~TransferOpBatchGuard();
    Q_DISABLE_COPY(TransferOpBatchGuard)
    bool tryAdd(const QString& key);

private:
    std::vector<QString> m_keys;
};
