#include "base/async/producequeue.h"

#include <QSet>
#include <algorithm>

#include "base/async/consumer.h"

QList<int> ProduceQueue::getBufferList() const {
    std::lock_guard lock(mutex);
    return QList<int>(waiting.begin(), waiting.end());
}

void ProduceQueue::append(const QList<int>& ids) {
    std::lock_guard lock(mutex);
    waiting.insert(waiting.end(), ids.begin(), ids.end());
    changed.notify_all();
}

void ProduceQueue::remove(const QVector<int>& ids) {
    const QSet<int> unwanted(ids.begin(), ids.end());
    std::lock_guard lock(mutex);
    waiting.erase(std::remove_if(waiting.begin(), waiting.end(), [&](int id) { return unwanted.contains(id); }),
                  waiting.end());
}

void ProduceQueue::removeAll() {
    std::lock_guard lock(mutex);
    waiting.clear();
}

int ProduceQueue::next() const {
    std::lock_guard lock(mutex);
    return closed || waiting.empty() ? -1 : waiting.front();
}

bool ProduceQueue::takeNext(int id) {
    std::lock_guard lock(mutex);
    const bool isNext = !closed && !waiting.empty() && waiting.front() == id;
    if (isNext) waiting.pop_front();
    return isNext;
}

void ProduceQueue::close() {
    std::lock_guard lock(mutex);
    closed = true;
    changed.notify_all();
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
    std::unique_lock lock(mutex);
    changed.wait(lock, [&] { return closed || consumer.stopped || !waiting.empty(); });
    if (closed || consumer.stopped) return false;
    consumer.current = waiting.front();
    waiting.pop_front();
    ++working;
    return true;
}

void ProduceQueue::finished(Consumer& consumer) {
    std::lock_guard lock(mutex);
    consumer.current = -1;
    if (--working == 0) idle.notify_all();
}

void ProduceQueue::stop(Consumer& consumer) {
    std::lock_guard lock(mutex);
    consumer.stopped = true;
    changed.notify_all();
}
