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

// `told` has whole seconds, and the answer took a while to arrive. So the service's clock is ahead of this computer's
// by something between `least` and `most`. m_aheadMs is the highest `least` so far. It begins again if it is above
// `most`, because then a clock has been set.
void ServiceClock::learn(qint64 told, qint64 sentMs, qint64 receivedMs) {
    if (told <= 0) return;
    const qint64 least = told * 1000 - receivedMs, most = told * 1000 + 999 - sentMs;
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_isKnown || m_aheadMs < least || m_aheadMs > most) m_aheadMs = least;
    m_isKnown = true;
}
