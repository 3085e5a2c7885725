#include "schedule/taskprocessthread.h"

void TaskProcessThread::runBlockRepairPass() {}
void TaskProcessThread::generateFolderTask(QString, QString, QString) {}
bool TaskProcessThread::requestBlockFolderRepair(QSharedPointer<CloudFileBase>, const char*) { return false; }
QString TaskProcessThread::parentLocalPath(const QString&) { return {}; }
