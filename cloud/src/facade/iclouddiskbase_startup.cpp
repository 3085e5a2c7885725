/*
 * Starts uploads by lsid: the queue manager's flags for pausing and clearing go down before the
 * book starts the tasks.
 */
#include "cache/clouddiskcache.h"
#include "facade/iclouddiskbase.h"
#include "schedule/taskqueuemanager.h"

int ICloudDiskBase::startUpload(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::startUpload(const QVector<QString>& lsids, bool) {
    TaskQueueManager::instance()->setPauseUploadAll(false);
    TaskQueueManager::instance()->setClearUp(false);
    CloudDiskCache::instance()->book().start(lsids);
    return 0;
}
