#include "schedule/taskprocessthread.h"

void TaskProcessThread::scanHandle() {}
