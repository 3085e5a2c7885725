/*
 * Hands task ids to consumers, which wait in take() until an id can begin. Inside m_turns, ids are
 * decimal strings: 42 waits as "42". Each successful take() needs one finished(), or m_working
 * never returns to 0 and waitUntilIdle() runs into its limit.
 */
#include "base/async/producequeue.h"

#include <limits>

#include "base/async/consumer.h"
#include "base/mapped.h"

static QString keyOf(int id) { return QString::number(id); }
static int idOf(const QString& key) { return key.toInt(); }

ProduceQueue::ProduceQueue() : ProduceQueue({0, std::numeric_limits<int>::max()}, [](int) { return Turns::Kind(); }) {}

ProduceQueue::ProduceQueue(Turns::Places places, const std::function<Turns::Kind(int id)>& kindOf)
    : m_turns("consumer", places, [kindOf](const QString& key) { return kindOf(idOf(key)); }) {}

QList<int> ProduceQueue::getBufferList() const {
    std::lock_guard lock(m_mutex);
    return mapped<QList<int>>(m_turns.keys(), idOf);
}

void ProduceQueue::append(const QList<int>& ids) { m_turns.put(mapped<QStringList>(ids, keyOf)); }
void ProduceQueue::remove(const QVector<int>& ids) { m_turns.remove(mapped<QStringList>(ids, keyOf)); }

void ProduceQueue::close() {
    {
        std::lock_guard lock(m_mutex);
        m_closed = true;
    }
    // Rings after the flag is set and m_mutex is free, because the condition in take() locks
    // m_mutex to read the flag.
    m_turns.bell.ring();
}

bool ProduceQueue::waitUntilIdle(std::chrono::milliseconds limit) const {
    std::unique_lock lock(m_mutex);
    return m_idle.wait_for(lock, limit, [this] { return m_working == 0; });
}

bool ProduceQueue::isFirstConsumer() {
    std::lock_guard lock(m_mutex);
    return !std::exchange(m_hasConsumer, true);
}

bool ProduceQueue::take(Consumer& consumer) {
    bool hasTurn = false;
    m_turns.bell.await([&] {
        std::lock_guard lock(m_mutex);
        // Ends the wait with hasTurn still false, so take() returns false.
        if (m_closed || consumer.m_stopped) return true;
        consumer.m_turn = m_turns.begin();
        if (consumer.m_turn.isEmpty()) return false;
        consumer.m_current = idOf(consumer.m_turn);
        // Counted under the same lock as begin(), so waitUntilIdle() can't miss an id that was
        // just taken.
        ++m_working;
        return hasTurn = true;
    });
    return hasTurn;
}

void ProduceQueue::finished(Consumer& consumer) {
    std::lock_guard lock(m_mutex);
    endTurn(consumer);
    consumer.m_current = -1;
    // Counts down even if stop() has already ended the turn: a stopped consumer is working until
    // it gets here.
    if (--m_working == 0) m_idle.notify_all();
}

// A stopped consumer may still work on its last id for long. Its place is freed at once, so that a new consumer can
// begin.
void ProduceQueue::stop(Consumer& consumer) {
    {
        std::lock_guard lock(m_mutex);
        consumer.m_stopped = true;
        endTurn(consumer);
    }
    m_turns.bell.ring();
}

void ProduceQueue::endTurn(Consumer& consumer) {
    // Emptying m_turn makes a second call harmless, as when finished() follows stop().
    if (!consumer.m_turn.isEmpty()) m_turns.end(std::exchange(consumer.m_turn, {}));
}
