#pragma once
// Task ids on their way from one Producer to its Consumers: first in first out, unbounded, equal ids are kept
// apart. Shared by QSharedPointer; the mutex guards everything.
#include <QList>
#include <QVector>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "base/api.h"

class Consumer;

class CLOUD_API ProduceQueue {
public:
    // The ids that still wait. Read it before Consumer::consuming() to miss none: an id that has left the
    // queue is already reported there.
    QList<int> getBufferList() const;

    void append(const QList<int>& ids);
    void remove(const QVector<int>& ids);  // every occurrence
    void removeAll();

    // For a thread beside the consumers that may go on with the next id. -1: none waits. Taken: false when somebody was faster.
    int next() const;
    bool takeNext(int id);

    // No consumer gets another id; what they work on runs to its end.
    void close();
    bool waitUntilIdle(std::chrono::milliseconds limit) const;

private:
    friend class Consumer;
    bool isFirstConsumer();
    bool take(Consumer& consumer);  // waits; false when the consumer or the queue was stopped
    void finished(Consumer& consumer);
    void stop(Consumer& consumer);

    mutable std::mutex mutex;
    std::condition_variable changed;
    mutable std::condition_variable idle;
    std::deque<int> waiting;
    int working = 0;
    bool hasConsumer = false;
    bool closed = false;
};
