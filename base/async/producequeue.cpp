#include "base/async/producequeue.h"

#include <limits>

#include "base/async/consumer.h"
#include "base/mapped.h"

static QString keyOf(int id) { return QString::number(id); }
static int idOf(const QString& key) { return key.toInt(); }

ProduceQueue::ProduceQueue() : ProduceQueue({0, std::numeric_limits<int>::max()}, [](int) { return Turns::Kind(); }) {}

ProduceQueue::ProduceQueue(Turns::Places places, const std::function<Turns::Kind(int id)>& kindOf)
    : turns("consumer", places, [kindOf](const QString& key) { return kindOf(idOf(key)); }) {}

QList<int> ProduceQueue::getBufferList() const {
    std::lock_guard lock(mutex);
    return mapped<QList<int>>(turns.keys(), idOf);
}

void ProduceQueue::append(const QList<int>& ids) { turns.put(mapped<QStringList>(ids, keyOf)); }
void ProduceQueue::remove(const QVector<int>& ids) { turns.remove(mapped<QStringList>(ids, keyOf)); }

void ProduceQueue::close() {
    {
        std::lock_guard lock(mutex);
        closed = true;
    }
    turns.bell.ring();
}

bool ProduceQueue::waitUntilIdle(std::chrono::milliseconds limit) const {
    std::unique_lock lock(mutex);
    return idle.wait_for(lock, limit, [this] { return working == 0; });
}

bool ProduceQueue::isFirstConsumer() {
    std::lock_guard lock(mutex);
    return !std::exchange(hasConsumer, true);
}

bool ProduceQueue::take(Consumer& consumer) {
    bool hasTurn = false;
    turns.bell.await([&] {
        std::lock_guard lock(mutex);
        if (closed || consumer.stopped) return true;
        consumer.turn = turns.begin();
        if (consumer.turn.isEmpty()) return false;
        consumer.current = idOf(consumer.turn);
        ++working;
        return hasTurn = true;
    });
    return hasTurn;
}

void ProduceQueue::finished(Consumer& consumer) {
    std::lock_guard lock(mutex);
    endTurn(consumer);
    consumer.current = -1;
    if (--working == 0) idle.notify_all();
}

// A stopped consumer may still work on its last id for long. Its place is freed at once, so that a new consumer can
// begin.
void ProduceQueue::stop(Consumer& consumer) {
    {
        std::lock_guard lock(mutex);
        consumer.stopped = true;
        endTurn(consumer);
    }
    turns.bell.ring();
}

void ProduceQueue::endTurn(Consumer& consumer) {
    if (!consumer.turn.isEmpty()) turns.end(std::exchange(consumer.turn, {}));
}
