#pragma once
// Lets uploads take turns on a slow line.
//
// As long as the line has room, all uploads send. When it is full, their bytes queue before it. Then more uploads at a
// time aren't faster together: each takes longer, an interruption sets all of them back, and other programs hardly get
// their share of the line. So only some uploads send then. The others wait for their turn, and send just enough to keep
// their connections alive. How many send is tested again and again, so a wrong number is soon corrected.
//
// Any thread may call the functions.
#include <mutex>
#include <vector>

#include "platform/tcpstream.h"

class SendTurns {
public:
    static SendTurns& ofProcess();

    // Returns whether the upload may send now. The upload that began first comes first, also after it had to connect
    // again. Otherwise, if a server ends long requests, an upload would lose its turn each time, and might never be
    // complete. `left`: how many bytes of the file, or of its part, the server still lacks. `flight`: the state of the
    // connection at the time nowMs. Call this several times a second until the upload ends.
    bool maySend(const void* upload, qint64 begunAt, qint64 fileSize, qint64 left, const tcpstream::Flight& flight,
                 qint64 nowMs);
    // Call this when the upload's connection has ended, and another one may follow. The upload keeps its place
    // meanwhile. Otherwise, after an interruption of the line, the uploads that connect first would send before it.
    void interrupt(const void* upload);
    void leave(const void* upload);  // call this when the upload has ended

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
    int m_most = Unlimited;           // how many may send; maySend() has exceptions
    qint64 m_changedAt = 0;           // when m_most was last changed, or maySend() was called after a pause
    double m_speedBefore = 0;         // in bytes per millisecond, before m_most was lowered; 0: not to be compared
    int m_sendingBefore = 1;          // how many uploads had that speed together
    qint64 m_freeUntil = 0;           // all may send until then, because turns have made the uploads slower
    qint64 m_since = 0, m_moved = 0;  // the running measurement: when it began, and the bytes confirmed since then
    double m_speed = 0;               // of about the last second, in bytes per millisecond
};
