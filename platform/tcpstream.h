#pragma once
// The system's side of a connected TCP socket that never blocks. Its owner closes it.
//
// What moves bytes gives their number, 0 when the socket isn't ready, and -1 with lastSystemError() when the
// connection has failed.
#include <QtGlobal>
#include <vector>

namespace tcpstream {

constexpr qint64 Ended = -2;  // the peer has said everything, or the file is at its end

int takeOver(qintptr socket);  // a handle of one's own, ready for the calls below; -1 without one
void close(int socket);

qint64 receive(int socket, char* data, qint64 size);  // or Ended
qint64 send(int socket, const char* data, qint64 size, bool moreFollows);
qint64 sendFile(int socket, int file, qint64 offset, qint64 size);  // or Ended, of the file

// Until one of them has something to read, or room to write if that is wanted, or its connection has ended; no longer
// than the time.
struct Wait {
    int socket;
    bool wantsRoom;
};
void awaitNews(const std::vector<Wait>& waits, int ms);
bool isIdle(int socket);         // still connected, and nothing to read
qint64 unsentBytes(int socket);  // taken by the system, not yet confirmed by the peer
// The socket counts as readable only with this many bytes waiting, or at its end. A wish, not a promise.
void setWakeSize(int socket, int bytes);

}  // namespace tcpstream
