#pragma once
// Tells what the transfer lists have to know of a task for its row, for the totals and for the buttons.
#include "../pages/listrows.h"
#include "cache/pagerank.h"
#include "cache/taskbook.h"

namespace listedtasks {

using FilePtr = QSharedPointer<CloudFileBase>;

struct ListedTask {
    FilePtr record;
    bool isMounted = false;
};
// Lists name a task by its lsid or by the id of its row. For the mounted drive it's "mount-" and the id.
ListedTask findListed(const QString& listId);
QString mountedListId(int id);

using pages::Progress;
inline Progress progressOf(const FilePtr& task) { return pages::progressOf(*task); }

bool isRunning(int status);  // only for uploads: true if running or sent
bool isUploadInFlight(const FilePtr& task);
bool holdsPausedUpload(const FilePtr& task);
bool isUploadPausing(const FilePtr& task);
bool isUploadPausable(const FilePtr& task);
// True if this direction's gate has stayed shut, for example after a logout that has failed. Then waiting tasks don't
// go on by themselves: the user has to start or request a transfer, or log in.
bool mustBeStarted(const TaskBook& book, Direction direction);

// ---- folders that have ended ----
bool isSettledUploadFolder(const FilePtr& task);     // some files have failed, the others are over
bool isDownloadFolderComplete(const FilePtr& task);  // it was stopped when all its files had arrived
bool isDownloadFolderPartial(const FilePtr& task);   // it was stopped before all its files had arrived
bool isUploadFolderPartial(const FilePtr& folder);   // it was stopped before all its files were uploaded

}  // namespace listedtasks
