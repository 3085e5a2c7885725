#include "schedule/taskprocessthread.h"

int TaskProcessThread::handleTask(QSharedPointer<CloudFileBase>) { return 1; }
bool TaskProcessThread::canRunTask(QSharedPointer<CloudFileBase>, int&) { return false; }
TaskProcessThread::CanRun TaskProcessThread::mayRun(const QSharedPointer<CloudFileBase>&, int&) { return {}; }
bool TaskProcessThread::isFinalCodeGroup1(int) { return false; }
bool TaskProcessThread::isFinalCodeGroup2(int) { return false; }
bool TaskProcessThread::isFinalCodeGroup3(int) { return false; }
void TaskProcessThread::markDownloadFinished(QSharedPointer<CloudFileBase>, bool) {}
void TaskProcessThread::markTaskFailed(QSharedPointer<CloudFileBase>, qint64, bool) {}
void TaskProcessThread::markChildUploadsFailed(QSharedPointer<CloudFileBase>, qint64) {}
bool TaskProcessThread::isUploadDeleted(QSharedPointer<CloudFileBase>) { return false; }
bool TaskProcessThread::isUploadStopped(QSharedPointer<CloudFileBase>) { return false; }
QString TaskProcessThread::uploadRootKey(const QSharedPointer<CloudFileBase>&) { return {}; }
bool TaskProcessThread::isSmallUploadTask(const QSharedPointer<CloudFileBase>&) { return false; }
