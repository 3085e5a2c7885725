#pragma once
// Runs jobs in the background. run() returns at once. The job starts soon, on a thread of a shared pool. Jobs run in
// parallel and in no fixed order.
//
// A job may take minutes or never end, and doesn't delay the others. A job with an endless loop waits with
// ProcessEnd::sleep() and returns when that returns false. When the process ends, all jobs together have a few seconds
// to return. The process doesn't wait longer for them, and no further job is started. Exceptions of a job are logged.
#include <functional>

#include "base/api.h"

class CLOUD_API AsynOp {
public:
    static void run(std::function<void()> job);
};
