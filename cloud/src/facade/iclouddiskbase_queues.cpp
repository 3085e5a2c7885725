#include "facade/iclouddiskbase.h"

void ICloudDiskBase::addToUploadQueue(QSharedPointer<CloudFileBase>) {}
void ICloudDiskBase::addToUploadQueue(const QVector<QString>&) {}
void ICloudDiskBase::addToUploadQueue(const QVector<int>&) {}
void ICloudDiskBase::addToUploadQueue(const QVector<QSharedPointer<CloudFileBase>>&) {}
void ICloudDiskBase::addToDownQueue(const QVector<QString>&) {}
void ICloudDiskBase::addToDownQueue(const QVector<int>&) {}
void ICloudDiskBase::addToDownQueue(const QVector<QSharedPointer<CloudFileBase>>&) {}
bool ICloudDiskBase::isUploading(const QString&) { return false; }
bool ICloudDiskBase::isDownloading(const QString&) { return false; }
bool ICloudDiskBase::isNonUpDownRuning(const QString&) { return false; }
