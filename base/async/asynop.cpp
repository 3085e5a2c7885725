#include "base/async/asynop.h"

#include "base/async/threadpool.h"

// Some jobs never end, and each keeps a thread. So the limit is far above their number. It only prevents that very many
// jobs at once use up all threads of the system.
constexpr unsigned mostThreads = 1024;
constexpr int idleWaitMs = 60000;

// Never destroyed: a job that ignores the end of the process may run longer than all static objects exist.
static ThreadPool& pool() {
    static ThreadPool& only = ThreadPool::ofProcess(0, mostThreads, idleWaitMs, "AsynOp");
    return only;
}

void AsynOp::run(std::function<void()> job) { pool().enqueue(std::move(job)); }
