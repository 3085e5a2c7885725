#pragma once
// What the transfer list's rows, totals and buttons ask of a task. All are pure looks at its record and at the task book; a
// null record gives false or 0.
#include "../pages/transferlists.h"
#include "cache/pagerank.h"
#include "cache/taskbook.h"

namespace listedtasks {

using FilePtr = QSharedPointer<CloudFileBase>;

using pages::UploadList, pages::DownloadList, pages::FinishedList;

// A task as a list names it: "mount-" and a number for one of the mounted drive, else a row's id or an lsid.
struct ListedTask {
    FilePtr record;
    bool isMounted = false;
};
ListedTask findListed(const QString& listId);
QString mountedListId(int id);

using pages::Progress;
inline Progress progressOf(const FilePtr& task) { return pages::progressOf(*task); }

bool isRunning(int status);  // an upload whose bytes are on their way, or are there
bool isUploadInFlight(const FilePtr& task);
bool holdsPausedUpload(const FilePtr& task);
bool isUploadPausing(const FilePtr& task);
bool isUploadPausable(const FilePtr& task);
bool isSafeBox(const CloudFileBase& task);
// After a logout that was given up: what waits there goes on only when somebody starts it.
bool mustBeStarted(const TaskBook& book, Direction direction);

// Folders at the top that have ended, but not all of them well.
bool isSettledUploadFolder(const FilePtr& task);
bool isDownloadFolderComplete(const FilePtr& task);  // stopped, when everything had arrived
bool isDownloadFolderPartial(const FilePtr& task);
bool isUploadFolderPartial(const FilePtr& folder);

}  // namespace listedtasks
