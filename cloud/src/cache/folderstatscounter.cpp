#include "cache/folderstatscounter.h"

void FolderStatsCounter::onTaskAdded(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::onTaskRemoved(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::onTaskStatusChanged(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::refreshFinishedSize(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::applySizeDelta(const QSharedPointer<CloudFileBase>&, qint64, qint64) {}
void FolderStatsCounter::retainStats(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::releaseStats(const QSharedPointer<CloudFileBase>&) {}
void FolderStatsCounter::aggregateAll() {}
void FolderStatsCounter::aggregateRoot(const QSharedPointer<CloudFolder>&) {}
void FolderStatsCounter::recountChildren(const QSharedPointer<CloudFolder>&) {}
int FolderStatsCounter::classifyStatus(int, qint64) { return 1; }
QSharedPointer<CloudFolder> FolderStatsCounter::rootFolderOf(const QSharedPointer<CloudFileBase>&) { return {}; }
void FolderStatsCounter::addToCounter(const QSharedPointer<CloudFolder>&, int, int) {}
qint64 FolderStatsCounter::taskFinishedBytes(const QSharedPointer<CloudFileBase>&) { return 1; }
bool FolderStatsCounter::isFileTask(const QSharedPointer<CloudFileBase>&) { return false; }
bool FolderStatsCounter::hasFixedTotalSize(const QSharedPointer<CloudFolder>&) { return false; }
bool FolderStatsCounter::isFinishedUploadRoot(const QSharedPointer<CloudFolder>&) { return false; }
