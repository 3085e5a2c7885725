#pragma once
// Task ids on their way from one Producer to its Consumers: a line that says who begins next (base/async/turns.h). Unbounded;
// an id that waits already keeps its place. Shared by QSharedPointer; any thread may call any member.
#include <QList>
#include <QVector>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/api.h"
#include "base/async/turns.h"

class Consumer;

class CLOUD_API ProduceQueue {
public:
    ProduceQueue();  // first in first out, whatever they are
    ProduceQueue(Turns::Places places, const std::function<Turns::Kind(int id)>& kindOf);

    // The ids that still wait, in any order. Read it before Consumer::consuming() to miss none: an id that has left the
    // queue is already reported there.
    QList<int> getBufferList() const;

    void append(const QList<int>& ids);
    void remove(const QVector<int>& ids);
    void removeAll() { turns.clear(); }
    int places() const { return turns.places().all(); }  // no more consumers than these get an id

    // No consumer gets another id; what they work on runs to its end.
    void close();
    bool waitUntilIdle(std::chrono::milliseconds limit) const;

private:
    friend class Consumer;
    bool isFirstConsumer();
    bool take(Consumer& consumer);  // waits; false when the consumer or the queue was stopped
    void finished(Consumer& consumer);
    void stop(Consumer& consumer);
    void endTurn(Consumer& consumer);  // with the mutex held

    Turns turns;
    mutable std::mutex mutex;  // guards what follows, and who has which id
    mutable std::condition_variable idle;
    int working = 0;
    bool hasConsumer = false;
    bool closed = false;
};
