#pragma once
// What the confirmed parts of an upload are of: the local file as it was when the upload was announced.
//
// An upload that was begun goes on only with that file. Size and time in whole seconds aren't enough to know
// it again: a program that saves twice within a second would get a file at the service that is half old, half
// new. So the file's whole stamp is kept with the task. While parts are sent, and once more when the last of
// them is confirmed, UploaderManager compares it too.
#include "base/api.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"

// Into the record; CloudDiskDb::localStamp stores it.
CLOUD_API void keepUploadSource(CloudFile& task, const FileStamp& stamp);
// False also for a task without a stamp, as older versions left them.
CLOUD_API bool isUploadSource(const CloudFile& task, const FileStamp& stamp);
