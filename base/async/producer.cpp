#include "base/async/producer.h"

Producer::Producer(QSharedPointer<ProduceQueue> queue) : ids(std::move(queue)) {}

void Producer::produce(int id) { ids->append({id}); }
void Producer::produce(const QList<int>& list) { ids->append(list); }
void Producer::remove(const QVector<int>& list) { ids->remove(list); }
void Producer::removeAll() { ids->removeAll(); }
