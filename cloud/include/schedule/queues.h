#pragma once
// A short name for the task queue manager.
#include "schedule/taskqueuemanager.h"

inline TaskQueueManager& queues() { return *TaskQueueManager::instance(); }
