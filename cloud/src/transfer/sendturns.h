#pragma once
// Lets uploads take turns on a slow line.
//
// Many uploads that share a slow line aren't faster together. But each takes longer, and if the line is cut, all of them
// have to begin anew: a server only keeps whole files and whole parts. Other programs also get little of the line. So only
// one or two uploads send. The others wait for their turn, and send just enough to keep their connections alive.
//
// Whether the line is slow is tried out each minute: one or two uploads send for some seconds. If all together were much
// faster, all go on together, or as many as fill the line.
//
// Any thread may call the functions.
#include <QtGlobal>
#include <mutex>
#include <vector>

class SendTurns {
public:
    static SendTurns& ofProcess();

    // Returns whether the upload may send now. The upload that began first comes first, also after it had to connect
    // again. Otherwise, if a server ends long requests, an upload would lose its turn each time, and might never be
    // complete. `left`: how many bytes of the file, or of its part, the server still lacks. `roundTripMs`: the shortest one
    // of the connection. Call this several times a second until the upload ends.
    bool maySend(const void* upload, qint64 begunAt, qint64 fileSize, qint64 left, qint64 roundTripMs, qint64 nowMs);
    // Call this when the upload's connection has ended too early, and another one may follow. The upload keeps its place
    // meanwhile. Otherwise, after an interruption of the line, the uploads that connect first would send before it.
    // `isCut`: false if the connection was good, for example when the user has stopped the upload.
    void interrupt(const void* upload, bool isCut = true);
    void leave(const void* upload);  // call this when the upload has ended

private:
    struct Upload {
        const void* id;
        qint64 begunAt, fileSize, left, roundTripMs;
        qint64 movedAt;  // when the server last received some of its bytes
        bool isSending = false;
    };
    // The caller of these functions holds m_mutex.
    std::vector<Upload>::iterator find(const void* id);
    void measure(qint64 nowMs);

    std::mutex m_mutex;               // guards everything below
    std::vector<Upload> m_uploads;    // in the order in which they began
    bool m_takeTurns = false;         // false: all may send
    int m_most = 1;                   // how many may send during turns; maySend() has exceptions
    qint64 m_decidedUntil = 0;        // then it is tried again whether turns are good
    double m_speedOfAll = 0;          // in bytes per millisecond, when all could send; 0: not to be compared
    int m_all = 1;                    // how many uploads had that speed together
    double m_speedOfEach = 0;         // of each upload, when m_most was last raised
    bool m_wasSlow = false;           // the last measurement was slower than that
    bool m_wasCut = false;            // an upload was cut while it sent, since turns last began
    qint64 m_since = 0, m_moved = 0;  // the running measurement: when it began, and how many bytes have arrived since
};
