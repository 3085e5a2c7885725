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

// A folder that the service only lists as a whole.
struct WholeFolder {
    QString account;
    const TaskBook& book;  // of the uploads to this folder
    std::function<qint64(QVector<CloudFileBasePtr>& nodes)> list;
    // Asks for one file of an earlier list, without listing the whole folder. Null: it may be gone.
    std::function<CloudFileBasePtr(const QString& sid)> look;
};
// Searches the target folder of an upload. One list answers for all uploads that were waiting when it began. But a file
// of an earlier list only counts as found if the service still has it.
qint64 findInFolder(const WholeFolder& folder, const CloudFileBase& upload, const NodeTest& fits,
                    CloudFileBasePtr& found);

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
