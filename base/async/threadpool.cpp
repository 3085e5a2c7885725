#include "base/async/threadpool.h"

#include <algorithm>
#include <boost/thread/thread.hpp>
#include <future>
#include <iterator>
#include <sstream>

#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "base/log.h"
#include "platform/lasting.h"
#include "platform/thread.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {
// The calls of ThreadPool::stop() that are running now. A job of pool A may stop pool B while a job of B stops A. This
// list shows that, so that the two jobs don't wait for each other for ever.
class StopCalls {
public:
    struct Call {
        boost::thread::id caller;
        const ThreadPool* callersPool;  // null if the caller isn't a worker of a pool
        const ThreadPool* stopped;
    };
    std::mutex mutex;                 // guards `calls`; locked before the mutex of a pool
    std::condition_variable changed;  // notified when a call is added or a worker ends
    std::list<Call> calls;

    // Returns whether `worker` waits for `pool`: it is stopping `pool`, or another pool in which a job is stopping
    // `pool`, and so on.
    bool leadsTo(const ThreadPool* pool, boost::thread::id worker) const {
        std::vector<const ThreadPool*> reached;
        const auto follow = [&](const Call& call) {
            if (std::find(reached.begin(), reached.end(), call.stopped) == reached.end())
                reached.push_back(call.stopped);
        };
        for (const Call& call : calls)
            if (call.caller == worker) follow(call);
        for (std::size_t next = 0; next < reached.size(); ++next)
            for (const Call& call : calls)
                if (call.callersPool == reached[next]) follow(call);
        return std::find(reached.begin(), reached.end(), pool) != reached.end();
    }
};

// Never destroyed: pools may use it until the process is gone.
StopCalls& stopCalls() { return lasting<stopCalls>(); }

thread_local const ThreadPool* poolOfThisThread = nullptr;

struct ThreadEnd {
    std::promise<void> comes;
    const std::shared_future<void> isHere = comes.get_future().share();
    ~ThreadEnd() { comes.set_value(); }
};

// A job may call a hook in which the host calls ProcessEnd::begin(). begin() can't wait for this job, because the job
// is waiting for begin(). Instead, the process exits only when the job's thread has ended or the time is up. If this
// thread itself calls exit(), nothing waits for it.
void leaveThisJobRunning() {
    thread_local const ThreadEnd end;
    ProcessEnd::leaveRunning([job = currentThreadId(), end = end.isHere] {
        return job == currentThreadId() || end.wait_for(ProcessEnd::timeLeft()) == std::future_status::ready;
    });
}
}  // namespace

ThreadPool::ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name)
    : ThreadPool(minNumThreads, maxNumThreads, idleWaitMs, name,
                 [](std::function<void()> work) { return boost::thread(std::move(work)); }) {}

ThreadPool::ThreadPool(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name,
                       StartThread start)
    : m_minNumThreads(minNumThreads),
      m_idleWaitMs(idleWaitMs),
      m_name(name ? name : "boostThreadPool"),
      m_startThread(std::move(start)),
      m_maxNumThreads(std::max(minNumThreads, maxNumThreads)) {
    for (unsigned index = 0; index < minNumThreads; ++index) {
        try {
            Lock lock(m_mutex);
            startWorker(Kind::Permanent);
        } catch (const boost::thread_resource_error& error) {
            CLOUD_LOG_PLAIN(level::error)
                << "ThreadPool constructor create_thread failed, threadName=" << m_name << ", index=" << index
                << ", minNumThreads=" << minNumThreads << ", err=" << error.what();
        } catch (const std::exception& error) {
            CLOUD_LOG_PLAIN(level::error) << "ThreadPool constructor create_thread exception, threadName=" << m_name
                                          << ", index=" << index << ", err=" << error.what();
        }
    }
}

ThreadPool::~ThreadPool() {
    stopUntil(steady_clock::time_point::max(), WaitFor::Everyone);
    ThreadRetries::instance().forget(*this);
}

int ThreadPool::enqueue(std::function<void()> task) {
    int result = NoWorkerNeeded;
    std::string failure;
    {
        std::lock_guard lock(m_mutex);
        if (m_stopping) return NoWorkerNeeded;
        m_queue.push_back(std::move(task));
        if (needsWorker()) result = addWorker(failure);
        // Notify before the unlock: as soon as the job has run, the owner may destroy the pool and m_jobQueued.
        m_jobQueued.notify_one();
    }
    if (!failure.empty()) CLOUD_LOG_PLAIN(level::error) << failure;
    return result;
}

bool ThreadPool::isStopped() const {
    std::lock_guard lock(m_mutex);
    return m_stopping;
}

bool ThreadPool::needsWorker() const {
    const std::size_t demand = static_cast<std::size_t>(m_running) + m_queue.size();
    return m_workers.size() < m_maxNumThreads && demand > m_workers.size() && !m_stopping;
}

int ThreadPool::addWorker(std::string& failure) {
    if (m_failStreak > 0 && steady_clock::now() - m_lastFailure < creationDelay(m_failStreak))
        return CreationBacksOff;  // ThreadRetries will ask again

    const auto failed = [&](const char* how) -> std::ostringstream {
        ++m_failStreak;
        m_lastFailure = steady_clock::now();
        ThreadRetries::instance().askAt(m_lastFailure + creationDelay(m_failStreak), *this);
        std::ostringstream text;
        text << "ThreadPool::enqueue create_thread " << how << ", threadName=" << m_name;
        return text;
    };
    try {
        startWorker(Kind::Added);
        m_failStreak = 0;
        return WorkerStarted;
    } catch (const boost::thread_resource_error& error) {
        auto text = failed("failed");
        text << ", maxNumThreads=" << m_maxNumThreads << ", currentThreads=" << m_workers.size()
             << ", taskSize=" << m_queue.size() << ", failStreak=" << m_failStreak << ", err=" << error.what();
        failure = text.str();
    } catch (const std::exception& error) {
        auto text = failed("exception");
        text << ", failStreak=" << m_failStreak << ", err=" << error.what();
        failure = text.str();
    }
    return CreationBacksOff;
}

void ThreadPool::addWorkers() {
    std::string failure;
    {
        std::lock_guard lock(m_mutex);
        while (needsWorker() && addWorker(failure) == WorkerStarted) continue;
    }
    if (!failure.empty()) CLOUD_LOG_PLAIN(level::error) << failure;
}

milliseconds ThreadPool::creationDelay(int failStreak) {
    constexpr milliseconds first{200}, longest{2000};
    if (failStreak < 1) return milliseconds::zero();
    milliseconds delay = first;
    for (int failure = 1; failure < failStreak && delay < longest; ++failure) delay *= 2;
    return std::min(delay, longest);
}

void ThreadPool::startWorker(Kind kind) {
    // Starts the thread of ThreadRetries before the first worker: later the system might refuse it. The constructor of
    // the pool would be too early, because some pools are created while the library loads.
    ThreadRetries::instance().prepare();
    m_workers.emplace_back();
    const auto self = std::prev(m_workers.end());
    try {
        *self = m_startThread([this, kind, self] { work(kind, self); });
    } catch (...) {
        m_workers.erase(self);
        throw;
    }
}

void ThreadPool::work(Kind kind, Workers::iterator self) {
    if (!m_name.empty()) {
        std::ostringstream full;
        full << m_name << ":" << std::hex << currentThreadId();
        setCurrentThreadName(full.str().c_str());
    }
    poolOfThisThread = this;
    Lock lock(m_mutex);
    while (waitForJob(lock, kind)) runNextJob(lock);
    leave(lock, self);
}

bool ThreadPool::waitForJob(Lock& lock, Kind kind) {
    const auto called = [this] { return m_stopping || !m_queue.empty() || hasTooManyWorkers(); };
    if (kind == Kind::Permanent)
        m_jobQueued.wait(lock, called);
    else
        m_jobQueued.wait_for(lock, milliseconds(m_idleWaitMs == 0 ? 500 : m_idleWaitMs), called);
    return !m_stopping && !m_queue.empty() && !hasTooManyWorkers();
}

void ThreadPool::runNextJob(Lock& lock) {
    auto job = std::move(m_queue.front());
    m_queue.pop_front();
    ++m_running;
    lock.unlock();
    runCaught(std::move(job));
    lock.lock();
    --m_running;
    // Notifies also if one job still runs: it may have called ProcessEnd::begin(), which waits for the other jobs.
    if (m_running <= 1) m_becameIdle.notify_all();
}

// Runs the job, and destroys it before it counts as done. So the pool's owner can wait for the job, and then destroy
// what it used.
//
// If the job throws, `last` is destroyed before the exception is caught, because it belongs to the try block. This way
// a TaskRun in the job notices the exception, and lets its task fail.
void ThreadPool::runCaught(std::function<void()> job) const {
    try {
        const auto last = std::move(job);
        if (last) last();
    } catch (const std::exception& error) {
        CLOUD_LOG(level::error) << " a job threw, threadName=" << m_name << ", err=" << error.what();
    } catch (...) {
        CLOUD_LOG(level::error) << " a job threw, threadName=" << m_name;
    }
}

// Ends a worker. It joins the worker that ended before it, so at most one ended thread is left to join.
void ThreadPool::leave(Lock& lock, Workers::iterator self) {
    Workers previous;
    previous.swap(m_left);
    m_left.splice(m_left.end(), m_workers, self);
    lock.unlock();
    {
        std::lock_guard calls(stopCalls().mutex);
        stopCalls().changed.notify_all();
    }
    for (boost::thread& worker : previous) worker.join();
}

void ThreadPool::stop() { stopUntil(steady_clock::time_point::max()); }

bool ThreadPool::stop(milliseconds limit) { return stopUntil(steady_clock::now() + limit); }

bool ThreadPool::stopUntil(steady_clock::time_point deadline, WaitFor whom) {
    {
        // These jobs are destroyed after the unlock, because the destructors of objects in them may call the pool.
        std::deque<std::function<void()>> discarded;
        std::lock_guard lock(m_mutex);
        m_stopping = true;
        discarded.swap(m_queue);
        m_jobQueued.notify_all();
        m_becameIdle.notify_all();
    }
    StopCalls& all = stopCalls();
    std::unique_lock lock(all.mutex);
    const auto self = boost::this_thread::get_id();
    const auto call = all.calls.insert(all.calls.end(), {self, poolOfThisThread, this});
    all.changed.notify_all();
    const bool haveEnded = all.changed.wait_until(lock, deadline, [&] {
        std::lock_guard ownLock(m_mutex);
        if (whom == WaitFor::Everyone) return m_workers.empty();
        return std::all_of(m_workers.begin(), m_workers.end(), [&](const boost::thread& worker) {
            return worker.get_id() == self || (poolOfThisThread && all.leadsTo(poolOfThisThread, worker.get_id()));
        });
    });
    all.calls.erase(call);
    lock.unlock();
    if (poolOfThisThread == this && ProcessEnd::hasBegun()) leaveThisJobRunning();
    joinLeft();
    return haveEnded;
}

void ThreadPool::endWithProcess() {
    ProcessEnd::atEnd(ProcessEnd::AwaitWork, [this] {
        {
            std::unique_lock lock(m_mutex);
            const int own = poolOfThisThread == this ? 1 : 0;
            m_becameIdle.wait_for(lock, ProcessEnd::timeLeft(),
                                  [&] { return m_stopping || (m_running == own && m_queue.empty()); });
            // Before the unlock: otherwise the pool could still accept a job, and stop() would then discard it.
            m_stopping = true;
        }
        if (stop(ProcessEnd::timeLeft())) return;
        CLOUD_LOG(level::warning) << " background jobs still run while the process ends, threadName=" << m_name;
        ProcessEnd::leaveRunning([this] { return stop(milliseconds::zero()); });
    });
}

ThreadPool& ThreadPool::ofProcess(unsigned minNumThreads, unsigned maxNumThreads, int idleWaitMs, const char* name) {
    auto* const made = new ThreadPool(minNumThreads, maxNumThreads, idleWaitMs, name);
    made->endWithProcess();
    return *made;
}

void ThreadPool::joinLeft() {
    Workers ended;
    {
        std::lock_guard lock(m_mutex);
        ended.swap(m_left);
    }
    for (boost::thread& worker : ended) worker.join();
}

void ThreadPool::waitForIdle() {
    Lock lock(m_mutex);
    m_becameIdle.wait(lock, [this] { return isIdle(); });
}

bool ThreadPool::waitForIdle(milliseconds limit) {
    Lock lock(m_mutex);
    return m_becameIdle.wait_for(lock, limit, [this] { return isIdle(); });
}

unsigned ThreadPool::maxThreads() const {
    std::lock_guard lock(m_mutex);
    return m_maxNumThreads;
}

void ThreadPool::setMaxThreads(int number) {
    {
        std::lock_guard lock(m_mutex);
        if (number < 0 || unsigned(number) < m_minNumThreads) return;
        m_maxNumThreads = unsigned(number);
        m_jobQueued.notify_all();  // surplus workers wake up and end
    }
    addWorkers();
}

int ThreadPool::threadCount() const {
    std::lock_guard lock(m_mutex);
    return int(m_workers.size());
}

int ThreadPool::waitingCount() const {
    std::lock_guard lock(m_mutex);
    return int(m_queue.size());
}
