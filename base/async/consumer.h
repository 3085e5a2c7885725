#pragma once
// A thread that takes task ids from a shared queue and works on one at a time. Each id goes to only one consumer.
//
// Start the thread with startThread() (base/async/threadretries.h). The destructor waits until the work on the current
// id has ended, and joins the thread. When the process ends, the consumers' queues are closed.
#include <QSharedPointer>
#include <QThread>
#include <atomic>
#include <functional>

#include "base/api.h"
#include "base/async/producequeue.h"

class CLOUD_API Consumer : public QThread {
public:
    Consumer(QSharedPointer<ProduceQueue> queue, std::function<void(int)> work);
    ~Consumer() override;

    int consuming() const { return m_current; }  // the id that it is working on, or -1
    // Returns at once. The thread ends after its current id; QThread::wait(limit) tells whether it has ended.
    void stop();

protected:
    void run() override;

private:
    friend class ProduceQueue;
    const QSharedPointer<ProduceQueue> m_queue;
    const std::function<void(int)> m_work;
    std::atomic<int> m_current{-1};
    // The queue's mutex guards m_turn and m_stopped.
    QString m_turn;  // the current id as a key of the queue's Turns; empty while idle and after stop()
    bool m_stopped = false;
};
