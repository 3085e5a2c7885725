#include "sendturns.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "platform/lasting.h"

namespace {
constexpr qint64 LongQueueMs = 50;   // the line is full if bytes wait longer than this before it
constexpr qint64 ShortQueueMs = 20;  // it has room if they wait no longer than this
constexpr double FastLine = 2000;    // in bytes per millisecond. On a faster line, all are soon done anyway
constexpr double OverlapMs = 1500;   // the next upload begins to send so long before those before it are done
constexpr qint64 MeasureMs = 500;
constexpr qint64 SettleMs = 2000;    // after this time, the speed shows what a change has brought
constexpr double MuchSlower = 0.65;  // with half as many uploads, other programs on the line take less than this
constexpr qint64 FreeMs = 20'000;
constexpr qint64 TryMs = 30'000;     // after this time, more may try to send, even if bytes still queue up
constexpr qint64 ForgetMs = 60'000;  // after this time without an upload, the line may be another one
}  // namespace

SendTurns& SendTurns::ofProcess() { return lasting<ofProcess>(); }

bool SendTurns::next(const void* id, qint64 fileSize, qint64 left, const tcpstream::Flight& flight, qint64 nowMs) {
    const std::lock_guard<std::mutex> lock(mutex);
    if (uploads.empty()) {
        if (nowMs - since > ForgetMs) most = Unlimited;
        since = changedAt = nowMs;
        moved = 0;
        speedBefore = 0;
    }
    if (find(id) == uploads.end()) uploads.push_back({id, fileSize, left, flight});
    const auto upload = find(id);
    moved += flight.confirmed - std::exchange(upload->flight, flight).confirmed;
    upload->left = left;
    if (nowMs - since >= MeasureMs) measure(nowMs);

    double before = 0;
    for (auto each = uploads.begin(); each != upload; ++each) before += double(each->left);
    // The smallest file may always send. Otherwise a document would have to wait for a whole film.
    const auto smallest = std::min_element(uploads.begin(), uploads.end(),
                                           [](const Upload& a, const Upload& b) { return a.fileSize < b.fileSize; });
    return upload->isSending = upload - uploads.begin() < most || upload == smallest || before <= OverlapMs * speed;
}

void SendTurns::leave(const void* id) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload != uploads.end()) uploads.erase(upload);
}

std::vector<SendTurns::Upload>::iterator SendTurns::find(const void* id) {
    return std::find_if(uploads.begin(), uploads.end(), [&](const Upload& each) { return each.id == id; });
}

void SendTurns::measure(qint64 nowMs) {
    speed = (speed + double(moved) / double(nowMs - since)) / 2;
    since = nowMs;
    moved = 0;
    if (nowMs - changedAt < SettleMs) return;

    // A connection that was opened when the line was full has never had a short round trip. So compare with all others.
    constexpr qint64 None = std::numeric_limits<qint64>::max();
    qint64 shortestMs = None, roundTripMs = None;
    for (const Upload& each : uploads) {
        shortestMs = std::min(shortestMs, each.flight.shortestMs);
        if (each.isSending && each.flight.bytes > 0) roundTripMs = std::min(roundTripMs, each.flight.roundTripMs);
    }
    const qint64 queueMs = roundTripMs == None ? 0 : roundTripMs - shortestMs;
    const int all = int(uploads.size());
    const int former = most;
    const bool isSlower = speed < MuchSlower * std::exchange(speedBefore, 0);
    if (queueMs > LongQueueMs && isSlower) {
        // Bytes don't queue up before the line, but at the server, which limits each connection.
        most = Unlimited;
        freeUntil = nowMs + FreeMs;
    } else if (queueMs > LongQueueMs && std::min(most, all) > 1 && speed < FastLine && nowMs >= freeUntil) {
        most = std::min(most, all) / 2;
        speedBefore = speed;
    } else if (most < all && (queueMs < ShortQueueMs || nowMs - changedAt >= TryMs)) {
        most *= 2;
    }
    if (most != former) changedAt = nowMs;
}
