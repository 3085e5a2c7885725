#pragma once
// Shares the connections of one direction among all files that are transferred in slices.
//
// A file with no slice under way may always start one, so nobody starves. Beyond that a slot goes to whoever
// wants it, and while several files want one, to the file that has the fewest. What one file doesn't use is
// left to the others.
//
// Any thread may call any member. The scheduler has no thread of its own: it calls updateConcurrency() from
// within the members that admit a task or may free a slot, never with its lock held. tryAcquireSlice() never
// calls out, so it may be asked with a lock held; the others may not.
#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/api.h"

// A file's transfer, as far as the scheduler knows it.
class CLOUD_API ISliceTask {
public:
    virtual ~ISliceTask() = default;

    // Start slices if there are any left; n may run at a time. From any thread, also from several at once.
    // Returns soon, and doesn't unregister the task.
    virtual void updateConcurrency(int n) = 0;
};

class CLOUD_API SliceScheduler {
public:
    static SliceScheduler& download();
    static SliceScheduler& upload();

    explicit SliceScheduler(int capacity) : capacity(capacity) {}

    void registerTask(ISliceTask* task);
    // Gives back every slot that the task still holds. No call reaches the task once this has returned.
    void unregisterTask(ISliceTask* task);

    bool tryAcquireSlice(ISliceTask* task);
    void releaseSlice(ISliceTask* task);
    // The task has started what it could. Refused: it wants more, and is called when there is a slot for it.
    void finishSliceDispatch(ISliceTask* task, bool refused);

private:
    struct Member {
        ISliceTask* task;
        int running = 0;
        bool waiting = false;  // refused, and not served since
        bool offered = false;  // called since it was refused
        int calls = 0;         // of updateConcurrency() that are due or run; it stays registered until then
    };
    using Lock = std::unique_lock<std::mutex>;

    // All of these are called with the mutex held.
    Member* find(ISliceTask* task);
    bool mayStart(const Member& member) const;
    void offerSlots(Lock& lock);              // to every task that waits and may start
    void call(Lock& lock, ISliceTask* task);  // one that is due; lets go of the mutex meanwhile

    const int capacity;  // slots
    std::mutex mutex;    // guards everything below
    std::condition_variable callEnded;
    std::vector<Member> members;
    int running = 0;
};
