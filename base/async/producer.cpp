#include "base/async/producer.h"

Producer::Producer(QSharedPointer<ProduceQueue> queue) : ids(std::move(queue)) {}

void Producer::produce(int id) { ids->append({id}); }
