#pragma once
// Scans folder tasks of the disk and the mounted drive, and makes a task for each file and folder in them. A file that
// was downloaded before is downloaded again if it has changed at the service.
//
// The caller gets `scan` from TaskBook::beginScan(), and passes the result to TaskBook::endScan(). `scan` is null if
// the host itself calls downloadDir() or uploadCreateDirEx().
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
    PdsDisk& disk;  // lists the folders of downloads by the PDS API
    Links links;    // whether uploads follow links
    // What happens if a folder below the scanned one can't be listed (a download skips one that was just deleted):
    // - True: the host is told, and the scan goes on. But a download's scan ends if the other folders would fail, too.
    // - False: the host isn't told. A download's scan ends, but an upload's scan goes on.
    bool failsApart = false;
    // Gets the new tasks. It is called on several threads, and uploads may have no row yet.
    std::function<void(const TaskBook::Tasks&)> found = {};
};

// These return 0, ScanBrokenOff if the rest has to be scanned later, or why the whole folder has failed. If a single
// file can't be transferred, only its own task fails.
qint64 scanUpload(const ScanRules& rules, const CloudFileBasePtr& folder, const TaskScanPtr& scan);
// The same for `folder`, which is the top folder `root` or lies below it. The new tasks copy the members of `origin`.
qint64 scanUpload(const ScanRules& rules, const CloudFileBasePtr& root, const CloudFileBasePtr& folder,
                  const upload::Origin& origin, const TaskScanPtr& scan);
qint64 scanDownload(const ScanRules& rules, const QSharedPointer<CloudFolder>& folder, const TaskScanPtr& scan);
