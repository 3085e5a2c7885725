#include "schedule/taskprocessthread.h"

int TaskProcessThread::download(QSharedPointer<CloudFileBase>) { return 1; }
int TaskProcessThread::createLocalDir(QSharedPointer<CloudFileBase>) { return 1; }
