#pragma once
// Keeps uploads from filling the queue before a slow line. Many routers let bytes wait there for seconds, and then each
// request of this computer takes as long. So each connection may only have as many bytes on their way as keep the line
// busy.
//
// Other programs may fill the queue, too. Then limits don't make it shorter, but only slow the uploads down. If they do,
// there are no limits for some minutes.
//
// Any thread may call the functions.
#include <map>
#include <mutex>

#include "platform/tcpstream.h"

class SendLimits {
public:
    static SendLimits& ofProcess();

    // Returns the connection's new limit in bytes, or 0 for none. `limit` is the one that it has now, and nowMs the time
    // at which `flight` was measured. Call it several times a second during an upload.
    qint64 next(const void* connection, qint64 limit, const tcpstream::Flight& flight, qint64 nowMs);

private:
    struct Upload {
        qint64 measuredAt, confirmed;
        qint64 longSince;  // the queue has been too long since then, or since the limit was last lowered
    };
    void judge(qint64 nowMs);

    std::mutex m_mutex;  // guards everything below
    std::map<const void*, Upload> m_uploads;
    // The running measurement of all uploads together: when it began, the bytes that were confirmed since, and whether
    // there was a queue all the time in spite of limits.
    qint64 m_since = 0, m_moved = 0;
    bool m_isInVain = false;
    double m_bestSpeed = 0;      // in bytes per millisecond
    int m_slowMeasurements = 0;  // how many of the last ones were slow and in vain
    qint64 m_offUntil = 0;       // no limits before this time
};
