#include "safeboxkeepalive.h"

#include "core/timermanager.h"

struct SafeBoxKeepAlive::Shared {
    std::function<bool()> isNeeded;
    std::function<void()> push;
    std::chrono::milliseconds interval;
    std::atomic<bool> isArmed{false}, isOver{false};
};

SafeBoxKeepAlive::SafeBoxKeepAlive(std::function<bool()> isNeeded, std::function<void()> push,
                                   std::chrono::milliseconds interval)
    : m_shared(std::make_shared<Shared>()) {
    m_shared->isNeeded = std::move(isNeeded);
    m_shared->push = std::move(push);
    m_shared->interval = interval;
}

SafeBoxKeepAlive::~SafeBoxKeepAlive() { m_shared->isOver = true; }

// Every transfer calls this: whether it's needed is asked when the interval is over, not by each of them.
void SafeBoxKeepAlive::start() { arm(m_shared); }

void SafeBoxKeepAlive::arm(const std::shared_ptr<Shared>& shared) {
    if (shared->isArmed.exchange(true)) return;
    TimerManager::instance()->addTask(shared->interval, [shared] {
        shared->isArmed = false;  // before the question, so that a start during it isn't lost
        if (shared->isOver || !shared->isNeeded()) return;
        shared->push();
        arm(shared);
    });
}
