#pragma once
// Ctrl+C, and being asked to end: the work under way stops where it can go on later. A second time the
// program just ends, which loses no more than the last few seconds of a transfer.
#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/async/threadretries.h"
#include "host/failure.h"

void catchInterruptions();  // from now on
bool isInterrupted();       // any thread

Failure stoppedTransfers();

// The library returns from a request for a folder when it has gone through all of it, and it may be waiting for a silent
// service. While one of these lives, an interruption ends the program there and then.
class EndsWhenInterrupted {
public:
    EndsWhenInterrupted() : m_watcher(startThread([this] { watch(); })) {}
    ~EndsWhenInterrupted();

private:
    void watch();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_isOver = false;
    std::thread m_watcher;
};

// Before the next question after a task of the service's own. An interruption is a Failure.
void waitForService();
