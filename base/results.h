#pragma once
// The result codes of operations: first those of this library, then mostly those of the service that the library treats
// specially. The service's other codes have no name here.
//
// Never change a number: the host, its pages and the stored tasks use them. The table in
// base/text/errorcodemanagement.cpp says what a code means to the user and whether another try can help.

#include <QtGlobal>

namespace result {

using Code = qint64;

constexpr Code Success = 0;
constexpr Code Failed = 1;         // no other code fits, or this space doesn't offer the operation
constexpr Code NoFreeFile = 4;     // this process has too many files or connections open
constexpr Code ScanBrokenOff = 8;  // the scan of a folder was interrupted, for example by a pause; this is no failure
constexpr Code FileInUse = 30;     // another program has locked the local file, or another download is writing it
constexpr Code ListFull = 500;
constexpr Code TooManyTasks = 502;
constexpr Code FileMissing = 503;
constexpr Code NotUploadableHere = 504;  // the host's page shows no folder to which files can be uploaded
constexpr Code StopRequested = 506;
constexpr Code TooManyFiles = 507;
constexpr Code FileChanged = 509;     // the file changed during its upload, on this machine or at the service
constexpr Code FileUnreadable = 511;  // the local file or folder can't be read, for example on a damaged disk
constexpr Code MoveFailed = 514;      // a finished download can't be renamed to its final name
constexpr Code LoginNeeded = 516;     // there is no valid login, and the library couldn't log in by itself
constexpr Code UrlExpired = 521;      // the service no longer accepts the address of a transfer
constexpr Code UploadStopped = 522;   // the task was deleted before the upload was complete
constexpr Code NameTooLong = 527;
constexpr Code FamilyUnknown = 529;
constexpr Code GroupUnknown = 530;
constexpr Code NotInCloud = 531;
constexpr Code ListingStopped = 9152;  // a cloud folder wasn't listed to the end: its transfer has to pause or end
constexpr Code FileEmpty = 9153;
constexpr Code LocalFileMissing = 9508;
constexpr Code PreparationFailed = 9509;
constexpr Code RapidUpload = 9510;    // the service had the content already, so nothing had to be sent
constexpr Code NoRoomForFile = 9512;  // a download's local file can't be created or set to its length
constexpr Code DiskWriteFailed = 9513;
constexpr Code FileNameTooLong = 200001400;
constexpr Code LocalPathTooLong = 200003400;
constexpr Code UploadPathTooLong = 200003401;
constexpr Code ParentNameInvalid = 202250400;
constexpr Code ParentNotRepaired = 202250401;
constexpr Code ParentNameForbidden = 202259470;
constexpr Code FilesFailedUp = 300000001;
constexpr Code FilesFailedDown = 300000003;
constexpr Code FolderNotDownloaded = 300000004;
constexpr Code FolderNameTooLong = 300000005;
constexpr Code NoPermission = 300000008;  // the user may not read or write the local file or folder
constexpr Code LocalParentMissing = 300000009;
constexpr Code StaleParent = 300000011;

// Most of these codes come from the service.
constexpr Code BadRequest = 400;
constexpr Code UnknownToClassic = 9149;  // the classic API doesn't know the file, folder or upload
constexpr Code LoginEnded = 4006;
constexpr Code SomeLeftOut = 9424;
constexpr Code UnknownSpace = 2010001;
constexpr Code FolderNameRefused = 2010003;
constexpr Code UnknownFile = 2010105;
constexpr Code ParameterRefused = 4000002;
constexpr Code SafeBoxClosed = 4050009;
// The service doesn't know the folder, file or upload that the request named. If the request was to create
// something, the folder for it is missing.
constexpr Code ParentMissing = 4000010;
constexpr Code NothingToDownload = 4010316;
constexpr Code NameRefusedByDrive = 11000002;
// Has this meaning only after a request to start a batch task, in which the service itself works on many files.
// After other requests this number means that the login has ended.
constexpr Code TooManyBatchTasks = 11000005;
constexpr Code DriveChanged = 11000012;  // on the mounted drive; the host's page has to list the folder again
constexpr Code DriveSwitchedOff = 11020010;
constexpr Code TooDeep = 200000650;
constexpr Code NameInvalid = 200000400;
constexpr Code FolderNameForbidden = 200002400;
constexpr Code AccountForbidden = 200050407;
constexpr Code AccountFrozen = 200050432;
constexpr Code FileTooLarge = 208000516;
constexpr Code TooLargeForLowestVip = 2080005150;
constexpr Code TooLargeForHighestVip = 2080005153;
constexpr Code NoSpaceDetails = 1809099999;
constexpr Code FolderChanged = 1809010017;
constexpr Code OnlyPartDone = 1809011902;
constexpr Code BatchTasksFull = 1809011908;
constexpr Code NameTakenInGroup = 1909011500;
constexpr Code TooDeepInSpace = 1909011536;
constexpr Code SpaceIsGone = 1909011543;
constexpr Code NameRefusedByGroup = 1909011998;

}  // namespace result
