#pragma once
// Runs jobs in the background. run() returns at once. The job starts soon, on a thread of a shared pool. Jobs run in
// parallel and in no fixed order.
//
// A job may take minutes or never end, and doesn't delay the others. A job with an endless loop waits with
// ProcessEnd::sleep() and returns when that returns false. Exceptions of a job are logged.
//
// When the process ends, all jobs together have a few seconds to return. After that, no job is started, and the process
// exits even if some still run.
#include <functional>

#include "base/api.h"

class CLOUD_API AsynOp {
public:
    static void run(std::function<void()> job);
};
