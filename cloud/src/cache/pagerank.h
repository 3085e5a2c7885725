#pragma once
// Where a task stands in the pages of a folder above it: what is under way first, then what waits, then what is held.
// Pure looks at the record.
#include "base/records/cloudfilebase.h"

namespace pages {

constexpr int Ranks = 6, Hidden = -1;
int rankOf(const CloudFileBase& child, bool isFolder);

// A folder that has failed stands for what failed below it; in uploads only one at the top does.
bool hidesFailed(const CloudFileBase& folder, bool isAtTop);

bool isActiveUpload(const CloudFileBase& task);
bool isActiveDownload(const CloudFileBase& task);
// What counts against the number of files that may be on their way up.
bool countsForUploadLimit(const CloudFileBase& task, bool isFolder);
bool isOpenDownload(const CloudFileBase& task, bool isFolder);

}  // namespace pages
