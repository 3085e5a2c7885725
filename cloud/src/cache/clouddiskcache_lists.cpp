#include "cache/clouddiskcache.h"

QVector<int> CloudDiskCache::uploadList(int, bool, bool) const { return {}; }
QVector<int> CloudDiskCache::downloadList(int) const { return {}; }
int CloudDiskCache::downloadNumber() const { return 1; }
QVector<int> CloudDiskCache::finishList(int) const { return {}; }
QVector<int> CloudDiskCache::finishListClear(int) const { return {}; }
bool CloudDiskCache::delDirNode(int) const { return false; }
bool CloudDiskCache::isInDowning(QSharedPointer<CloudFileBase>) const { return false; }
int CloudDiskCache::activeUploadFileCountForLimit(int) const { return 1; }
QVector<int> CloudDiskCache::uploadListNew(int, int) const { return {}; }
QVector<QString> CloudDiskCache::uploadListNew(int, const QString&) const { return {}; }
QVector<int> CloudDiskCache::downloadListNew(int, int) const { return {}; }
QVector<QString> CloudDiskCache::downloadListNew(int, const QString&) const { return {}; }
QVector<int> CloudDiskCache::finishListNew(int, int) const { return {}; }
QVector<QString> CloudDiskCache::finishListNew(int, const QString&) const { return {}; }
QVector<QString> CloudDiskCache::uploadListPageNew(int, const QString&, int, int, int&) { return {}; }
QVector<QString> CloudDiskCache::downloadListPageNew(int, const QString&, int, int, int&) { return {}; }
