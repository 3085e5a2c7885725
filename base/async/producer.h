#pragma once
// The front of a queue of task ids. Never blocks; any thread may call it.
#include <QSharedPointer>

#include "base/api.h"
#include "base/async/producequeue.h"

class CLOUD_API Producer {
public:
    explicit Producer(QSharedPointer<ProduceQueue> queue);

    void produce(int id);
    void produce(const QList<int>& ids);
    void remove(const QVector<int>& ids);  // those that no consumer has taken yet
    void removeAll();
    QSharedPointer<ProduceQueue> queue() const { return ids; }

private:
    const QSharedPointer<ProduceQueue> ids;
};
