#pragma once
// The queue of task ids between a Producer and its Consumers. The Turns inside (base/async/turns.h) decide which id is
// next. If an id is added that already waits, it keeps its place, unless the user now wants to open its file.
//
// Any thread may call any member. The Producer and the Consumers share the queue by QSharedPointer.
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
    ProduceQueue();  // first in, first out, for any number of consumers
    ProduceQueue(cloudcore::Turns::Places places, const std::function<cloudcore::Turns::Kind(int id)>& kindOf);

    // Returns the ids that still wait, in any order. To see the ids in work as well, call Consumer::consuming() after
    // this function. In the other order, an id could be missed that leaves the queue between the two calls.
    QList<int> getBufferList() const;

    void append(const QList<int>& ids);
    void remove(const QVector<int>& ids);
    void removeAll() { m_turns.clear(); }
    int places() const { return m_turns.places().all(); }  // how many consumers can work at the same time

    // From now on no consumer gets another id. The work on their current ids goes on to its end.
    void close();
    bool waitUntilIdle(std::chrono::milliseconds limit) const;

private:
    friend class Consumer;
    bool isFirstConsumer();
    bool take(Consumer& consumer);  // waits for an id; false if the consumer was stopped or the queue closed
    void finished(Consumer& consumer);
    void stop(Consumer& consumer);
    void endTurn(Consumer& consumer);  // The caller holds m_mutex.

    cloudcore::Turns m_turns;
    mutable std::mutex m_mutex;  // guards the members below, and m_turn and m_stopped of the consumers
    mutable std::condition_variable m_idle;
    int m_working = 0;
    bool m_hasConsumer = false;
    bool m_closed = false;
};
