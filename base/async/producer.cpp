/*
 * Passes a single id to the shared queue as a list.
 */
#include "base/async/producer.h"

Producer::Producer(QSharedPointer<ProduceQueue> queue) : m_ids(std::move(queue)) {}

void Producer::produce(int id) { m_ids->append({id}); }
