#pragma once
// Decides where a task stands in the transfer lists and their pages. These functions only look at the record.
#include <tuple>

#include "base/api.h"
#include "base/records/cloudfolder.h"

namespace pages {

// ---- below a folder: running tasks first, then waiting ones, then paused and failed ones ----

constexpr int Ranks = 6, Hidden = -1;
int rankOf(const CloudFileBase& child, bool isFolder);

// Returns whether lists leave out the failed tasks in this folder, because the folder itself has failed. In an upload,
// only top folders hide them.
bool hidesFailed(const CloudFileBase& folder, bool isAtTop);

// ---- at the top ----

constexpr int MostFrontMounted = 10;  // how many running files come first in the mounted drive's list

struct Progress {
    qint64 current = 0, total = 0;
    qint64 left() const { return total > current ? total - current : 0; }
};
CLOUD_API Progress progressOf(const CloudFileBase& task);

// Tells which of the user's lists show a task, and what it adds to the sums of a list (TaskBook::TopSums).
struct Standing {
    int accountId = 0;
    bool isShown = false;  // in the list of unfinished uploads or downloads
    bool isEnded = false;  // in the list of finished tasks; a folder can be in both lists
    bool isBusy = false, isPausing = false, canStart = false, canPause = false;
    int limited = 0;  // files that count for the limit of uploads (base/limits.h)
    qint64 total = 0, left = 0;
    auto all() const {
        return std::tie(accountId, isShown, isEnded, isBusy, isPausing, canStart, canPause, limited, total, left);
    }
};
CLOUD_API Standing standingOf(const CloudFileBase& task, const CloudFolder* folder = nullptr,
                              bool isPausingBelow = false);
// For a failed folder of the mounted drive: lists show it, so that the user can start or stop it.
Standing standingOfFailed(const CloudFileBase& folder);

bool isInFinishList(const CloudFileBase& task, const CloudFolder* folder);
// Return whether the task counts for the limit of an account's uploads or downloads (base/limits.h).
bool countsForUploadLimit(const CloudFileBase& task, bool isFolder);
bool isOpenDownload(const CloudFileBase& task, bool isFolder);

}  // namespace pages
