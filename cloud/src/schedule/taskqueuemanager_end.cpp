#include "schedule/endoftransfers.h"
#include "schedule/taskqueuemanager.h"

using std::chrono::milliseconds;

template <class Visit>
bool TaskQueueManager::visitPools(Visit visit) {
    bool isWell = visit(m_uploads);
    isWell = visit(m_downloads) && isWell;
    isWell = visit(m_arrivalPool) && isWell;
    isWell = visit(m_placedPool) && isWell;
    isWell = visit(m_collectorCompletePool) && isWell;
    isWell = visit(m_batchCompletePool) && isWell;
    isWell = visit(m_genericTaskPool) && isWell;
    return visit(m_genericNonUpDownPool) && isWell;
}

// After this call, nothing that is queued will run. A second call only waits again for the workers.
bool TaskQueueManager::stopAllPools() {
    for (BlockingTaskQueue* queue : {&m_nonUpDownQueue, &m_scanQueue}) queue->stop();
    endOfTransfers().begin();
    const bool haveEnded = visitPools([](auto& pool) { return pool.stop(timeForTransfersEnd()); });
    returnArrivals();
    endPlaced({});  // else files that have their final names already would be downloaded again after a restart
    return haveEnded;
}

bool TaskQueueManager::awaitPools(milliseconds limit) {
    return visitPools([limit](auto& pool) { return pool.waitForIdle(limit); });
}
