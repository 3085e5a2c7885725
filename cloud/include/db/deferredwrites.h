#pragma once
// Collects writes to a database and runs them later, many in one transaction.
//
// A write is a function that uses the store. add() queues it. handOver() lets the thread of AsyncTaskQueue run all
// queued writes, in the order in which they were added.
// - If a write throws, its changes are undone and the failure is logged. The other writes of its transaction are kept,
//   but may run several times.
// - If the local disk has no room for a write, the writes before it are kept. This write and all later ones stay queued
//   for the next try.
// - If the database can't be opened because the disk is full or the file can't be reached, all writes stay queued. For
//   any other reason, such as a wrong password, they are dropped, with a line in the log.
//
// Any thread may call add() and handOver(), also from within a write. The store's destructor calls finish(), which
// tries to write what is left. Jobs for the other thread may outlive the store, so they share the ownership of this
// object.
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
    explicit DeferredWrites(DbBase& store) : m_store(&store) {}

    void add(Write write);
    void handOver();
    // Runs the queued writes on the calling thread. Returns false if the database can't take them.
    bool writeWaiting();
    // Like writeWaiting(), but also runs what is queued meanwhile. If another thread is running writes for longer than
    // `patience`, this function gives up.
    void writeAll(std::chrono::milliseconds patience);
    void finish();  // like writeAll(), but waits without a limit; no write runs after it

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

    std::mutex m_mutex;  // guards m_waiting and m_accepted; never held while a write runs
    Writes m_waiting;    // queued by add(), and not handed over yet
    Writes m_accepted;   // handed over, and not written yet
    // True while a job that will run the accepted writes waits for its thread. Then handOver() adds no second job.
    std::atomic<bool> m_isHandedOver{false};

    std::timed_mutex m_running;  // held while writes run; always taken before the database's lock
    DbBase* m_store;             // null after finish()
};
