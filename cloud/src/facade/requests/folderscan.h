#pragma once
// Looks into the folder tasks of both drives: what lies in one gets its task here, and what has one already comes or goes as
// it is by now. Who has begun a scan (TaskBook::beginScan) calls this and ends it with the code; a host that scans by itself
// has none.
#include <functional>

#include "cache/taskcodes.h"
#include "cache/taskstore.h"
#include "platform/directory.h"

class PdsDisk;
namespace upload {
struct Origin;
}

struct ScanRules {  // what differs between the drives
    TaskStore& tasks;
    PdsDisk& disk;  // lists what comes down
    Links links;    // of what goes up
    // A folder in it that can't be listed has failed by itself, and the rest goes on. Else the scan ends with its code.
    bool failsApart = false;
    std::function<void(const TaskBook::Tasks&)> found = {};  // new tasks, on several threads; some have no row yet
};

// ScanBrokenOff: it goes on later. Else a code means the folder as a whole: what can't be transferred in it fails by itself.
qint64 scanUpload(const ScanRules& rules, const CloudFileBasePtr& folder, const TaskScanPtr& scan);
// The same of one folder in it, or with another origin than its own: for hosts that scan by themselves.
qint64 scanUpload(const ScanRules& rules, const CloudFileBasePtr& root, const CloudFileBasePtr& folder,
                  const upload::Origin& origin, const TaskScanPtr& scan);
qint64 scanDownload(const ScanRules& rules, const QSharedPointer<CloudFolder>& folder, const TaskScanPtr& scan);
