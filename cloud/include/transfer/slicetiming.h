#pragma once
// Time intervals of sliced transfers, in milliseconds. set() changes them for transfers that start later. Any thread
// may call the functions.
#include "base/api.h"

struct CLOUD_API SliceTiming {
    int speedMs = 1000;       // between two calls of the speed callback
    int checkpointMs = 5000;  // between two checkpoints, if there is new progress
    int retryMs = 3000;       // before a part is sent again after a network failure
    int moveRetryMs = 500;    // before a downloaded file is renamed again after a failure

    static SliceTiming current();
    static void set(const SliceTiming& timing);
};
