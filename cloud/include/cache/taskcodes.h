#pragma once
// Codes that decide what becomes of a task. Everybody who asks, asks here.
#include <QtGlobal>

namespace task {

enum Code : qint64 {
    Ok = 0,
    Failed = 1,
    ScanBrokenOff = 8,
    FileInUse = 30,
    StopRequested = 506,
    UploadStopped = 522,  // before its transfer: the task was deleted
    LocalFileMissing = 9508,
    PreparationFailed = 9509,
    RapidUpload = 9510,  // the service had the content
    DiskFull = 9513,
    ParentMissing = 4000010,  // or, of anything but a creation, perhaps only a forgotten upload
    ParentNotRepaired = 202250401,
    NameEmpty = 4000002,
    FolderNotDownloaded = 300000004,
    NoWritePermission = 300000008,
    LocalParentMissing = 300000009,
    FolderWithoutPath = 300000011,
};

// Whether the service has answered what it was asked. False: what the network, this machine or an ended login has to say.
bool isOfService(qint64 code);

// The service will give the same answer again: the task isn't tried again by itself.
bool isFinalCodeGroup1(int code);
bool isFinalCodeGroup2(int code);
bool isFinalCodeGroup3(int code);
bool isFinalOwnError(qint64 code);     // of the task itself
bool isFinalParentError(qint64 code);  // of the folder that it belongs to
bool isFinalUploadError(qint64 code);  // of a file that is about to go up

// 208000516 and 4010319 mean a file above the account's limit: the code that tells the limit of its VIP level. Levels
// without one have that of the lowest.
bool isOverSizeCode(qint64 code);
bool hasOverSizeCode(int vipLevel);
qint64 overSizeCode(int vipLevel);

}  // namespace task
