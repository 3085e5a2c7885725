#pragma once
// The numbers with which this library itself ends an operation, each written once. The host, its pages and
// the stored tasks know them. The service's own codes pass beside them unchanged; what any code means to the
// user stands in base/text/errorcodemanagement.cpp.

namespace result {

enum Code : int {
    Success = 0,
    Failed = 1,      // no more specific code, or an operation that this space doesn't offer
    FileInUse = 30,  // another program holds the local file for itself
    FileMissing = 503,
    StopRequested = 506,
    FileChanged = 509,     // the local file, while it was sent
    FileUnreadable = 511,  // the local file
    MoveFailed = 514,      // a finished download can't take its name
    LoginNeeded = 516,     // there is no token, and no password to get one
    UrlExpired = 521,      // of a transfer's address
    NotInCloud = 531,
    NoRoomForFile = 9512,  // a download's file can't be made or given its length
    DiskWriteFailed = 9513,
    NoPermission = 300000008,  // for the local file or folder
};

}  // namespace result
