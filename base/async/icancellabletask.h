#pragma once
// A task that can be asked to stop while it runs.
#include "base/api.h"

class CLOUD_API ICancellableTask {
public:
    // Called by any thread, with locks held: returns at once and doesn't wait for the task to end.
    virtual void cancel() = 0;
    virtual ~ICancellableTask() = default;
};
