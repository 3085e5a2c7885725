#include "net/serviceclock.h"

#include <QDateTime>

ServiceClock& ServiceClock::instance() {
    static auto& only = *new ServiceClock;
    return only;
}

qint64 ServiceClock::now() const {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return m_isKnown ? (QDateTime::currentMSecsSinceEpoch() + m_aheadMs) / 1000 : 0;
}

// Each answer leaves a second open, and the time that it took. The narrowest of them counts as long as later ones agree:
// either clock may be set.
void ServiceClock::learn(qint64 told, qint64 sentMs, qint64 receivedMs) {
    if (told <= 0) return;
    const qint64 least = told * 1000 - receivedMs, most = told * 1000 + 999 - sentMs;
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_isKnown || m_aheadMs < least || m_aheadMs > most) m_aheadMs = least;
    m_isKnown = true;
}
