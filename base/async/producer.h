#pragma once
// Adds task ids to a ProduceQueue and removes them again. No member waits for a consumer. Any thread may call any
// member.
#include <QSharedPointer>

#include "base/api.h"
#include "base/async/producequeue.h"

class CLOUD_API Producer {
public:
    explicit Producer(QSharedPointer<ProduceQueue> queue);

    void produce(int id);
    void produce(const QList<int>& list) { m_ids->append(list); }
    void remove(const QVector<int>& list) { m_ids->remove(list); }  // has no effect on ids that a consumer has taken
    void removeAll() { m_ids->removeAll(); }
    QSharedPointer<ProduceQueue> queue() const { return m_ids; }

private:
    const QSharedPointer<ProduceQueue> m_ids;
};
