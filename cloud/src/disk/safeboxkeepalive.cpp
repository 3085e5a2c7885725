#include "safeboxkeepalive.h"

#include "core/timermanager.h"

// Every transfer calls this: whether it's needed is asked when the interval is over, not by each of them.
void SafeBoxKeepAlive::start() {
    if (m_isArmed.exchange(true)) return;
    TimerManager::instance()->addTask(m_interval, [this] {
        m_isArmed = false;  // before the question, so that a start during it isn't lost
        if (!m_isNeeded()) return;
        m_push();
        start();
    });
}
