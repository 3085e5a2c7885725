#pragma once
// What a request or a transfer has found out about a task, into the record that the cache has. Its row follows in
// one write. A revoked run may do this, too: what the service gave stays true.
#include <QPair>
#include <QVariant>
#include <QVector>

#include "base/records/cloudfile.h"
#include "cache/taskrows.h"
#include "db/clouddiskdb.h"

using TaskFacts = QVector<QPair<CloudDiskDb::Field, QVariant>>;
enum class RowWrite { Later, AtOnce };

// Only into the record; what its row needs for that.
TaskRows::Due putFacts(const CloudFileBasePtr& task, const TaskFacts& facts);
void keepFacts(const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write = RowWrite::Later);
// What a request said of a new file (hash and local stamp), when no answer came: the file may have been made.
void keepUnheard(const QSharedPointer<CloudFile>& file, const CloudFile& asked);
