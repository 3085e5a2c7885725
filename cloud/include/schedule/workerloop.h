#pragma once
// Base class of the loops that work on transfer tasks. A loop repeats its work until it is told to stop, and sleeps
// while there is none.
//
// Its owner runs it in a thread pool, and deletes it after its end. Any thread may tell it to stop.
#include <QObject>
#include <QRunnable>
#include <atomic>
#include <functional>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/async/turns.h"

class CLOUD_API WorkerLoop : public QObject, public QRunnable {
public:
    void setStopRequested(bool stop);
    bool isStopRequested() const { return m_stopRequested.loadAcquire() != 0; }
    // True while the loop works on a task, also while it writes how the task has ended. A loop for uploads or downloads
    // transfers no file itself. It is at work while the line's own threads may take files.
    bool isAtWork() const { return m_isAtWork; }
    unsigned long threadId() const { return m_threadId.loadAcquire(); }  // 0 until it runs
    void run() final;

protected:
    struct Duty {
        std::function<void()> pass;
        cloudcore::Bell& bell;               // rings when mayBegin() may have a new answer
        std::function<bool()> mayBegin;      // true: there is work, and the loop isn't paused
        std::chrono::milliseconds pause{0};  // after each pass
    };
    explicit WorkerLoop(QObject* parent);
    virtual Duty duty() = 0;
    // Returns the duty of a loop for uploads or downloads: its line's threads may take files while may() returns true.
    Duty keepOpen(cloudcore::Turns& line, cloudcore::Bell& bell, std::function<bool()> may);

private:
    QAtomicInt m_stopRequested{0};
    std::atomic<bool> m_isAtWork{false};
    QAtomicInteger<quint64> m_threadId{0};
};
