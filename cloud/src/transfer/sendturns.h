#pragma once
// Lets uploads take turns on a slow line.
//
// As long as the line has room, all uploads send. When their bytes queue up before it, more at once bring nothing: all
// would need minutes, an interruption would cost them all, and other programs that use the line would hardly get on. Then
// fewer send, and the others only keep their connections alive. So a wrong decision costs little and is soon corrected.
//
// Any thread may call the functions.
#include <mutex>
#include <vector>

#include "platform/tcpstream.h"

class SendTurns {
public:
    static SendTurns& ofProcess();

    // Returns whether the upload may send. The one that began first is first in line. It stays so when it has to connect
    // again: a server that ends long requests would otherwise always end the one that is sending. `left` is how many bytes
    // of the file, or of its part, the server still lacks. Call this several times a second until the upload ends, with
    // the connection's flight at nowMs.
    bool next(const void* upload, qint64 begunAt, qint64 fileSize, qint64 left, const tcpstream::Flight& flight,
              qint64 nowMs);
    // The upload's connection has ended, but it will have another one. Until then it keeps its place. Otherwise, when the
    // line comes back after an interruption, whoever is quickest would fill it.
    void interrupt(const void* upload);
    void leave(const void* upload);

private:
    static constexpr int Unlimited = 1000;
    struct Upload {
        const void* id;
        qint64 begunAt, fileSize, left;
        tcpstream::Flight flight;
        bool isSending = true;
    };
    // The caller of these functions holds m_mutex.
    std::vector<Upload>::iterator find(const void* id);
    void measure(qint64 nowMs);

    std::mutex m_mutex;               // guards everything below
    std::vector<Upload> m_uploads;    // in the order in which they began
    int m_most = Unlimited;           // so many may send
    qint64 m_changedAt = 0;           // when m_most was last changed
    double m_speedBefore = 0;         // in bytes per millisecond, if m_most was made smaller then
    int m_sendingBefore = 1;          // so many uploads had that speed
    qint64 m_freeUntil = 0;           // all may send until then, because the line was slower with fewer
    qint64 m_since = 0, m_moved = 0;  // the running measurement: when it began, and the bytes confirmed since then
    double m_speed = 0;               // of about the last second
};
