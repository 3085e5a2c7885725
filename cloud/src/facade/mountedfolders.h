#pragma once
// What lies in the folders of the mounted drive's transfers gets its tasks here, a folder at a time. That it has is noted
// in the folder's own row, together with theirs: whoever finds one without that note, after a kill or a failed listing,
// goes through it again.
#include <functional>

#include "base/records/cloudfolder.h"
#include "base/results.h"
#include "cache/taskbook.h"

struct Session;

namespace mounted {

using Tasks = QVector<CloudFileBasePtr>;

struct Walk {
    Era era;
    std::function<void(const Tasks&)> added;           // new tasks that are ready
    std::shared_ptr<const Session> session = nullptr;  // held as long as tasks are made
};

constexpr int TooManyDownloads = result::ListFull;
bool haveTooManyDownloads();  // then no more are made

// With all below. The first failure is the result; what is beside it goes on. Who is about to leave doesn't wait for it: the
// rest comes after his next login, which is no failure.
qint64 goThrough(const QSharedPointer<CloudFolder>& folder, const Walk& walk);
// The newest task of an upload that is asked for, or null. A folder's may be over, while files in it still go up.
CloudFileBasePtr uploadLike(const CloudFileBase& asked);
// What is asked for once more while it is on its way goes on, and a folder is looked through again: it brings what is
// there by now. False: it is over, with all that was in it.
bool goOnWithKnown(const CloudFileBasePtr& known, const Walk& walk, qint64& code);
Tasks withAllBelow(const CloudFileBasePtr& top);  // but what was stopped
// Those that nobody has gone through to the end.
void goThroughRest(const Walk& uploads, const Walk& downloads);

}  // namespace mounted
