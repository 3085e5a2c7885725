#include "cache/clouddiskcache.h"

void CloudDiskCache::updateDownloadStatus(QSharedPointer<CloudFileBase>) {}
void CloudDiskCache::updateUploadStatus(QSharedPointer<CloudFileBase>) {}
void CloudDiskCache::setUpdateStatusTimeout(const QString&, unsigned int, std::function<void()>) {}
void CloudDiskCache::clearUpdateStatusTimeout(const QString&) {}
void CloudDiskCache::calcuSizeRecurce(QSharedPointer<CloudFileBase>, qint64&, qint64&) const {}
qint64 CloudDiskCache::calcuCurrentSizeRecurce(QSharedPointer<CloudFileBase>) const { return 1; }
qint64 CloudDiskCache::calcuUploadFinishSizeRecurce(QSharedPointer<CloudFileBase>) const { return 1; }
