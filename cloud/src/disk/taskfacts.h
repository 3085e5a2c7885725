#pragma once
// What a request or a transfer has found out about a task, into the record that the cache has. Its row follows in
// one write. A revoked run may do this, too: what the service gave stays true.
#include <QHash>
#include <QPair>
#include <QVariant>
#include <QVector>

#include "base/records/cloudfile.h"
#include "cache/taskrows.h"
#include "db/clouddiskdb.h"
#include "platform/filetruth.h"

using TaskFacts = QVector<QPair<CloudDiskDb::Field, QVariant>>;
enum class RowWrite { Later, AtOnce };

// Only into the record; what its row needs for that.
TaskRows::Due putFacts(const CloudFileBasePtr& task, const TaskFacts& facts);
void keepFacts(const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write = RowWrite::Later);
// ---- New files that may be at the service although nobody has heard of it
// A request for an upload makes the file at once if the service knows its content. When no answer comes, what the request
// said (hash and local stamp) is kept with the task.
void keepUnheard(const QSharedPointer<CloudFile>& file, const CloudFile& asked);
// The same before a request, by local id, as the process may end before its answer. What is below the upload's own folder
// needs no hash to be known again.
void keepAnnounced(const QHash<QString, QString>& hashes);
// Whether it may have been made of another content than the local file has now. Without a hash: whether the file has
// changed since its task was made.
bool mayBeUnheard(const CloudFile& file, const FileStamp& now);
// The folder above was made by the same upload, so nothing is in it that this upload hasn't put there.
bool isBelowOwnFolder(const CloudFileBase& task);
// What has the name that was asked for may also have been made by another upload, of another local file or folder.
bool isOfOtherUpload(const QString& sid, const CloudFileBase& task);
