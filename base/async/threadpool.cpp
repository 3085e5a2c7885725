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
// Who stops a pool at the moment. A job that does so waits for another pool's jobs, and they may be waiting
// for it in the same way.
class StopCalls {
public:
    struct Call {
        boost::thread::id caller;
        const ThreadPool* callersPool;  // null for a thread of none
        const ThreadPool* stopped;
    };
    std::mutex mutex;                 // guards the calls; taken before a pool's
    std::condition_variable changed;  // a call came, or a worker has left its pool
    std::list<Call> calls;

    // Whether the worker stops the pool, or one with a job that does, and so on.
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

// Never destroyed: pools may end with the process.
StopCalls& stopCalls() { return lasting<stopCalls>(); }

thread_local const ThreadPool* poolOfThisThread = nullptr;

struct ThreadEnd {
    std::promise<void> comes;
    const std::shared_future<void> isHere = comes.get_future().share();
    ~ThreadEnd() { comes.set_value(); }
};

// A hook may end the process. The job that has called it goes on after that, for which it has what remains of the time; unless
// it is the one that calls exit(), which doesn't return.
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
    : minNumThreads(minNumThreads),
      idleWaitMs(idleWaitMs),
      name(name ? name : "boostThreadPool"),
      startThread(std::move(start)),
      maxNumThreads(std::max(minNumThreads, maxNumThreads)) {
    for (unsigned index = 0; index < minNumThreads; ++index) {
        try {
            Lock lock(mutex);
            startWorker(Kind::Permanent);
        } catch (const boost::thread_resource_error& error) {
            CLOUD_LOG_PLAIN(level::error)
                << "ThreadPool constructor create_thread failed, threadName=" << this->name << ", index=" << index
                << ", minNumThreads=" << minNumThreads << ", err=" << error.what();
        } catch (const std::exception& error) {
            CLOUD_LOG_PLAIN(level::error) << "ThreadPool constructor create_thread exception, threadName=" << this->name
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
        std::lock_guard lock(mutex);
        if (stopping) return NoWorkerNeeded;
        queue.push_back(std::move(task));
        if (needsWorker()) result = addWorker(failure);
        // Under the lock: once the job has run, the pool's owner may destroy it.
        jobQueued.notify_one();
    }
    if (!failure.empty()) CLOUD_LOG_PLAIN(level::error) << failure;
    return result;
}

bool ThreadPool::isStopped() const {
    std::lock_guard lock(mutex);
    return stopping;
}

bool ThreadPool::needsWorker() const {
    const std::size_t demand = static_cast<std::size_t>(running) + queue.size();
    return workers.size() < maxNumThreads && demand > workers.size() && !stopping;
}

int ThreadPool::addWorker(std::string& failure) {
    if (failStreak > 0 && steady_clock::now() - lastFailure < creationDelay(failStreak))
        return CreationBacksOff;  // the next try is on its way

    const auto failed = [&](const char* how) -> std::ostringstream {
        ++failStreak;
        lastFailure = steady_clock::now();
        ThreadRetries::instance().askAt(lastFailure + creationDelay(failStreak), *this);
        std::ostringstream text;
        text << "ThreadPool::enqueue create_thread " << how << ", threadName=" << name;
        return text;
    };
    try {
        startWorker(Kind::Added);
        failStreak = 0;
        return WorkerStarted;
    } catch (const boost::thread_resource_error& error) {
        auto text = failed("failed");
        text << ", maxNumThreads=" << maxNumThreads << ", currentThreads=" << workers.size()
             << ", taskSize=" << queue.size() << ", failStreak=" << failStreak << ", err=" << error.what();
        failure = text.str();
    } catch (const std::exception& error) {
        auto text = failed("exception");
        text << ", failStreak=" << failStreak << ", err=" << error.what();
        failure = text.str();
    }
    return CreationBacksOff;
}

void ThreadPool::addWorkers() {
    std::string failure;
    {
        std::lock_guard lock(mutex);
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
    ThreadRetries::instance().prepare();  // not before: some pools are made when the library loads
    workers.emplace_back();
    const auto self = std::prev(workers.end());
    try {
        *self = startThread([this, kind, self] { work(kind, self); });
    } catch (...) {
        workers.erase(self);
        throw;
    }
}

void ThreadPool::work(Kind kind, Workers::iterator self) {
    if (!name.empty()) {
        std::ostringstream full;
        full << name << ":" << std::hex << currentThreadId();
        setCurrentThreadName(full.str().c_str());
    }
    poolOfThisThread = this;
    Lock lock(mutex);
    while (waitForJob(lock, kind)) runNextJob(lock);
    leave(lock, self);
}

bool ThreadPool::waitForJob(Lock& lock, Kind kind) {
    const auto called = [this] { return stopping || !queue.empty() || hasTooManyWorkers(); };
    if (kind == Kind::Permanent)
        jobQueued.wait(lock, called);
    else
        jobQueued.wait_for(lock, milliseconds(idleWaitMs == 0 ? 500 : idleWaitMs), called);
    return !stopping && !queue.empty() && !hasTooManyWorkers();
}

void ThreadPool::runNextJob(Lock& lock) {
    auto job = std::move(queue.front());
    queue.pop_front();
    ++running;
    lock.unlock();
    runCaught(std::move(job));
    lock.lock();
    --running;
    if (running <= 1) becameIdle.notify_all();  // the last one may be waiting for the others
}

// What a job holds is freed before it counts as done, so that an owner who waited may go on to destroy it. If it throws, that
// is freed while the exception is on its way: the tasks that it held have failed.
void ThreadPool::runCaught(std::function<void()> job) const {
    try {
        const auto last = std::move(job);
        if (last) last();
    } catch (const std::exception& error) {
        CLOUD_LOG(level::error) << " a job threw, threadName=" << name << ", err=" << error.what();
    } catch (...) {
        CLOUD_LOG(level::error) << " a job threw, threadName=" << name;
    }
}

// Each leaving worker joins the one that left before it, so at most one ended thread is kept. Once the lock
// is released the pool may be gone.
void ThreadPool::leave(Lock& lock, Workers::iterator self) {
    Workers previous;
    previous.swap(left);
    left.splice(left.end(), workers, self);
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
        std::deque<std::function<void()>> discarded;  // outlives the lock: what the jobs hold is foreign code
        std::lock_guard lock(mutex);
        stopping = true;
        discarded.swap(queue);
        jobQueued.notify_all();
        becameIdle.notify_all();
    }
    StopCalls& all = stopCalls();
    std::unique_lock lock(all.mutex);
    const auto self = boost::this_thread::get_id();
    const auto call = all.calls.insert(all.calls.end(), {self, poolOfThisThread, this});
    all.changed.notify_all();
    const bool haveEnded = all.changed.wait_until(lock, deadline, [&] {
        std::lock_guard ownLock(mutex);
        if (whom == WaitFor::Everyone) return workers.empty();
        return std::all_of(workers.begin(), workers.end(), [&](const boost::thread& worker) {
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
            std::unique_lock lock(mutex);
            const int own = poolOfThisThread == this ? 1 : 0;
            becameIdle.wait_for(lock, ProcessEnd::timeLeft(),
                                [&] { return stopping || (running == own && queue.empty()); });
            stopping = true;  // in the same hold: a job that comes now finds a stopped pool, none is lost
        }
        if (stop(ProcessEnd::timeLeft())) return;
        CLOUD_LOG(level::warning) << " background jobs still run while the process ends, threadName=" << name;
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
        std::lock_guard lock(mutex);
        ended.swap(left);
    }
    for (boost::thread& worker : ended) worker.join();
}

void ThreadPool::waitForIdle() {
    Lock lock(mutex);
    becameIdle.wait(lock, [this] { return isIdle(); });
}

bool ThreadPool::waitForIdle(milliseconds limit) {
    Lock lock(mutex);
    return becameIdle.wait_for(lock, limit, [this] { return isIdle(); });
}

unsigned ThreadPool::maxThreads() const {
    std::lock_guard lock(mutex);
    return maxNumThreads;
}

void ThreadPool::setMaxThreads(int number) {
    {
        std::lock_guard lock(mutex);
        if (number < 0 || unsigned(number) < minNumThreads) return;
        maxNumThreads = unsigned(number);
        jobQueued.notify_all();  // for those that are too many
    }
    addWorkers();
}

int ThreadPool::threadCount() const {
    std::lock_guard lock(mutex);
    return int(workers.size());
}

int ThreadPool::waitingCount() const {
    std::lock_guard lock(mutex);
    return int(queue.size());
}
