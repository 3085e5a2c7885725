#include "sendturns.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/lasting.h"

namespace {
// The line is full if bytes queue longer than LongQueueMs. Many uploads together leave other programs little of the line.
// So while many send, it counts as full earlier. That isn't so if the service is far away: there, uploads that have waited
// need long until they are fast again.
constexpr qint64 LongQueueMs = 50, LongQueueOfManyMs = 25;
constexpr int Many = 5;
constexpr qint64 FarAwayMs = 200;    // the shortest round trip to a service that is far away
constexpr qint64 ShortQueueMs = 20;  // the line has room if bytes queue for less than this
constexpr double FastLine = 2000;    // in bytes per millisecond. A faster line needs no turns
constexpr double OverlapMs = 1500;   // an upload may send if those before it will be done by then
constexpr qint64 MeasureMs = 500;
constexpr qint64 SettleMs = 2000;    // after a change of m_most, it takes this long until the speed shows its effect
constexpr qint64 FreeMs = 20'000;    // all may send for this time if turns have made the uploads slower
constexpr qint64 TryMs = 30'000;     // if m_most hasn't changed for this time, more may send as a trial
constexpr qint64 PauseMs = 1000;     // after about this time without a call of maySend(), the measurement begins anew
constexpr qint64 ForgetMs = 60'000;  // after this time without a call, the line may be another one, so all may send
}  // namespace

SendTurns& SendTurns::ofProcess() { return lasting<ofProcess>(); }

bool SendTurns::maySend(const void* id, qint64 begunAt, qint64 fileSize, qint64 left, const tcpstream::Flight& flight,
                        qint64 nowMs) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (nowMs - m_since > PauseMs) {
        if (nowMs - m_since > ForgetMs) m_most = Unlimited;
        m_since = m_changedAt = nowMs;
        m_moved = 0;
        m_speedBefore = 0;
    }
    if (find(id) == m_uploads.end()) {
        // The parts of a file have the same begunAt. They keep the order in which they came.
        const auto later = std::find_if(m_uploads.begin(), m_uploads.end(),
                                        [&](const Upload& each) { return each.begunAt > begunAt; });
        m_uploads.insert(later, {id, begunAt, fileSize, left, flight});
    }
    const auto upload = find(id);
    m_moved += std::max<qint64>(flight.confirmed - std::exchange(upload->flight, flight).confirmed, 0);
    upload->left = left;
    if (nowMs - m_since >= MeasureMs) measure(nowMs);

    double before = 0;
    for (auto each = m_uploads.begin(); each != upload; ++each) before += double(each->left);
    // The smallest file may always send. Otherwise a document would have to wait for a whole film.
    const auto smallest = std::min_element(m_uploads.begin(), m_uploads.end(),
                                           [](const Upload& a, const Upload& b) { return a.fileSize < b.fileSize; });
    return upload->isSending =
               upload - m_uploads.begin() < m_most || upload == smallest || before <= OverlapMs * m_speed;
}

void SendTurns::interrupt(const void* id) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const auto upload = find(id);
    if (upload == m_uploads.end()) return;
    upload->isSending = false;
    upload->left = upload->fileSize;
    upload->flight.bytes = 0;
    // The upload's next connection may have sent other files before. Because of this largest number, maySend() doesn't
    // count their bytes.
    upload->flight.confirmed = std::numeric_limits<qint64>::max();
}

void SendTurns::leave(const void* id) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const auto upload = find(id);
    if (upload != m_uploads.end()) m_uploads.erase(upload);
}

std::vector<SendTurns::Upload>::iterator SendTurns::find(const void* id) {
    return std::find_if(m_uploads.begin(), m_uploads.end(), [&](const Upload& each) { return each.id == id; });
}

void SendTurns::measure(qint64 nowMs) {
    m_speed = (m_speed + double(m_moved) / double(nowMs - m_since)) / 2;
    m_since = nowMs;
    m_moved = 0;
    if (nowMs - m_changedAt < SettleMs) return;

    // If a connection was opened while the line was full, all its round trips were long. So compare with the shortest
    // round trip of all connections.
    constexpr qint64 None = std::numeric_limits<qint64>::max();
    qint64 shortestMs = None, roundTripMs = None;
    int sending = 0;
    for (const Upload& each : m_uploads) {
        sending += each.isSending;
        shortestMs = std::min(shortestMs, each.flight.shortestMs);
        if (each.isSending && each.flight.bytes > 0) roundTripMs = std::min(roundTripMs, each.flight.roundTripMs);
    }
    const qint64 queueMs = roundTripMs == None ? 0 : roundTripMs - shortestMs;
    const bool areMany = sending >= Many && shortestMs < FarAwayMs;
    const bool isFull = queueMs > (areMany ? LongQueueOfManyMs : LongQueueMs);
    const int all = int(m_uploads.size());
    const int former = m_most;
    // After m_most was lowered, fewer uploads send. If the line limits them, their total speed stays about the same. If
    // the server limits each connection, the total falls with their number. The square root lies between the two.
    // The speed varies by a fifth anyway, so a smaller change says nothing.
    const double fewer = std::min(double(sending) / m_sendingBefore, 0.64);
    const bool isSlower = m_speed < std::exchange(m_speedBefore, 0) * std::sqrt(fewer);
    if (queueMs >= ShortQueueMs && isSlower) {
        // The bytes probably queue at the server, which limits each connection. Then turns only make the uploads
        // slower.
        m_most = Unlimited;
        m_freeUntil = nowMs + FreeMs;
    } else if (isFull && std::min(m_most, sending) > 1 && m_speed < FastLine && nowMs >= m_freeUntil) {
        m_most = std::min(m_most, sending) / 2;
        m_speedBefore = m_speed;
        m_sendingBefore = sending;
    } else if (m_most < all && (queueMs < ShortQueueMs || nowMs - m_changedAt >= TryMs)) {
        m_most = std::max(2 * m_most, sending + 1);
    }
    if (m_most != former) m_changedAt = nowMs;
}
