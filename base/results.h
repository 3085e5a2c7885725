#pragma once
// The numbers with which an operation ends, each named once: those that this library gives itself, and those of the service
// that something hangs on. The host, its pages and the stored tasks know them. All others pass unchanged. What a code means to the
// user and for further tries stands in the one table of base/text/errorcodemanagement.cpp.

#include <QtGlobal>

namespace result {

enum Code : qint64 {
    Success = 0,
    Failed = 1,         // no more specific code, or an operation that this space doesn't offer
    NoFreeFile = 4,     // this process has too many files or connections open
    ScanBrokenOff = 8,  // of a folder
    FileInUse = 30,     // another program holds the local file for itself
    ListFull = 500,
    TooManyTasks = 502,
    FileMissing = 503,
    NotUploadableHere = 504,  // the page shows no folder
    StopRequested = 506,
    TooManyFiles = 507,
    FileChanged = 509,     // the local file, while it was sent
    FileUnreadable = 511,  // the local file, or a folder, on a damaged disk for example
    MoveFailed = 514,      // a finished download can't take its name
    LoginNeeded = 516,     // there is no token, and no password to get one
    UrlExpired = 521,      // of a transfer's address
    UploadStopped = 522,   // before its transfer: the task was deleted
    NameTooLong = 527,
    FamilyUnknown = 529,
    GroupUnknown = 530,
    NotInCloud = 531,
    ListingStopped = 9152,  // because all downloads are to end, or the one that it is for
    FileEmpty = 9153,
    LocalFileMissing = 9508,
    PreparationFailed = 9509,
    RapidUpload = 9510,    // the service had the content
    NoRoomForFile = 9512,  // a download's file can't be made or given its length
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
    NoPermission = 300000008,  // for the local file or folder
    LocalParentMissing = 300000009,
    StaleParent = 300000011,

    // The service's
    BadRequest = 400,
    UnknownToClassic = 9149,  // the folder or the upload
    LoginEnded = 4006,
    SomeLeftOut = 9424,
    UnknownSpace = 2010001,
    FolderNameRefused = 2010003,
    UnknownFile = 2010105,
    ParameterRefused = 4000002,
    SafeBoxClosed = 4050009,  // or nobody has opened it since the login
    ParentMissing = 4000010,  // or, of anything but a creation, perhaps only a forgotten upload
    NothingToDownload = 4010316,
    NameRefusedByDrive = 11000002,
    TooManyBatchTasks = 11000005,  // only of a request for one; of any other the login has ended
    DriveChanged = 11000012,       // the page has to be read anew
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
