#pragma once
// Keeps the safe box open while its transfers need it: sends the safe box's session to the host's pages at each
// interval. They use the session, so that the service doesn't end it.
//
// The object has to live until the process ends, because a timer uses it. Any thread may call start(). If the timer
// runs already, that does nothing.
#include <atomic>
#include <chrono>
#include <functional>

class SafeBoxKeepAlive {
public:
    static constexpr std::chrono::seconds Interval{240};

    // isNeeded() and push() are called without a lock, on a thread of the timer.
    SafeBoxKeepAlive(std::function<bool()> isNeeded, std::function<void()> push,
                     std::chrono::milliseconds interval = Interval)
        : m_isNeeded(std::move(isNeeded)), m_push(std::move(push)), m_interval(interval) {}

    void start();

private:
    const std::function<bool()> m_isNeeded;
    const std::function<void()> m_push;
    const std::chrono::milliseconds m_interval;
    std::atomic<bool> m_isArmed{false};
};
