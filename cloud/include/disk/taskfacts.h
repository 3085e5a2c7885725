#pragma once
// What a request or a transfer has found out about a task, into the record that its store has. Its row follows in
// one write. A revoked run may do this, too: what the service gave stays true.
#include <QPair>
#include <QVariant>
#include <QVector>

#include "base/records/cloudfile.h"
#include "cache/taskstore.h"
#include "net/pds/uploadtasks.h"

using TaskFacts = QVector<QPair<CloudDiskDb::Field, QVariant>>;
enum class RowWrite { Later, AtOnce };

// Only into the record; what its row needs for that.
TaskRows::Due putFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts);
void keepFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts,
               RowWrite write = RowWrite::Later);

// The folder that an upload was to go to is gone at the service: that is made anew, if it belongs to the same upload, and the
// task waits for it.
void makeAnewAbove(TaskStore& store, const CloudFileBasePtr& task);

// Notes in which local folder a file is that goes up. The row of that folder's own task may lack it, from an older version: then
// it is noted there, too. Else a folder made anew would count as the same, and what lies in it as something else.
void noteFolder(TaskStore& store, CloudFile& upload);

// ---- New files that may be at the service although nobody has heard of it
// A request for an upload makes the file at once if the service knows its content. What the request says is kept with the
// task before it goes out, as its answer may get lost, or this process end. keepAnnounced() returns those, by lsid, that
// must not be asked for yet: they may have been made already, of another content.
QStringList keepAnnounced(TaskStore& store, const QHash<QString, AnnouncedUpload>& uploads);
void forgetAnnounced(TaskStore& store, const CloudFileBasePtr& task);  // it was refused
// Whether it may have been made of another content than the local file has now.
bool mayBeUnheard(const CloudFile& file, const FileStamp& now);
// Two uploads may make things of one name: each has its own, and two uploads of one folder into one would leave each file
// there twice.
bool isOfOtherUpload(TaskStore& store, const QString& sid, const CloudFileBase& task);
