#pragma once
// The codes that a transfer ends with. The host, the stored tasks and the coordinators know them by number.
//
// Beside these, an unexpected HTTP status (302, 416, 500) and a socket error that has no meaning of its own
// (QAbstractSocket::SocketError) are passed on as they are. No code of a failure is ever 0.
namespace TransferResult {
enum Code : int {
    Failed = -1,  // a malformed or unsuitable answer, or a local file that can't be opened
    Success = 0,
    ConnectionCut = 1,  // a download's server kept closing the connection early
    NetworkFailure = 6,
    ProxyFailure = 7,
    TlsFailure = 13,  // also a certificate that isn't trusted or is another host's
    TimedOut = 28,    // data that didn't reach the disk, or a slice that stopped moving
    FileInUse = 30,
    RequestTimeout = 408,
    StopRequested = 506,
    LocalFileChanged = 509,     // an upload's file was written to or replaced while it was sent
    LocalFileUnreadable = 511,  // an upload's file was cut or can't be read any more
    MoveFailed = 514,           // a finished download can't take its name
    UrlExpired = 521,
    NotFound = 531,
    SizeMismatch = 606,  // the service has another file by now than the one that was begun
    HashMismatch = 617,
    NoRoomForFile = 9512,  // a download's file can't be given its length
    DiskWriteFailed = 9513,
};
}
