#pragma once
// The result codes of operations: first those of this library, then mostly those of the service that the library treats
// specially. The service's other codes have no name here.
//
// Never change a number: the host, its pages and the stored tasks use them. The table in
// base/text/errorcodemanagement.cpp says what a code means to the user and whether another try can help.

#include <QtGlobal>

namespace result {

enum Code : qint64 {
    Success = 0,
    Failed = 1,         // no other code fits, or this space doesn't offer the operation
    NoFreeFile = 4,     // this process has too many files or connections open
    ScanBrokenOff = 8,  // the scan of a folder was interrupted, for example by a pause; this is no failure
    FileInUse = 30,     // another program has locked the local file, or another download is writing it
    ListFull = 500,
    TooManyTasks = 502,
    FileMissing = 503,
    NotUploadableHere = 504,  // the host's page shows no folder to which files can be uploaded
    StopRequested = 506,
    TooManyFiles = 507,
    FileChanged = 509,     // the file changed during its upload, on this machine or at the service
    FileUnreadable = 511,  // the local file or folder can't be read, for example on a damaged disk
    MoveFailed = 514,      // a finished download can't be renamed to its final name
    LoginNeeded = 516,     // there is no valid login, and the library couldn't log in by itself
    UrlExpired = 521,      // the service no longer accepts the address of a transfer
    UploadStopped = 522,   // the task was deleted before the upload was complete
    NameTooLong = 527,
    FamilyUnknown = 529,
    GroupUnknown = 530,
    NotInCloud = 531,
    ListingStopped = 9152,  // the listing of a cloud folder broke off, because its transfer has to pause or end
    FileEmpty = 9153,
    LocalFileMissing = 9508,
    PreparationFailed = 9509,
    RapidUpload = 9510,    // the service had the content already, so nothing had to be sent
    NoRoomForFile = 9512,  // a download's local file can't be created or set to its length
    DiskWriteFailed = 9513,
    FileNameTooLong = 200001400,
    LocalPathTooLong = 200003400,
    UploadPathTooLong = 200003401,
    ParentNameInvalid = 202250400,
    ParentNotRepaired = 202250401,
    ParentNameForbidden = 202259470,
    FilesFailedUp = 300000001,
    FilesFailedDown = 300000003,
    FolderNotDownloaded = 300000004,
    FolderNameTooLong = 300000005,
    NoPermission = 300000008,  // the user may not read or write the local file or folder
    LocalParentMissing = 300000009,
    StaleParent = 300000011,

    // Most of these codes come from the service.
    BadRequest = 400,
    UnknownToClassic = 9149,  // the classic API doesn't know the file, folder or upload
    LoginEnded = 4006,
    SomeLeftOut = 9424,
    UnknownSpace = 2010001,
    FolderNameRefused = 2010003,
    UnknownFile = 2010105,
    ParameterRefused = 4000002,
    SafeBoxClosed = 4050009,
    // The service doesn't know the folder, file or upload that the request named. If the request was to create
    // something, the folder for it is missing.
    ParentMissing = 4000010,
    NothingToDownload = 4010316,
    NameRefusedByDrive = 11000002,
    // Has this meaning only after a request to start a batch task, in which the service itself works on many files.
    // After other requests this number means that the login has ended.
    TooManyBatchTasks = 11000005,
    DriveChanged = 11000012,  // the mounted drive has changed, and the host's page has to list the folder again
    DriveSwitchedOff = 11020010,
    TooDeep = 200000650,
    NameInvalid = 200000400,
    FolderNameForbidden = 200002400,
    AccountForbidden = 200050407,
    AccountFrozen = 200050432,
    FileTooLarge = 208000516,
    TooLargeForLowestVip = 2080005150,
    TooLargeForHighestVip = 2080005153,
    NoSpaceDetails = 1809099999,
    FolderChanged = 1809010017,
    OnlyPartDone = 1809011902,
    BatchTasksFull = 1809011908,
    NameTakenInGroup = 1909011500,
    TooDeepInSpace = 1909011536,
    SpaceIsGone = 1909011543,
    NameRefusedByGroup = 1909011998,
};

}  // namespace result
