// Deferred writes, and what happens to them when the store or the process ends.
#include "base/async/processend.h"
#include "db/clouddiskdb.h"

namespace {
constexpr std::chrono::seconds longestWrite{30};  // how long the process's end waits for another thread's writes

// The store whose deferred write is running on this thread, or null.
thread_local CloudDiskDb* writing = nullptr;

struct Writing {
    explicit Writing(CloudDiskDb* store) : before(writing) { writing = store; }
    ~Writing() { writing = before; }
    CloudDiskDb* const before;
};
}  // namespace

template <>
CloudDiskDb* Singleton<CloudDiskDb>::instance() {
    if (writing) return writing;
    CloudDiskDb* existing = s_instance.loadAcquire();
    return existing ? existing : create();
}

void CloudDiskDb::addTask(std::function<void()> write) {
    if (!write) return;
    m_deferred->add([this, write = std::move(write)] {
        const Writing here(this);
        write();
    });
}

bool CloudDiskDb::writeQueued() { return writing != this && m_deferred->writeWaiting(); }

CloudDiskDb::~CloudDiskDb() { m_deferred->finish(); }

void CloudDiskDb::writeAtProcessEnd() {
    ProcessEnd::atEnd(ProcessEnd::FinishWrites, [] {
        if (isInstanceExist()) Singleton<CloudDiskDb>::instance()->m_deferred->writeAll(longestWrite);
    });
}
