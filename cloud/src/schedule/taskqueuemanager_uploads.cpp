#include "schedule/taskqueuemanager.h"

bool TaskQueueManager::scheduleUpTask(QSharedPointer<CloudFileBase>, bool) { return false; }
