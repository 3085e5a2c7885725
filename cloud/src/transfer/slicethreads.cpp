#include "slicethreads.h"

#include <atomic>

#include "base/async/processend.h"

namespace {
std::atomic<bool> ending{false};
}

// Never destroyed: a slice may still run when the process ends. It then has a moment to finish.
ThreadPool& sliceThreads() {
    constexpr unsigned most = 256;  // out of reach: the slice scheduler sets the limit
    constexpr int idleMs = 10000;
    static ThreadPool& pool = [=]() -> ThreadPool& {
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] { ending = true; });
        return ThreadPool::ofProcess(0, most, idleMs, "slice");
    }();
    return pool;
}

bool isProcessEnding() { return ending; }
