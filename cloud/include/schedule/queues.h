#pragma once
// The short word for the one manager of the queues, for sources that speak with it in every other line.
#include "schedule/taskqueuemanager.h"

inline TaskQueueManager& queues() { return *TaskQueueManager::instance(); }
