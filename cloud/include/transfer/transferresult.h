#pragma once
// The codes that a transfer ends with. The host, the stored tasks and the coordinators know them by number.
//
// Beside these, an unexpected HTTP status below 500 (302, 416) and a socket error that has no meaning of its
// own (QAbstractSocket::SocketError) are passed on as they are. No code of a failure is ever 0.
#include "base/http/transportresult.h"
#include "base/results.h"

namespace TransferResult {
enum Code : int {
    Failed = -1,  // a malformed or unsuitable answer, or a local file that can't be opened
    Success = result::Success,
    ConnectionCut = 1,                // a download's server kept closing the connection early
    NoFreeFile = result::NoFreeFile,  // nor connection: this process has too many open
    NetworkFailure = transport::HostNotResolved,
    ProxyFailure = transport::NotConnected,
    TlsFailure = 13,                 // also a certificate that isn't trusted or is another host's
    TimedOut = transport::TimedOut,  // data that didn't reach the disk, or a slice that stopped moving
    FileInUse = result::FileInUse,
    RequestTimeout = 408,
    // Any HTTP status from 500 on: by their own numbers they would read as a missing or changed local file.
    ServiceFailed = 500,
    StopRequested = result::StopRequested,
    LocalFileChanged = result::FileChanged,        // an upload's file was written to or replaced while it was sent
    LocalFileUnreadable = result::FileUnreadable,  // an upload's file was cut or can't be read any more
    MoveFailed = result::MoveFailed,               // a finished download can't take its name
    UrlExpired = result::UrlExpired,
    NotFound = result::NotInCloud,
    SizeMismatch = 606,  // the service has another file by now than the one that was begun
    HashMismatch = 617,
    NoRoomForFile = result::NoRoomForFile,  // a download's file can't be made or given its length
    DiskWriteFailed = result::DiskWriteFailed,
};
}
