#include "schedule/taskqueuemanager.h"

TaskQueueManager::TaskQueueManager()
    : m_normalDownloadPool(std::make_shared<TransferPool>(0, 5, 60000, "normalDownloadThread")),
      m_fastDownloadPool(std::make_shared<TransferPool>(0, 5, 60000, "fastDownloadThread")),
      m_normalUploadPool(std::make_shared<TransferPool>(0, 10, 60000, "normalUploadThread")),
      m_fastUploadPool(std::make_shared<TransferPool>(0, 10, 60000, "fastUploadThread")),
      m_collectorCompletePool(
          std::make_shared<TaskThreadPool<UploadCompletePtr>>(1, 1, 0, "collectorCompleteThread")),
      m_batchCompletePool(
          std::make_shared<TaskThreadPool<UploadCompleteBatch>>(0, 5, 60000, "batchCompleteThread")),
      m_genericTaskPool(std::make_shared<ThreadPool>(0, 10, 60000, "genericTaskThread")),
      m_genericNonUpDownPool(std::make_shared<ThreadPool>(0, 10, 60000, "genericNonUpDownThread")) {}
TaskQueueManager::~TaskQueueManager() = default;

void TaskQueueManager::pushUploadTask(const QString&) {}
void TaskQueueManager::pushUploadTasks(const QStringList&) {}
QString TaskQueueManager::takeUploadTask() { return {}; }
bool TaskQueueManager::isUploadQueueEmpty() const { return false; }
int TaskQueueManager::uploadQueueSize() const { return 1; }
void TaskQueueManager::pushDownloadTask(const QString&) {}
void TaskQueueManager::pushDownloadTasks(const QStringList&) {}
QString TaskQueueManager::takeDownloadTask() { return {}; }
bool TaskQueueManager::isDownloadQueueEmpty() const { return false; }
void TaskQueueManager::pushNonUpDownTask(const QString&) {}
void TaskQueueManager::pushNonUpDownTasks(const QStringList&) {}
void TaskQueueManager::enqueueNonUpDownFront(const QString&) {}
void TaskQueueManager::enqueueNonUpDownFront(const QStringList&) {}
QString TaskQueueManager::takeNonUpDownTask() { return {}; }
bool TaskQueueManager::isNonUpDownQueueEmpty() const { return false; }
bool TaskQueueManager::containsNonUpDownTask(const QString&) const { return false; }
void TaskQueueManager::removeNonUpDown(const QStringList&) {}
QString TaskQueueManager::takeScanTask() { return {}; }
bool TaskQueueManager::isScanQueueEmpty() const { return false; }
void TaskQueueManager::removeUploadsByIds(const QVector<int>&) {}
void TaskQueueManager::removeDownloadsByIds(const QVector<int>&) {}
void TaskQueueManager::removeNonUpDownByIds(const QVector<int>&) {}
void TaskQueueManager::removeScanTasksByIds(const QVector<int>&) {}
void TaskQueueManager::removeUp(const QStringList&) {}
void TaskQueueManager::removeDown(const QStringList&) {}
bool TaskQueueManager::isUploading(const QString&) const { return false; }
bool TaskQueueManager::isDownloading(const QString&) const { return false; }
bool TaskQueueManager::clearUploadPools() { return false; }
bool TaskQueueManager::clearDownloadPools() { return false; }
int TaskQueueManager::cancelAllUpWaitingTasks() { return 1; }
int TaskQueueManager::cancelAllDownWaitingTasks() { return 1; }
bool TaskQueueManager::hasOtherUploadActivity(const QString&) const { return false; }
bool TaskQueueManager::hasDownloadInFlight() const { return false; }
void TaskQueueManager::stopAllPools() {}
void TaskQueueManager::setClearUp(bool) {}
bool TaskQueueManager::isClearUp() const { return false; }
void TaskQueueManager::setPauseUploadAll(bool) {}
bool TaskQueueManager::isPauseUploadAll() const { return false; }
void TaskQueueManager::setClearDown(bool) {}
bool TaskQueueManager::isClearDown() const { return false; }
void TaskQueueManager::addStopUploadKey(const QString&) {}
QStringList TaskQueueManager::stopUploadKeys() const { return {}; }
void TaskQueueManager::clearStopUploadKeys() {}
void TaskQueueManager::addBlockRepairRequest(const BlockData&) {}
QVector<BlockData> TaskQueueManager::blockRepairRequests() const { return {}; }
void TaskQueueManager::clearBlockRepairRequests() {}
QVector<BlockData> TaskQueueManager::takeBlockRepairRequests() { return {}; }
void TaskQueueManager::addScanTask(const QString&) {}
bool TaskQueueManager::tryBeginScan(const QString&) { return false; }
void TaskQueueManager::finishScan(const QString&) {}
void TaskQueueManager::removeScanTasks(const QStringList&) {}
void TaskQueueManager::enqueueWaitDir(const QString&) {}
QStringList TaskQueueManager::waitDirChildren(const QString&) const { return {}; }
QStringList TaskQueueManager::waitDirParents() const { return {}; }
void TaskQueueManager::releaseWaitDir(const QString&) {}
void TaskQueueManager::releaseWaitDirs(const QStringList&) {}
bool TaskQueueManager::isWaitingForDir(const QString&) const { return false; }
int TaskQueueManager::uploadPoolSize(bool) const { return 1; }
int TaskQueueManager::downloadPoolSize(bool) const { return 1; }
int TaskQueueManager::uploadPoolWaiting(bool) const { return 1; }
int TaskQueueManager::downloadPoolWaiting(bool) const { return 1; }
int TaskQueueManager::uploadPoolRunning(bool) const { return 1; }
int TaskQueueManager::downloadPoolRunning(bool) const { return 1; }
int TaskQueueManager::uploadPoolActive(bool) const { return 1; }
int TaskQueueManager::waitingUploads() const { return 1; }
int TaskQueueManager::waitingDownloads() const { return 1; }
int TaskQueueManager::totalActiveUploads() const { return 1; }
int TaskQueueManager::runningDownloads() const { return 1; }
int TaskQueueManager::totalActiveDownloads() const { return 1; }
int TaskQueueManager::downloadGlobalLimit() const { return 1; }
bool TaskQueueManager::isLimitedTask(const QSharedPointer<CloudFileBase>&) { return false; }
int TaskQueueManager::downloadPoolLimitedRunning(bool) const { return 1; }
int TaskQueueManager::downloadPoolLimitedWaiting(bool) const { return 1; }
int TaskQueueManager::limitedRunningDownloads() const { return 1; }
int TaskQueueManager::limitedWaitingDownloads() const { return 1; }
int TaskQueueManager::limitedActiveDownloads() const { return 1; }
int TaskQueueManager::totalUploadSpeed() const { return 1; }
int TaskQueueManager::totalDownloadSpeed() const { return 1; }
void TaskQueueManager::setUploadPoolLimit(bool, int) {}
void TaskQueueManager::setDownloadPoolLimit(bool, int) {}
QString TaskQueueManager::describeUploadPool(bool, int) const { return {}; }
QString TaskQueueManager::firstUploadPoolTaskKey() const { return {}; }
QString TaskQueueManager::oldestQueuedUploadRoot() const { return {}; }
void TaskQueueManager::scheduleGenericTask(std::function<void()>, const QString&) {}
void TaskQueueManager::scheduleGenericNonUpDownTask(std::function<void()>, const QString&) {}
void TaskQueueManager::scheduleDownTask(QSharedPointer<CloudFileBase>, bool) {}
