#include "schedule/taskprocessthread.h"

int TaskProcessThread::createCloudDirThenUpload(QSharedPointer<CloudFileBase>) { return 1; }
int TaskProcessThread::createCloudDir(QSharedPointer<CloudFileBase>) { return 1; }
void TaskProcessThread::wakeUpWaitForCloudDirChildren(const QString&, bool) {}
