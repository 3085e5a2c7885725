#pragma once
// A short name for the task queue manager, for sources that use it often.
#include "schedule/taskqueuemanager.h"

inline TaskQueueManager& queues() { return *TaskQueueManager::instance(); }
