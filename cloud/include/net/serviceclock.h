#pragma once
// The time at the service, which it tells in the "Date" header of its answers. The library needs it to decide whether a
// file at the service is older than a request. This computer's own clock could be wrong by hours.
#include <QtGlobal>
#include <mutex>

#include "base/api.h"

class CLOUD_API ServiceClock {
public:
    static ServiceClock& instance();

    // Returns seconds since 1970, or 0 if no answer has told the time yet. The result isn't later than the service's
    // clock, unless a clock was set lately.
    qint64 now() const;
    // Learns from one answer. told is the time in the answer, in seconds. sentMs and receivedMs are this computer's
    // time when the request was sent and when the answer arrived, in milliseconds.
    void learn(qint64 told, qint64 sentMs, qint64 receivedMs);

private:
    mutable std::mutex m_mutex;  // guards the members below
    qint64 m_aheadMs = 0;        // the service's clock is ahead of this computer's by at least this
    bool m_isKnown = false;
};
