#include "base/async/processend.h"
#include "schedule/taskqueuemanager.h"

// Called once, when both clear flags are set. Nothing that is queued from now on will run.
bool TaskQueueManager::stopAllPools() {
    for (BlockingTaskQueue* queue : {&m_uploadQueue, &m_downloadQueue, &m_nonUpDownQueue, &m_scanQueue}) queue->stop();
    bool haveEnded = true;
    const auto end = [&haveEnded](auto& pool) {
        const std::chrono::milliseconds most = std::chrono::seconds(3);
        haveEnded = pool.stop(ProcessEnd::hasBegun() ? std::min(most, ProcessEnd::timeLeft()) : most) && haveEnded;
    };
    end(*m_batchCreatePool);
    for (const bool fast : {false, true}) end(uploadPool(fast));
    for (const bool fast : {false, true}) end(downloadPool(fast));
    end(*m_collectorCompletePool);
    end(*m_batchCompletePool);
    end(*m_genericTaskPool);
    end(*m_genericNonUpDownPool);
    return haveEnded;
}
