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
using Code = int;

constexpr Code Failed = -1;  // an unsuitable answer, or a local file that can't be opened
constexpr Code Success = result::Success;
constexpr Code ConnectionCut = 1;                // the server closed the connection too early, again and again
constexpr Code NoFreeFile = result::NoFreeFile;  // this process has too many files or connections open
constexpr Code NetworkFailure = transport::HostNotResolved;
constexpr Code ProxyFailure = transport::NotConnected;
constexpr Code TlsFailure = 13;                 // for example because the server's certificate isn't trusted
constexpr Code TimedOut = transport::TimedOut;  // data didn't reach the disk in time, or a slice made no progress
constexpr Code FileInUse = result::FileInUse;
constexpr Code RequestTimeout = 408;
// Stands for every HTTP status from 500 on. The status itself isn't passed on, because numbers such as 503 and 509
// already mean a missing or changed local file.
constexpr Code ServiceFailed = 500;
constexpr Code StopRequested = result::StopRequested;
constexpr Code LocalFileChanged = result::FileChanged;        // the file was changed or replaced during its upload
constexpr Code LocalFileUnreadable = result::FileUnreadable;  // for example because its disk is damaged
constexpr Code MoveFailed = result::MoveFailed;               // a downloaded file can't get its final name
constexpr Code UrlExpired = result::UrlExpired;
constexpr Code NotFound = result::NotInCloud;
constexpr Code SizeMismatch = 606;  // the service now has another file than when the download began
constexpr Code HashMismatch = 617;
constexpr Code NoRoomForFile = result::NoRoomForFile;  // a download's local file can't be opened or extended
constexpr Code DiskWriteFailed = result::DiskWriteFailed;
}  // namespace TransferResult
