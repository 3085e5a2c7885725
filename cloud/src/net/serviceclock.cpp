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

// Each answer gives only a range for the difference between the two clocks: its time has whole seconds, and the answer
// took some time to arrive. m_aheadMs is the lower end of such a range. It stays as long as the ranges of later answers
// contain it. If a range doesn't, it is more exact or a clock has been set. Then m_aheadMs becomes its lower end.
void ServiceClock::learn(qint64 told, qint64 sentMs, qint64 receivedMs) {
    if (told <= 0) return;
    const qint64 least = told * 1000 - receivedMs, most = told * 1000 + 999 - sentMs;
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_isKnown || m_aheadMs < least || m_aheadMs > most) m_aheadMs = least;
    m_isKnown = true;
}
