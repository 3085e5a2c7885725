#include "sendlimits.h"

#include <algorithm>
#include <utility>

#include "platform/lasting.h"

namespace {
constexpr qint64 goodQueueMs = 150, longQueueMs = 500;  // so long may bytes wait in the queue
constexpr qint64 steadyMs = 500;  // a limit is only lowered after so long a time with a long queue
// The least limit of all connections together, and of each one.
constexpr qint64 leastBytes = 32 * 1024, leastBytesOfEach = 4 * 1024;
// If all connections together need more than this, the line is fast and gets no limits.
constexpr qint64 mostBytes = 400'000;
constexpr qint64 forgottenAfterMs = 1000, measureMs = 2000, offMs = 180'000;
constexpr int slowMeasurementsAllowed = 2;
}  // namespace

SendLimits& SendLimits::ofProcess() { return lasting<ofProcess>(); }

qint64 SendLimits::next(const void* connection, qint64 limit, const tcpstream::Flight& flight, qint64 nowMs) {
    const std::lock_guard<std::mutex> lock(mutex);
    for (auto upload = uploads.begin(); upload != uploads.end();)
        upload = nowMs - upload->second.measuredAt > forgottenAfterMs ? uploads.erase(upload) : std::next(upload);
    if (uploads.empty()) {
        since = nowMs;
        moved = slowMeasurements = 0;
        isInVain = false;
    }
    Upload& upload = uploads.try_emplace(connection, Upload{nowMs, flight.confirmed, nowMs}).first->second;
    upload.measuredAt = nowMs;
    moved += flight.confirmed - std::exchange(upload.confirmed, flight.confirmed);
    const qint64 queueMs = flight.bytes > 0 ? flight.roundTripMs - flight.shortestMs : 0;
    if (queueMs < goodQueueMs || limit == 0) isInVain = false;
    if (queueMs <= longQueueMs) upload.longSince = nowMs;
    if (nowMs - since >= measureMs) judge(nowMs);
    if (nowMs < offUntil) return 0;

    // Count with the limit even if fewer bytes are on their way: the system counts its own overhead, too. Otherwise a low
    // limit could never rise.
    const qint64 counted = std::max(flight.bytes, limit);
    const qint64 needed = counted * (flight.shortestMs + goodQueueMs) / std::max<qint64>(flight.roundTripMs, 1);
    const qint64 least = std::max(leastBytes / qint64(uploads.size()), leastBytesOfEach);
    if (needed * qint64(uploads.size()) > mostBytes) return 0;
    if (limit > 0 && needed > limit) return std::max(needed, least);
    if (queueMs <= longQueueMs || (limit > 0 && nowMs - upload.longSince < steadyMs)) return limit;
    upload.longSince = nowMs;
    return std::max(needed, least);
}

// Ends a measurement, and decides whether limits only slow the uploads down.
void SendLimits::judge(qint64 nowMs) {
    const double speed = double(moved) / double(nowMs - since);
    bestSpeed = std::max(bestSpeed, speed);
    const bool isSlow = std::exchange(isInVain, true) && speed < bestSpeed / 2;
    slowMeasurements = isSlow ? slowMeasurements + 1 : 0;
    since = nowMs;
    moved = 0;
    if (slowMeasurements < slowMeasurementsAllowed) return;
    offUntil = nowMs + offMs;
    bestSpeed = 0;
    slowMeasurements = 0;
}
