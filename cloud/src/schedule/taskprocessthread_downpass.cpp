#include "schedule/taskprocessthread.h"

void TaskProcessThread::downHandle() {}
void TaskProcessThread::downloadBatchFiles(QVector<QSharedPointer<CloudFileBase>>) {}
void TaskProcessThread::handleDownloadBatchFileUrlsResp(qint64, QVector<QSharedPointer<CloudFileBase>>&, QVector<QSharedPointer<CloudFileBase>>&, QVector<QSharedPointer<CloudFileBase>>&) {}
void TaskProcessThread::excDownHandle(QSharedPointer<CloudFileBase>) {}
