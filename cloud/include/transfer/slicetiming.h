#pragma once
// The pauses of every sliced transfer that is started from now on. Any thread may call these.
#include "base/api.h"

struct CLOUD_API SliceTiming {
    int speedMs = 1000;       // between two calls of the speed callback
    int checkpointMs = 5000;  // between two checkpoints of a transfer that moves
    int retryMs = 3000;       // before a part is sent again after a network failure
    int moveRetryMs = 500;    // before a finished download tries again to take its name

    static SliceTiming current();
    static void set(const SliceTiming& timing);
};
