#include "base/async/processend.h"
#include "schedule/taskqueuemanager.h"

// Called once, when both clear flags are set. Nothing that is queued from now on will run.
void TaskQueueManager::stopAllPools() {
    for (BlockingTaskQueue* queue : {&m_uploadQueue, &m_downloadQueue, &m_nonUpDownQueue, &m_scanQueue}) queue->stop();
    const auto limit = [] {
        const std::chrono::milliseconds most = std::chrono::seconds(3);
        return ProcessEnd::hasBegun() ? std::min(most, ProcessEnd::timeLeft()) : most;
    };
    for (const bool fast : {false, true}) uploadPool(fast).stop(limit());
    for (const bool fast : {false, true}) downloadPool(fast).stop(limit());
    m_collectorCompletePool->stop(limit());
    m_batchCompletePool->stop(limit());
    m_genericTaskPool->stop(limit());
    m_genericNonUpDownPool->stop(limit());
}
