#pragma once
// Stores what a request or a transfer has learnt about a task: first in the task's record, then in its row, all fields
// in one write. A revoked run may do this, too, because what the service has told stays true.
#include <QPair>
#include <QVariant>
#include <QVector>

#include "base/records/cloudfile.h"
#include "cache/taskstore.h"
#include "net/pds/uploadtasks.h"

using TaskFacts = QVector<QPair<CloudDiskDb::Field, QVariant>>;
enum class RowWrite { Later, AtOnce };

// Changes only the record, and returns the fields that the caller still has to write to the row.
TaskRows::Due putFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts);
void keepFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts,
               RowWrite write = RowWrite::Later);

// Called when an upload's target folder has vanished at the service. If that folder belongs to the same upload, its own
// task makes it again. The upload waits for that.
void queueFolderAbove(TaskStore& store, const CloudFileBasePtr& task);

// Notes in a file's task when its local folder was created. If another folder has the same path later, this time tells
// them apart. If the folder's own task lacks this time, it gets it, too.
void noteFolder(TaskStore& store, CloudFile& upload);

// ---- Requests whose answer may get lost
// If the service knows a file's content, the request for its upload creates the file at once. If the answer gets lost,
// the file is found by its digest. So keepAnnounced() stores the digests in the tasks' rows before the request is sent.
// It returns the lsids of uploads that can't be requested yet: see mayBeUnheard().
QStringList keepAnnounced(TaskStore& store, const QHash<QString, AnnouncedUpload>& uploads);
// Called when the service has refused the request: then it has created no file.
void forgetAnnounced(TaskStore& store, const CloudFileBasePtr& task);
// Returns whether an older request may have created the file with content that the local file no longer has.
bool mayBeUnheard(const CloudFile& file, const FileStamp& now);
// Returns whether another upload task has this id at the service. Two uploads may create files or folders of the same
// name, and each task has to keep its own.
bool isOfOtherUpload(TaskStore& store, const QString& sid, const CloudFileBase& task);
