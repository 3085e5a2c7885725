#pragma once
// A thread that works on one task id at a time, taken from a shared queue. Each id reaches one consumer.
//
// Begun by startThread() (base/async/threadretries.h). The destructor waits for the id in work, takes no further one and
// joins the thread. At the end of the process every consumer's queue is closed.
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

    int consuming() const { return current; }  // the id in work, -1 while idle
    void stop();  // takes no further id and returns at once; wait(limit) says whether the one in work has ended

protected:
    void run() override;

private:
    friend class ProduceQueue;
    const QSharedPointer<ProduceQueue> queue;
    const std::function<void(int)> work;
    std::atomic<int> current{-1};
    QString turn;  // in the queue's line; like the next one guarded by the queue's mutex
    bool stopped = false;
};
