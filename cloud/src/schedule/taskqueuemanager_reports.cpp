#include "schedule/taskqueuemanager.h"

void TaskQueueManager::scheduleReportPdsUploadComplete(QSharedPointer<CloudFileBase>, QSharedPointer<CloudNetPDSBase>, CloudNetUploadPDSResponse&, const QMap<QString, QString>&) {}
void TaskQueueManager::preBatchUploadComplete(std::vector<UploadCompletePtr>&) {}
void TaskQueueManager::scheduleBatchUploadComplete(UploadCompleteBatch) {}
void TaskQueueManager::handleBatchUploadComplete(UploadCompleteBatch) {}
