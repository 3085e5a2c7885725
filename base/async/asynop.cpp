#include "base/async/asynop.h"

#include "base/async/threadpool.h"

// Far more than there are endless jobs; it only keeps a burst of jobs from taking every thread of the system.
constexpr unsigned mostThreads = 1024;
constexpr int idleWaitMs = 60000;

// Never destroyed: a job that doesn't listen may outlive every static object.
static ThreadPool& pool() {
    static ThreadPool& only = ThreadPool::ofProcess(0, mostThreads, idleWaitMs, "AsynOp");
    return only;
}

void AsynOp::run(std::function<void()> job) { pool().enqueue(std::move(job)); }
