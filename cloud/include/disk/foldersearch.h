#pragma once
// Searches the list of a folder at the service, the newest entries first. This finds what no single request finds: a
// file or folder by its name on the mounted drive, or one whose creation got no answer.
#include <functional>

#include "cache/taskstore.h"
#include "net/pds/cloudnetpdsbase.h"

using NodeTest = std::function<bool(const CloudFileBase&)>;
// Sets found to an entry that fits, if there is one. A code other than 0 means that the folder couldn't be searched.
using FolderSearch = std::function<qint64(const NodeTest& fits, CloudFileBasePtr& found)>;

// The search ends at entries that were last changed before `since` (in seconds since 1970; 0: searches all).
qint64 findInFolder(CloudNetPDSBase& client, int space, const QString& folder, qint64 since, const NodeTest& fits,
                    CloudFileBasePtr& found);

// Lists the target folder of an upload by `list`, which lists it as a whole. One list answers for all threads that were
// waiting when it began. Otherwise, after a cut or a kill, each upload would list thousands of files by itself.
qint64 listTogether(const QString& account, const CloudFileBase& upload,
                    const std::function<qint64(QVector<CloudFileBasePtr>&)>& list, QVector<CloudFileBasePtr>& nodes);

// Searches for what an earlier request of this task has created at the service, though its answer got lost
// (cache/sameness.h). What belongs to another upload task doesn't count. sid is empty if nothing is found. Otherwise
// the task's record gets the id, and the caller has to write its row.
// If a file was requested only seconds ago, or by a process that was killed seconds ago, the service may still create
// it. Then this waits and searches once more.
qint64 findOutcome(TaskStore& store, const CloudFileBasePtr& task, const QString& digest, const FolderSearch& search,
                   const std::function<bool()>& isStopped, QString& sid);

// Returns the uploads whose file may exist at the service, because it was requested before and the answer got lost.
// findOutcome() then has to look for each of them. The others can be requested at once. This searches each folder once
// for all its files; later calls list only what has come since. Like findOutcome(), it may have to wait and search once
// more. It ends early if the thread's Patience is over.
QVector<CloudFileBasePtr> mayHaveCome(CloudNetPDSBase& client, int space, const QVector<CloudFileBasePtr>& uploads);
