#pragma once
// One file up or down, over the request layer and the transfer engine. What was moved before an interruption,
// a failure or the end of the process isn't moved again at the next call: the task database keeps how far it
// got.
//
// Both block their thread and run its event loop. They give the word for what was done, as the user reads it,
// and throw a Failure.
#include "host/personaldrive.h"
#include "host/progress.h"

// present: what has the file's name in the folder, if anything; the new bytes take its place.
QString uploadFile(const PersonalDrive& drive, const QString& path, const RemoteDrive::Item& folder,
                   const RemoteDrive::Item& present, Progress& progress);
// The old file at the path stays until every byte of the new one has arrived.
QString downloadFile(const RemoteDrive& drive, const RemoteDrive::Item& file, const QString& path,
                     Progress& progress);

// Whether a name is that of a download which isn't finished.
bool isPartialFile(const QString& name);

// ---- What both directions need

class CloudDiskDb;
CloudDiskDb& taskDatabase();  // open, or a Failure
// The same for the same transfer at every start of the program.
QString transferId(const QString& direction, const QString& localPath, const QString& remoteId);
// Whether the local file holds the remote one's bytes; reads it only when its size is right.
bool hasSameContent(const QString& path, const RemoteDrive::Item& file, Progress& progress);
// What a transfer ended with, as a request's result: some of their numbers mean different things.
qint64 requestResult(qint64 transferResult);
// Another try can help.
bool isWorthAnotherTry(qint64 result, int tries);
