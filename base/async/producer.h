#pragma once
// The front of a queue of task ids. Never blocks; any thread may call it.
#include <QSharedPointer>

#include "base/api.h"
#include "base/async/producequeue.h"

class CLOUD_API Producer {
public:
    explicit Producer(QSharedPointer<ProduceQueue> queue);

    void produce(int id);
    void produce(const QList<int>& list) { ids->append(list); }
    void remove(const QVector<int>& list) { ids->remove(list); }  // those that no consumer has taken yet
    void removeAll() { ids->removeAll(); }
    QSharedPointer<ProduceQueue> queue() const { return ids; }

private:
    const QSharedPointer<ProduceQueue> ids;
};
