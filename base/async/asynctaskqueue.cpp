#include "base/async/asynctaskqueue.h"

#include <QScopeGuard>

#include "base/async/processend.h"
#include "base/log.h"

template class Singleton<AsyncTaskQueue>;

AsyncTaskQueue::AsyncTaskQueue() : m_worker(1, 1, 0, "AsyncTaskQueue") {
    ProcessEnd::atEnd(ProcessEnd::FinishWrites, [] {
        if (!isInstanceExist() || instance()->finish()) return;
        ProcessEnd::leaveRunning([] { return instance()->waitUntilDone(std::chrono::milliseconds::zero()); });
    });
}

AsyncTaskQueue::~AsyncTaskQueue() { finish(); }

bool AsyncTaskQueue::addTask(std::function<void()> job) {
    {
        std::lock_guard lock(m_mutex);
        if (!m_closed) {
            ++m_added;
            m_worker.enqueue([this, job = std::move(job)]() mutable { runAndCount(std::move(job)); });
            return true;
        }
    }
    CLOUD_LOG(level::error) << " a job came after the queue's end and was not taken";
    return false;
}

// Runs the job, destroys it, and then counts it as done, also if it has thrown.
void AsyncTaskQueue::runAndCount(std::function<void()> job) {
    const auto count = qScopeGuard([this] {
        std::lock_guard lock(m_mutex);
        ++m_done;
        m_jobDone.notify_all();
    });
    const auto last = std::move(job);
    if (last) last();
}

bool AsyncTaskQueue::waitUntilDone(std::chrono::milliseconds limit) {
    std::unique_lock lock(m_mutex);
    return m_jobDone.wait_for(lock, limit, [this, wanted = m_added] { return m_done >= wanted; });
}

bool AsyncTaskQueue::finish(std::chrono::milliseconds limitPerJob) {
    std::unique_lock lock(m_mutex);
    m_closed = true;
    while (m_done < m_added) {
        const quint64 before = m_done;
        if (m_jobDone.wait_for(lock, limitPerJob, [&] { return m_done > before; })) continue;
        CLOUD_LOG(level::error) << " gave up on a job that doesn't end, waiting jobs = " << m_added - m_done;
        return false;
    }
    lock.unlock();
    return m_worker.stop(limitPerJob);
}
