#include "safeboxkeepalive.h"

#include "core/timermanager.h"

// Every transfer of the safe box calls this, so it has to be quick.
void SafeBoxKeepAlive::start() {
    if (m_isArmed.exchange(true)) return;
    TimerManager::instance()->addTask(m_interval, [this] {
        m_isArmed = false;  // before m_isNeeded(), so that a start() during it isn't lost
        if (!m_isNeeded()) return;
        m_push();
        start();
    });
}
