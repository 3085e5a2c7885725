#pragma once
// Keeps the safe box open while its transfers aren't finished: the host's pages get its session at every interval
// and use it, so that the service doesn't end it.
//
// A timer does the work, so no thread waits, and nothing happens any more when the process ends. Any thread may
// call start(); while a push is due already it changes nothing.
#include <chrono>
#include <functional>
#include <memory>

class SafeBoxKeepAlive {
public:
    static constexpr std::chrono::seconds Interval{240};

    // Both are called without a lock, on a thread of the timer's.
    SafeBoxKeepAlive(std::function<bool()> isNeeded, std::function<void()> push,
                     std::chrono::milliseconds interval = Interval);
    ~SafeBoxKeepAlive();  // a push that runs comes to its end by itself

    void start();

private:
    struct Shared;
    static void arm(const std::shared_ptr<Shared>& shared);
    const std::shared_ptr<Shared> m_shared;
};
