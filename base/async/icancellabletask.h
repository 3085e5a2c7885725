#pragma once
// A task that can be asked to stop while it runs.
#include "base/api.h"

class CLOUD_API ICancellableTask {
public:
    // Asks the task to stop. Any thread may call this, also with locks held. So it must return at once, without waiting
    // for the task to end.
    virtual void cancel() = 0;
    virtual ~ICancellableTask() = default;
};
