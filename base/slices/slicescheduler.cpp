/*
 * Shares a fixed number of slots among the registered tasks. A task's first updateConcurrency()
 * comes from registerTask(); it then takes slots with tryAcquireSlice() and reports with
 * finishSliceDispatch() whether it was refused one. Such a report, a released slice or a leaving
 * task can let waiting tasks start, so each of these ends in offerSlots(). Tasks are called with
 * the mutex unlocked, so pointers into m_members don't outlast a call.
 */
#include "base/slices/slicescheduler.h"

#include <algorithm>

// Uploads have this many slots, and downloads have as many of their own. The service limits the speed of each
// connection, so a fast network needs several. But too many connections would burden the service.
constexpr int slotsOfADirection = 16;

// Never destroyed: transfers may still be running while the process exits.
SliceScheduler& SliceScheduler::download() {
    static SliceScheduler* const scheduler = new SliceScheduler(slotsOfADirection);
    return *scheduler;
}

SliceScheduler& SliceScheduler::upload() {
    static SliceScheduler* const scheduler = new SliceScheduler(slotsOfADirection);
    return *scheduler;
}

void SliceScheduler::registerTask(ISliceTask* task) {
    Lock lock(m_mutex);
    if (find(task)) return;
    Member member{task};
    member.calls = 1;
    m_members.push_back(member);
    call(lock, task);
}

void SliceScheduler::unregisterTask(ISliceTask* task) {
    Lock lock(m_mutex);
    m_callEnded.wait(lock, [&] {
        const Member* member = find(task);
        return !member || member->calls == 0;
    });
    // Looked up again, because another thread may have changed m_members during the wait.
    const Member* member = find(task);
    if (!member) return;
    m_running -= member->running;
    m_members.erase(m_members.begin() + (member - m_members.data()));
    offerSlots(lock);
}

bool SliceScheduler::tryAcquireSlice(ISliceTask* task) {
    Lock lock(m_mutex);
    Member* member = find(task);
    if (!member || !mayStart(*member)) return false;
    ++member->running;
    ++m_running;
    return true;
}

void SliceScheduler::releaseSlice(ISliceTask* task) {
    Lock lock(m_mutex);
    Member* member = find(task);
    if (!member || member->running == 0) return;
    --member->running;
    --m_running;
    offerSlots(lock);
}

void SliceScheduler::finishSliceDispatch(ISliceTask* task, bool refused) {
    Lock lock(m_mutex);
    Member* member = find(task);
    if (!member) return;
    member->waiting = refused;
    member->offered = false;
    // A slot may have come free between the refusal and this report, when the task didn't count as
    // waiting yet. Without this check, it could wait forever.
    offerSlots(lock);
}

SliceScheduler::Member* SliceScheduler::find(ISliceTask* task) {
    const auto found =
        std::find_if(m_members.begin(), m_members.end(), [&](const Member& m) { return m.task == task; });
    return found == m_members.end() ? nullptr : &*found;
}

bool SliceScheduler::mayStart(const Member& member) const {
    if (member.running == 0) return true;
    // With 16 slots and 10 running, a task with 5 slices is refused while another waits with 3,
    // but not while the other waits with 5.
    return m_running < m_capacity && std::none_of(m_members.begin(), m_members.end(), [&](const Member& other) {
               return other.waiting && other.running < member.running;
           });
}

void SliceScheduler::offerSlots(Lock& lock) {
    // Collected first, because call() unlocks the mutex, and m_members may then change. An offer
    // reserves nothing: several tasks may be told of the same slot, and tryAcquireSlice() decides.
    std::vector<ISliceTask*> served;
    for (Member& member : m_members)
        if (member.waiting && !member.offered && mayStart(member)) {
            member.offered = true;
            ++member.calls;
            served.push_back(member.task);
        }
    for (ISliceTask* task : served) call(lock, task);
}

void SliceScheduler::call(Lock& lock, ISliceTask* task) {
    lock.unlock();
    task->updateConcurrency(m_capacity);
    lock.lock();
    // The member is still there, because unregisterTask() doesn't erase it while calls is above 0.
    --find(task)->calls;
    m_callEnded.notify_all();
}
