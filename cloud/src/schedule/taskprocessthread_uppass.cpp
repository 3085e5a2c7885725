#include "schedule/taskprocessthread.h"

void TaskProcessThread::upHandle() {}
void TaskProcessThread::excUpHandle(QSharedPointer<CloudFileBase>) {}
void TaskProcessThread::uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>&) {}
void TaskProcessThread::handleUploadBatchFileUrlsResp(qint64, QVector<QSharedPointer<CloudFileBase>>&, QVector<QSharedPointer<CloudFileBase>>&, QVector<QSharedPointer<CloudFileBase>>&) {}
