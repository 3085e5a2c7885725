#pragma once
// System calls for a connected TCP socket that never blocks. The caller has to close it.
//
// receive(), send() and sendFile() return the number of bytes that were moved, and 0 if the socket isn't ready. They
// return -1 after an error, such as a broken connection; lastSystemError() then tells why.
#include <QtGlobal>
#include <string>
#include <vector>

namespace tcpstream {

constexpr qint64 Ended = -2;  // the peer won't send more, or the file is at its end

// Returns a copy of the socket's handle, prepared for the functions below, or -1 if the system refuses one. The caller
// may close the original.
int takeOver(qintptr socket);
// Begins to open another connection to the server of a connected socket, and returns its socket, or -1 after an error.
// Until the server is reached, the functions below report that the socket isn't ready.
int openAnother(int socket);
void close(int socket);

qint64 receive(int socket, char* data, qint64 size);  // Ended if the peer won't send more
qint64 send(int socket, const char* data, qint64 size, bool moreFollows);
qint64 sendFile(int socket, int file, qint64 offset, qint64 size);  // Ended at the end of the file

// awaitNews() returns when one of the sockets has something to read or its connection has ended. For a socket with
// wantsRoom, it also returns when there is room to send. It waits `ms` milliseconds at most.
struct Wait {
    int socket;
    bool wantsRoom;
};
void awaitNews(const std::vector<Wait>& waits, int ms);
bool isIdle(int socket);  // true if it is still connected and has nothing to read

// Call this before connecting. If the server doesn't answer, connecting then fails with ETIMEDOUT after about three
// seconds, not after two minutes.
void limitConnecting(int socket);

// Returns true if this computer no longer has the connection's own address, but reaches the server or at least the internet
// from another one, as after a change from Wi-Fi to a hotspot. Then start nothing new on the connection, and give it up when
// nothing has moved for SilenceAfterChangeMs. Returns false while there is no network: the address may come back.
bool hasNetworkChanged(int socket);
// The same for the IP addresses of a connection's two ends. While it is still being opened, pass an empty `server`, and as
// `own` what ownAddress() returned before.
bool hasNetworkChanged(const std::string& server, const std::string& own);
constexpr int SilenceAfterChangeMs = 3000;

// Returns the IPv4 address from which this computer now reaches the internet; empty if it doesn't.
std::string ownAddress();

qint64 unsentBytes(int socket);   // bytes that the system has taken, but the peer hasn't confirmed yet
qint64 waitingBytes(int socket);  // those of them that haven't left this computer; close() drops them
// Limits unsentBytes() roughly. With 0 the system decides, as it does for a new connection.
void limitUnsent(int socket, int bytes);

struct Flight {
    qint64 bytes;        // sent, but not confirmed yet
    qint64 roundTripMs;  // how long the peer's confirmations take now; they come late if bytes wait before a slow line
    qint64 shortestMs;   // the shortest such time in the last minutes
    qint64 confirmed;    // how many bytes the peer has confirmed since the connection began
};
Flight flight(int socket);

// Makes awaitNews() wait until this many bytes can be read, or the connection has ended. It may still return earlier.
void setWakeSize(int socket, int bytes);
// Returns false if setWakeSize() would slow the connection down. Linux widens the receive window of a new connection
// step by step, but only while its bytes are read at once. With a large wake size, the window would stay narrow, and a
// distant server can only send one window in a round trip.
bool mayWakeLate(int socket, int bytes);

}  // namespace tcpstream
