#include "schedule/taskprocessthread.h"

int TaskProcessThread::upload(QSharedPointer<CloudFileBase>) { return 1; }
void TaskProcessThread::afterUploadComplete(QSharedPointer<CloudFileBase>, qint64, bool, std::function<bool(QString, QString, int)>) {}
