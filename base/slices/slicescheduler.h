#pragma once
// Decides which file may start its next slice. Uploads in slices share a fixed number of slots, and so do downloads.
// Each running slice uses one slot. On the mounted drive, each upload has slots of its own.
//
// A file without a running slice may always start one, even if all slots are taken, so that every file makes progress.
// Further slots go to the file that has the fewest, among those that want more.
//
// Any thread may call the scheduler. All its functions but tryAcquireSlice() may call updateConcurrency(), also that of
// other files. So the caller must not hold a lock that updateConcurrency() needs.
#include <condition_variable>
#include <mutex>
#include <vector>

#include "base/api.h"

// The transfer of one file in slices.
class CLOUD_API ISliceTask {
public:
    virtual ~ISliceTask() = default;

    // The scheduler calls this when the task may start slices. n is the number of slots that all files share. The call
    // can come on any thread, and on several at once. It must return soon, and must not unregister the task.
    virtual void updateConcurrency(int n) = 0;
};

class CLOUD_API SliceScheduler {
public:
    static SliceScheduler& download();
    static SliceScheduler& upload();

    explicit SliceScheduler(int capacity) : m_capacity(capacity) {}

    void registerTask(ISliceTask* task);
    // Frees all slots of the task. Waits for running calls of its updateConcurrency(); afterwards there are no more.
    void unregisterTask(ISliceTask* task);

    bool tryAcquireSlice(ISliceTask* task);
    void releaseSlice(ISliceTask* task);
    // The task calls this when it has started all slices that it could. refused: it wants another slot, but
    // tryAcquireSlice() has returned false. Then the scheduler calls updateConcurrency() when the task may have one.
    void finishSliceDispatch(ISliceTask* task, bool refused);

private:
    struct Member {
        ISliceTask* task;
        int running = 0;
        bool waiting = false;  // was refused a slot and still wants one
        bool offered = false;  // was told of a free slot, and hasn't called finishSliceDispatch() since
        int calls = 0;         // calls of updateConcurrency() that run or will soon; unregisterTask() waits for them
    };
    using Lock = std::unique_lock<std::mutex>;

    // The caller of these functions holds m_mutex.
    Member* find(ISliceTask* task);
    bool mayStart(const Member& member) const;
    void offerSlots(Lock& lock);  // calls updateConcurrency() of tasks that wait for a slot and may have one now
    void call(Lock& lock, ISliceTask* task);  // calls updateConcurrency(), and unlocks the mutex meanwhile

    const int m_capacity;
    std::mutex m_mutex;  // guards everything below
    std::condition_variable m_callEnded;
    std::vector<Member> m_members;
    int m_running = 0;
};
