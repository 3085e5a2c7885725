#pragma once
// Writes that are accepted now and reach the database later, many in one transaction.
//
// A write is a function that uses the store. It waits until handOver(), then runs on the writer's thread; all
// run in the order in which they were added. One that throws is undone and logged; the others of its
// transaction are written, for which they may have to run again. When the disk has no room for one, those
// before it are written; it and those behind it stay for the next handOver(), also if it threw for that
// reason.
//
// add() and handOver() may be called by any thread, also by a write. The jobs on the writer's thread share
// this object with the store; finish(), called by the store's destructor, writes what is left and ends their
// part in it.
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/api.h"
#include "base/db/dbbase.h"

class CLOUD_API DeferredWrites : public std::enable_shared_from_this<DeferredWrites> {
public:
    using Write = std::function<void()>;
    explicit DeferredWrites(DbBase& store) : store(&store) {}

    void add(Write write);
    void handOver();
    bool writeWaiting();  // what waits now, on this thread; false when something had to stay
    // The same, and what the writes add meanwhile. Nothing, when another thread writes for longer than that.
    void writeAll(std::chrono::milliseconds patience);
    void finish();  // all of it, and nothing afterwards

private:
    using Writes = std::deque<Write>;
    bool acceptWaiting();
    Writes takeBatch();
    void putBack(Writes batch);
    void dropAccepted();

    void runEverything();
    bool runAccepted();
    bool writeBatch(Writes& batch, int start);
    bool writeInSteps(Writes& batch, int start);
    enum class Outcome { Written, Failed, Repeat };
    Outcome tryBatch(Writes& batch, int start);

    std::mutex mutex;                       // guards the two lists; never held while a write runs
    Writes waiting;                         // for handOver()
    Writes accepted;                        // for the writer's thread
    std::atomic<bool> isHandedOver{false};  // a job for them waits; a second one would only try the same again

    std::timed_mutex running;  // held while writes run; taken before the database's lock
    DbBase* store;             // null once the store has finished
};
