#include "schedule/taskprocessthread.h"

void TaskProcessThread::nonUpDownHandle() {}
