/*
 * Gives an empty list for every query, by number or by text, and sorts nothing, so callers see no
 * transfers through these methods.
 */
#include "facade/iclouddiskbase.h"

QVector<int> ICloudDiskBase::uploadListNew(int, int, bool) { return {}; }
QVector<int> ICloudDiskBase::downloadListNew(int, int, bool) { return {}; }
QVector<QString> ICloudDiskBase::uploadListNew(int, const QString&, bool) { return {}; }
QVector<QString> ICloudDiskBase::downloadListNew(int, const QString&, bool) { return {}; }
QVector<int> ICloudDiskBase::finishedListNew(int, int, bool) { return {}; }
QVector<QString> ICloudDiskBase::finishedListNew(int, const QString&, bool) { return {}; }
QVector<int> ICloudDiskBase::mountUploadList(int, bool) { return {}; }
QVector<int> ICloudDiskBase::mountDownloadList(int, bool) { return {}; }
QVector<int> ICloudDiskBase::mountFinishedList(int, bool) { return {}; }
void ICloudDiskBase::mountTransferListSort(QVector<int>&) {}
// All three vectors keep their content and order, and nothing moves from one to another.
void ICloudDiskBase::transferListSortMergeMount(QVector<QString>&, QVector<int>&, QVector<QString>&, bool) {}
QVector<QString> ICloudDiskBase::finishedListMergeMount(int) { return {}; }
// Null for every id, so the result has to be tested before it is used.
QSharedPointer<CloudFileBase> ICloudDiskBase::at(int) { return {}; }
void ICloudDiskBase::transferListSort(QVector<int>&, bool) {}
