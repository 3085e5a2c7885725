#pragma once
// What time it is at the service, learnt from the "Date" of its answers. This machine's own clock may be wrong by hours, and
// whether a file there is older than a request mustn't depend on that.
#include <QtGlobal>
#include <mutex>

#include "base/api.h"

class CLOUD_API ServiceClock {
public:
    static ServiceClock& instance();

    // In seconds since 1970, never later than it is there; 0 while no answer has told.
    qint64 now() const;
    // An answer that was written between two moments of this machine, in milliseconds, and says its time in seconds.
    void learn(qint64 told, qint64 sentMs, qint64 receivedMs);

private:
    mutable std::mutex m_mutex;  // guards the next
    qint64 m_aheadMs = 0;        // of this machine's clock, at the least
    bool m_isKnown = false;
};
