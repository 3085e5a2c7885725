#include "db/deferredwrites.h"

#include <algorithm>
#include <optional>
#include <thread>

#include "base/async/asynctaskqueue.h"
#include "base/log.h"

using std::chrono::milliseconds;

namespace {
constexpr int writesInATransaction = 1000;
constexpr milliseconds longestTransaction{20};  // then the transaction ends, so that other threads get the database
constexpr int attempts = 3;
constexpr milliseconds pauseAfterFailure{50};
constexpr int rounds = 10;  // limit for runEverything(), as the writes of each round can queue further ones

void logFailure(int start, int size, const char* reason) {
    CLOUD_LOG(level::critical) << " flush batch failed, start = " << start << ", end = " << start + size
                               << (*reason ? ", err = " : "") << reason;
}

// Runs the write. Returns nullopt, or the text of the exception that it has thrown; "" if that has no text.
std::optional<std::string> failureOf(const DeferredWrites::Write& write) {
    try {
        write();
        return std::nullopt;
    } catch (const std::exception& failure) {
        return failure.what();
    } catch (...) {
        return "";
    }
}
}  // namespace

void DeferredWrites::add(Write write) {
    std::lock_guard lock(m_mutex);
    m_waiting.push_back(std::move(write));
}

void DeferredWrites::handOver() {
    if (!acceptWaiting() || m_isHandedOver.exchange(true)) return;
    AsyncTaskQueue::instance()->addTask([self = shared_from_this()] {
        std::lock_guard lock(self->m_running);
        // Reset this before the writes run: what is handed over meanwhile may need another job.
        self->m_isHandedOver = false;
        if (self->m_store) self->runAccepted();
    });
}

bool DeferredWrites::writeWaiting() {
    std::lock_guard lock(m_running);
    return m_store && (!acceptWaiting() || runAccepted());
}

void DeferredWrites::writeAll(milliseconds patience) {
    const std::unique_lock lock(m_running, patience);
    if (!lock)
        CLOUD_LOG(level::critical) << " gave up on a write that doesn't end";
    else if (m_store)
        runEverything();
}

void DeferredWrites::finish() {
    std::lock_guard lock(m_running);
    if (!m_store) return;
    runEverything();
    dropAccepted();
    m_store = nullptr;
}

void DeferredWrites::runEverything() {
    acceptWaiting();
    for (int round = 0; round < rounds && runAccepted() && acceptWaiting(); ++round) {
    }
}

bool DeferredWrites::acceptWaiting() {
    std::lock_guard lock(m_mutex);
    std::move(m_waiting.begin(), m_waiting.end(), std::back_inserter(m_accepted));
    m_waiting.clear();
    return !m_accepted.empty();
}

DeferredWrites::Writes DeferredWrites::takeBatch() {
    std::lock_guard lock(m_mutex);
    const auto end = m_accepted.begin() + std::min<std::size_t>(m_accepted.size(), writesInATransaction);
    Writes batch(std::make_move_iterator(m_accepted.begin()), std::make_move_iterator(end));
    m_accepted.erase(m_accepted.begin(), end);
    return batch;
}

void DeferredWrites::putBack(Writes batch) {
    std::lock_guard lock(m_mutex);
    std::move(batch.rbegin(), batch.rend(), std::front_inserter(m_accepted));
}

void DeferredWrites::dropAccepted() {
    Writes dropped;  // declared here, so that the writes are destroyed after the mutex is released
    {
        std::lock_guard lock(m_mutex);
        dropped.swap(m_accepted);
    }
    if (!dropped.empty()) CLOUD_LOG(level::critical) << " writes are lost, count = " << dropped.size();
}

// Runs all writes in m_accepted. Returns false if the database can't be written, for example because the local disk is
// full. What is left then stays in m_accepted, in its order, unless the database can never be opened.
bool DeferredWrites::runAccepted() {
    if (!m_store->isOpen() && !m_store->isUnfinished()) {
        dropAccepted();  // the database can't be opened, so these writes could never run
        return false;
    }
    int start = 0;
    for (Writes batch = takeBatch(); !batch.empty(); batch = takeBatch()) {
        const int size = static_cast<int>(batch.size());
        if (!writeBatch(batch, start) && !writeInSteps(batch, start)) {
            putBack(std::move(batch));
            return false;
        }
        start += size;
    }
    m_store->flush();
    return true;
}

bool DeferredWrites::writeBatch(Writes& batch, int start) {
    for (int attempt = 0; attempt < attempts;) {
        const Outcome outcome = tryBatch(batch, start);
        if (batch.empty()) return true;
        if (outcome != Outcome::Failed) continue;
        ++attempt;
        std::this_thread::sleep_for(pauseAfterFailure);
    }
    logFailure(start, int(batch.size()), "");
    return false;
}

// Writes the batch in smaller transactions, because these need less room on the local disk. Returns false if a write
// isn't even possible in a transaction of its own. Then this write and all later ones stay in the batch.
bool DeferredWrites::writeInSteps(Writes& batch, int start) {
    const auto smaller = [](std::size_t step) { return std::max<std::size_t>(step / 8, 1); };
    for (std::size_t step = smaller(batch.size()); !batch.empty();) {
        const auto end = batch.begin() + std::ptrdiff_t(std::min(step, batch.size()));
        Writes some(std::make_move_iterator(batch.begin()), std::make_move_iterator(end));
        batch.erase(batch.begin(), end);
        const int size = int(some.size());
        while (!some.empty() && tryBatch(some, start) != Outcome::Failed) {
        }
        start += size - int(some.size());
        if (some.empty()) continue;
        std::move(some.rbegin(), some.rend(), std::front_inserter(batch));
        if (step == 1) return false;
        step = smaller(step);
    }
    return true;
}

// Runs writes in one transaction until longestTransaction has passed, and takes them out of the batch.
//
// If a write throws and has changed something, the whole transaction is undone, and the caller repeats it without this
// write (Repeat). A savepoint for each write would avoid that, but it is slow: SQLite encrypts every page that it
// remembers for a savepoint. Writes hardly ever throw.
DeferredWrites::Outcome DeferredWrites::tryBatch(Writes& batch, int start) {
    DbTransaction transaction(*m_store);
    if (!transaction.hasBegun()) return Outcome::Failed;
    const auto end = std::chrono::steady_clock::now() + longestTransaction;
    auto next = batch.begin();
    while (next != batch.end() && (next == batch.begin() || std::chrono::steady_clock::now() < end)) {
        Write& write = *next++;
        if (!write) continue;
        const int changesBefore = m_store->totalChanges();
        const std::optional<std::string> failure = failureOf(write);
        // For example, the local disk is full. All writes stay in the batch, even one that has thrown for this reason.
        if (m_store->isTransactionLost()) return Outcome::Failed;
        transaction.endInner();
        if (!failure) continue;
        logFailure(start, int(batch.size()), failure->c_str());
        write = nullptr;
        if (m_store->totalChanges() != changesBefore) return Outcome::Repeat;
    }
    if (!transaction.commit()) return Outcome::Failed;
    batch.erase(batch.begin(), next);
    return Outcome::Written;
}
