/*
 * Keeps one object of each task set for the whole process, and ties the sets of running transfers
 * to the task book: removing an id there also finishes its pausing.
 */
#include "cache/taskidsets.h"

#include "cache/clouddiskcache.h"

// These objects are never destroyed: threads may use them until the process ends.
UploadingTaskCache* UploadingTaskCache::instance() {
    static auto* const only = new UploadingTaskCache;
    return only;
}
DownloadingTaskCache* DownloadingTaskCache::instance() {
    static auto* const only = new DownloadingTaskCache;
    return only;
}
UploadLimitFailTaskCache* UploadLimitFailTaskCache::instance() {
    static auto* const only = new UploadLimitFailTaskCache;
    return only;
}

void UploadingTaskCache::remove(const QString& lsid) {
    // The id leaves the set before the book finishes the pausing.
    TaskIdSet::remove(lsid);
    CloudDiskCache::instance()->book().finishPausing(lsid);
}
void DownloadingTaskCache::remove(const QString& lsid) {
    TaskIdSet::remove(lsid);
    CloudDiskCache::instance()->book().finishPausing(lsid);
}
