#include "sendturns.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/lasting.h"

namespace {
constexpr qint64 MeasureMs = 2000;     // for so long, the speed of all uploads together is measured
constexpr qint64 DecisionMs = 60'000;  // after this time, it is tried again whether turns are good
constexpr double FastLine = 2000;      // in bytes per millisecond. A faster line needs no turns
constexpr double Unreachable = 1e9;    // a speed that no upload has
constexpr qint64 FarAwayMs = 200;      // so long is the shortest round trip to a server that is far away
// When the uploads before it lack only this many bytes, the next one may begin. So the line stays busy.
constexpr qint64 AlmostDone = 1'000'000;
constexpr qint64 StuckMs = 15'000;  // an upload that hasn't moved for so long holds up no other
}  // namespace

SendTurns& SendTurns::ofProcess() { return lasting<ofProcess>(); }

bool SendTurns::maySend(const void* id, qint64 begunAt, qint64 fileSize, qint64 left, qint64 roundTripMs,
                        qint64 nowMs) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (find(id) == m_uploads.end()) {
        // The parts of a file have the same begunAt. They keep the order in which they came.
        const auto later = std::find_if(m_uploads.begin(), m_uploads.end(),
                                        [&](const Upload& each) { return each.begunAt > begunAt; });
        m_uploads.insert(later, {id, begunAt, fileSize, left, roundTripMs, nowMs});
    }
    const auto upload = find(id);
    upload->roundTripMs = roundTripMs;
    if (left < upload->left) upload->movedAt = nowMs;
    m_moved += std::max<qint64>(std::exchange(upload->left, left) - left, 0);
    if (nowMs - m_since >= MeasureMs) measure(nowMs);

    qint64 before = 0;
    for (auto each = m_uploads.begin(); each != upload; ++each)
        if (nowMs - each->movedAt < StuckMs) before += each->left;
    // The smallest file may always send. Otherwise a document would have to wait for a whole film.
    const auto smallest = std::min_element(m_uploads.begin(), m_uploads.end(),
                                           [](const Upload& a, const Upload& b) { return a.fileSize < b.fileSize; });
    return upload->isSending =
               !m_takeTurns || upload - m_uploads.begin() < m_most || upload == smallest || before <= AlmostDone;
}

void SendTurns::interrupt(const void* id, bool isCut) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const auto upload = find(id);
    if (upload == m_uploads.end() || !std::exchange(upload->isSending, false) || !isCut) return;
    m_wasCut = true;
    // Now whole files matter more than speed, so one upload fewer sends. If the line is cut, several uploads end. From
    // the second one on, m_speedOfAll is 0.
    if (m_speedOfAll > 0) m_most = std::max(m_most - 1, 1);
    m_speedOfAll = 0;  // the speed is low for a while now. That isn't because of the turns
}

void SendTurns::leave(const void* id) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const auto upload = find(id);
    if (upload == m_uploads.end()) return;
    if (upload->isSending) m_moved += upload->left;  // its last bytes have just arrived
    m_uploads.erase(upload);
}

std::vector<SendTurns::Upload>::iterator SendTurns::find(const void* id) {
    return std::find_if(m_uploads.begin(), m_uploads.end(), [&](const Upload& each) { return each.id == id; });
}

void SendTurns::measure(qint64 nowMs) {
    const qint64 ms = nowMs - std::exchange(m_since, nowMs);
    const double speed = double(std::exchange(m_moved, 0)) / double(ms);
    const auto sending = std::max<qint64>(
        std::count_if(m_uploads.begin(), m_uploads.end(), [](const Upload& each) { return each.isSending; }), 1);
    if (ms > 2 * MeasureMs) {
        m_speedOfAll = 0;  // there were no uploads for a while
    } else if (m_takeTurns) {
        // If the line is full, each upload that sends is now about twice as fast as before, or faster. Otherwise something
        // else limits each connection: the server, or bytes that get lost on the way. Then all uploads together are faster.
        // A single slow measurement isn't enough: when another program begins to send, it takes most of the line at first.
        const double speedOfEach = speed / double(sending);
        const bool areBad = speedOfEach < 1.8 * m_speedOfAll / m_all;
        const bool isSlow = areBad || speed < 0.6 * m_speedOfAll;
        // The speed varies. So turns only end at a higher speed than the one up to which they begin.
        m_takeTurns = speed < 1.5 * FastLine && nowMs < m_decidedUntil;
        if (!std::exchange(m_wasSlow, isSlow) || !isSlow) return;
        m_wasSlow = false;
        if (areBad) {
            m_takeTurns = false;
            m_decidedUntil = nowMs + DecisionMs;
        } else {
            // Let as many send as are needed to fill the line. But if that has made each of them slower, the line is
            // full already: another program uses the rest of it.
            const bool isFull = speedOfEach < 0.8 * m_speedOfEach;
            m_most = isFull ? 1 : int(std::ceil(m_speedOfAll / speedOfEach));
            m_speedOfEach = isFull ? Unreachable : speedOfEach;
        }
    } else {
        const double before = std::exchange(m_speedOfAll, speed);
        m_all = int(sending);
        // The speed grows at first, and is low after an interruption. Neither can be compared.
        const bool isSteady = speed > before / 2 && speed < 1.1 * before;
        if (!isSteady || m_all < 2 || speed >= FastLine || nowMs < m_decidedUntil) return;
        // If the server is far away, uploads that have waited need long until they are fast again. So turns are only worth
        // it there if connections are cut.
        const bool isNear = std::any_of(m_uploads.begin(), m_uploads.end(),
                                        [](const Upload& each) { return each.roundTripMs < FarAwayMs; });
        m_speedOfEach = isNear ? 0 : Unreachable;  // far away, m_most stays 1: whole files matter more than speed
        m_takeTurns = std::exchange(m_wasCut, false) || isNear;
        m_wasSlow = false;
        m_most = 1;
        if (m_takeTurns) m_decidedUntil = nowMs + DecisionMs;
    }
}
