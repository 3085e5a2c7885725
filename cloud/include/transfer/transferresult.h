#pragma once
// The codes with which a transfer can end. The host and the stored tasks know these numbers, so they must not change.
//
// Three other kinds of numbers are passed on unchanged:
// - an unexpected HTTP status below 500, such as 302 or 416;
// - a socket error (QAbstractSocket::SocketError) that has no code here;
// - the code of an upload that the service has refused, or of a failed request for new addresses.
//
// A failure never has the code 0.
#include "base/http/transportresult.h"
#include "base/results.h"

namespace TransferResult {
enum Code : int {
    Failed = -1,  // an unsuitable answer, or a local file that can't be opened
    Success = result::Success,
    ConnectionCut = 1,                // the server closed the connection too early, again and again
    NoFreeFile = result::NoFreeFile,  // this process has too many files or connections open
    NetworkFailure = transport::HostNotResolved,
    ProxyFailure = transport::NotConnected,
    TlsFailure = 13,                 // for example because the server's certificate isn't trusted
    TimedOut = transport::TimedOut,  // data didn't reach the disk in time, or a slice made no progress
    FileInUse = result::FileInUse,
    RequestTimeout = 408,
    // Stands for every HTTP status from 500 on. The status itself isn't passed on, because numbers such as 503 and 509
    // already mean a missing or changed local file.
    ServiceFailed = 500,
    StopRequested = result::StopRequested,
    LocalFileChanged = result::FileChanged,        // the file was changed or replaced during its upload
    LocalFileUnreadable = result::FileUnreadable,  // the file became shorter during its upload, or can't be read
    MoveFailed = result::MoveFailed,               // a downloaded file can't get its final name
    UrlExpired = result::UrlExpired,
    NotFound = result::NotInCloud,
    SizeMismatch = 606,  // the service now has another file than when the download began
    HashMismatch = 617,
    NoRoomForFile = result::NoRoomForFile,  // a download's local file can't be opened or extended
    DiskWriteFailed = result::DiskWriteFailed,
};
}
