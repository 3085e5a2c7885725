/*
 * Fetches one page of a folder's list, unless the listing has to stop first.
 */
#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "sharedlisting.h"

qint64 CloudDiskPDSManager::refreshGeneralDirPart(QSharedPointer<CloudFolder> folder, CloudContentReqBase& request,
                                                  Files& nodes) {
    if (!folder) return net::Failed;
    if (mustStopListing(CloudDiskCache::instance()->book(), *folder)) return result::ListingStopped;
    Files page;
    const qint64 code = fetchFileList(folder, page, request);
    // Whatever the page holds is kept, even when the request fails.
    nodes += page;
    return code;
}
