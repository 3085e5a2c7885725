#pragma once
// Where tasks stand in the transfer lists and their pages. Pure looks at the record.
#include <tuple>

#include "base/api.h"
#include "base/records/cloudfolder.h"

namespace pages {

// ---- below a folder: what is under way first, then what waits, then what is held ----

constexpr int Ranks = 6, Hidden = -1;
int rankOf(const CloudFileBase& child, bool isFolder);

// A folder that has failed stands for what failed below it; in uploads only one at the top does.
bool hidesFailed(const CloudFileBase& folder, bool isAtTop);

// ---- at the top ----

constexpr int MostFrontMounted = 10;  // of the mounted drive's files that run: they come first

struct Progress {
    qint64 current = 0, total = 0;
    qint64 left() const { return total > current ? total - current : 0; }
};
CLOUD_API Progress progressOf(const CloudFileBase& task);

// How a task at the top stands in its list, and what it adds to the list's buttons and sums.
struct Standing {
    int accountId = 0;
    bool isShown = false;  // in the list of its direction
    bool isEnded = false;  // among the finished ones; a folder can be both
    bool isBusy = false, isPausing = false, canStart = false, canPause = false;
    int limited = 0;  // files that count against the limit of uploads
    qint64 total = 0, left = 0;
    auto all() const {
        return std::tie(accountId, isShown, isEnded, isBusy, isPausing, canStart, canPause, limited, total, left);
    }
};
CLOUD_API Standing standingOf(const CloudFileBase& task, const CloudFolder* folder = nullptr,
                              bool isPausingBelow = false);
// A list of files shows no folders but those that have failed: somebody has to see them, to start or to stop them.
Standing standingOfFailed(const CloudFileBase& folder);

bool isInFinishList(const CloudFileBase& task, const CloudFolder* folder);
// What counts against the number of files that may be on their way up, and down.
bool countsForUploadLimit(const CloudFileBase& task, bool isFolder);
bool isOpenDownload(const CloudFileBase& task, bool isFolder);

}  // namespace pages
