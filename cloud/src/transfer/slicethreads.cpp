#include "slicethreads.h"

#include <atomic>

#include "base/async/processend.h"

namespace {
std::atomic<bool> ending{false};
}

// Never destroyed, because slices may still run when the process ends. Then they get a moment to stop, so that their
// progress can be stored.
ThreadPool& sliceThreads() {
    constexpr unsigned most = 256;  // never reached, because the slice scheduler allows fewer
    constexpr int idleMs = 10000;
    static ThreadPool& pool = [=]() -> ThreadPool& {
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] { ending = true; });
        return ThreadPool::ofProcess(0, most, idleMs, "slice");
    }();
    return pool;
}

bool isProcessEnding() { return ending; }
