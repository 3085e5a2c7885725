#include "base/async/consumer.h"

#include "base/async/processend.h"
#include "base/log.h"

static void closeAtProcessEnd(const QWeakPointer<ProduceQueue>& held) {
    ProcessEnd::atEnd(ProcessEnd::StopWork, [held] {
        if (const auto queue = held.toStrongRef()) queue->close();
    });
    ProcessEnd::atEnd(ProcessEnd::AwaitWork, [held] {
        const auto queue = held.toStrongRef();
        if (!queue || queue->waitUntilIdle(ProcessEnd::timeLeft())) return;
        CLOUD_LOG(level::warning) << " tasks are still in work while the process ends";
        ProcessEnd::leaveRunning([queue] { return queue->waitUntilIdle(std::chrono::milliseconds::zero()); });
    });
}

Consumer::Consumer(QSharedPointer<ProduceQueue> queue, std::function<void(int)> work)
    : m_queue(std::move(queue)), m_work(std::move(work)) {
    if (m_queue->isFirstConsumer()) closeAtProcessEnd(m_queue);
}

Consumer::~Consumer() {
    stop();
    wait();
}

void Consumer::stop() { m_queue->stop(*this); }

void Consumer::run() {
    while (m_queue->take(*this)) {
        try {
            m_work(m_current);
        } catch (const std::exception& error) {
            CLOUD_LOG(level::error) << " the work on a task threw, id = " << consuming() << ", err = " << error.what();
        } catch (...) {
            CLOUD_LOG(level::error) << " the work on a task threw, id = " << consuming();
        }
        m_queue->finished(*this);
    }
}
