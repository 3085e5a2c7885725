#include "sendlimits.h"

#include <algorithm>
#include <utility>

#include "platform/lasting.h"

namespace {
constexpr qint64 goodQueueMs = 150, longQueueMs = 500;  // so long may bytes wait in the queue
constexpr qint64 lowerAfterMs = 500;  // a limit is only lowered if the queue was too long all this time
// The least limit of all connections together, and of each one.
constexpr qint64 leastBytes = 32 * 1024, leastBytesOfEach = 4 * 1024;
// If all connections together need more than this, the line is fast and gets no limits.
constexpr qint64 mostBytes = 400'000;
constexpr qint64 forgottenAfterMs = 1000, measureMs = 2000, offMs = 180'000;
constexpr int slowMeasurementsAllowed = 3;
}  // namespace

SendLimits& SendLimits::ofProcess() { return lasting<ofProcess>(); }

qint64 SendLimits::next(const void* connection, qint64 limit, const tcpstream::Flight& flight, qint64 nowMs) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    for (auto upload = m_uploads.begin(); upload != m_uploads.end();)
        upload = nowMs - upload->second.measuredAt > forgottenAfterMs ? m_uploads.erase(upload) : std::next(upload);
    if (m_uploads.empty()) {
        m_since = nowMs;
        m_moved = m_slowMeasurements = 0;
        m_isInVain = false;
    }
    Upload& upload = m_uploads.try_emplace(connection, Upload{nowMs, flight.confirmed, nowMs}).first->second;
    upload.measuredAt = nowMs;
    m_moved += flight.confirmed - std::exchange(upload.confirmed, flight.confirmed);
    const qint64 queueMs = flight.bytes > 0 ? flight.roundTripMs - flight.shortestMs : 0;
    if (queueMs < goodQueueMs || limit == 0) m_isInVain = false;
    if (queueMs <= longQueueMs) upload.longSince = nowMs;
    if (nowMs - m_since >= measureMs) judge(nowMs);
    if (nowMs < m_offUntil) return 0;

    // Count with the limit even if fewer bytes are on their way: the system counts its own overhead, too. Otherwise a low
    // limit could never rise.
    const qint64 counted = std::max(flight.bytes, limit);
    const qint64 needed = counted * (flight.shortestMs + goodQueueMs) / std::max<qint64>(flight.roundTripMs, 1);
    const qint64 least = std::max(leastBytes / qint64(m_uploads.size()), leastBytesOfEach);
    if (needed * qint64(m_uploads.size()) > mostBytes) return 0;
    if (limit > 0 && needed > limit) return std::max(needed, least);
    if (queueMs <= longQueueMs || (limit > 0 && nowMs - upload.longSince < lowerAfterMs)) return limit;
    upload.longSince = nowMs;
    return std::max(needed, least);
}

// Ends a measurement, and decides whether limits only slow the uploads down.
void SendLimits::judge(qint64 nowMs) {
    const double speed = double(m_moved) / double(nowMs - m_since);
    m_bestSpeed = std::max(m_bestSpeed, speed);
    // If nothing was confirmed, the line was interrupted. That isn't the limits' fault.
    const bool isSlow = std::exchange(m_isInVain, true) && m_moved > 0 && speed < m_bestSpeed / 2;
    m_slowMeasurements = isSlow ? m_slowMeasurements + 1 : 0;
    m_since = nowMs;
    m_moved = 0;
    if (m_slowMeasurements < slowMeasurementsAllowed) return;
    m_offUntil = nowMs + offMs;
    m_bestSpeed = 0;
    m_slowMeasurements = 0;
}
