#pragma once
// Background jobs that need no thread of their own to be managed: run() returns at once, the job starts soon
// and runs side by side with all others, in no fixed order.
//
// A job may take minutes or never end; it holds back no other. A job that loops sleeps with
// ProcessEnd::sleep() and returns when that gives false. When the process ends, running jobs get a few
// seconds; one that doesn't listen is then left to die with the process, and later ones never start. What a
// job throws is logged.
#include <functional>

#include "base/api.h"

class CLOUD_API AsynOp {
public:
    static void run(std::function<void()> job);
};
