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
    static ThreadPool* const pool = [] {
        auto* made = new ThreadPool(0, most, idleMs, "slice");
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] { ending = true; });
        made->endWithProcess();
        return made;
    }();
    return *pool;
}

bool isProcessEnding() {
    return ending;
}
