#pragma once
// A loop that does one pass of work after the other until it is told to stop, and sleeps while there is nothing for it.
//
// Its owner runs it in a pool and deletes it when it has ended. Flags may be set from any thread.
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
    bool isAtWork() const { return m_isAtWork; }  // also while it writes down what became of a task that has ended
    unsigned long threadId() const { return m_threadId.loadAcquire(); }  // 0 until it runs
    void run() final;

protected:
    struct Duty {
        std::function<void()> pass;
        Bell& bell;                          // rung by whoever brings work, or changes what mayBegin() asks
        std::function<bool()> mayBegin;      // there is work, and nobody holds the loop
        std::chrono::milliseconds pause{0};  // after each pass
    };
    explicit WorkerLoop(QObject* parent);
    virtual Duty duty() = 0;
    // Of a loop for files: its line is open as long as it may. The line has threads of its own for the work.
    Duty keepOpen(Turns& line, Bell& bell, std::function<bool()> may);

private:
    QAtomicInt m_stopRequested{0};
    std::atomic<bool> m_isAtWork{false};
    QAtomicInteger<quint64> m_threadId{0};
};
