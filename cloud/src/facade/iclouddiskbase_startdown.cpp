#include "cache/clouddiskcache.h"
#include "facade/iclouddiskbase.h"
#include "schedule/taskqueuemanager.h"

int ICloudDiskBase::startDown(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::startDown(const QVector<QString>& lsids, bool) {
    TaskQueueManager::instance()->setClearDown(false);
    CloudDiskCache::instance()->book().start(lsids);
    return 0;
}
int ICloudDiskBase::pauseDown(const QVector<int>&, bool) { return 1; }
int ICloudDiskBase::pauseDown(const QVector<QString>&, bool) { return 1; }
