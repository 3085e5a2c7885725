#pragma once
// Stores what a request or a transfer has learnt about a task: first in the task's record, then in its row, all fields
// in one write. A revoked run may do this, too, because what the service has told stays true.
#include "base/records/cloudfile.h"
#include "cache/remotefile.h"
#include "cache/taskstore.h"
#include "net/pds/uploadtasks.h"

enum class RowWrite { Later, AtOnce };

// Changes only the record, and returns the fields that the caller still has to write to the row.
TaskRows::Due putFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts);
void keepFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts,
               RowWrite write = RowWrite::Later);

// Called when an upload's target folder has vanished at the service. If that folder has a task of its own, the upload
// waits until this task has made it again.
void queueFolderAbove(TaskStore& store, const CloudFileBasePtr& task);

// Stores in the file's task when its local folder was created, or the id of its memory card. Tasks of the folders above
// get their own time or id, but only if they have none yet. So if the user copies the file to another card, the folders
// still count as those of the first card.
// isAsRequested: the file still has the size and date of the request. Otherwise nothing is stored on a memory card,
// because it may be another one.
void noteFolder(TaskStore& store, CloudFile& upload, bool isAsRequested);
// Like same::isOfOtherFolder(). But rows of older versions name no memory card. For a file with such a row, this
// compares the card that a folder above it has stored.
bool isOfOtherFolder(const TaskStore& store, const CloudFile& upload, const FileStamp& now);

// ---- Requests whose answer may get lost
// If the service knows a file's content, the request for its upload creates the file at once. If the answer gets lost,
// the file is found by its digest. So keepAnnounced() stores the digests of new files in the tasks' rows before the
// request is sent. It returns the lsids of new files for which hasChangedSinceRequest() is true. Don't request
// these yet.
QStringList keepAnnounced(TaskStore& store, const QHash<QString, AnnouncedUpload>& uploads);
// Called when the service has refused the request: then it has created no file.
void forgetAnnounced(TaskStore& store, const CloudFileBasePtr& task);
// Returns whether the local file has changed since an older request, which may have created a file at the service. On
// the disk, PdsUpload first searches for that file by the old digest, and replaces it instead of creating a second one.
bool hasChangedSinceRequest(const CloudFile& file, const FileStamp& now);
// Returns whether the file or folder `sid` belongs to another upload task. A task that searches the service for its own
// file or folder may find that one, too.
bool isOfOtherUpload(TaskStore& store, const QString& sid, const CloudFileBase& task);
