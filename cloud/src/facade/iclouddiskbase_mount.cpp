#include "facade/iclouddiskbase.h"

int ICloudDiskBase::h5MountUploadEx(const QString&, int, const QVector<QString>&, QVector<QString>&, int, int, const QString&, const QString&, int, const QString&, const QString&, const QString&) { return 1; }
int ICloudDiskBase::mountUpload(const QString&, const QVector<QString>&, QVector<QString>&, const QString&, int, int, const QString&, const QString&, const QString&, int, const QString&) { return 1; }
int ICloudDiskBase::mountDownloadEx(const QVector<CloudH5DownloadRequest>&, int, const QString&, const QString&) { return 1; }
int ICloudDiskBase::genMountDownNode(CloudH5DownloadRequest&, int, int, const QString&, QVector<QSharedPointer<CloudFileBase>>&, const QString&) { return 1; }
int ICloudDiskBase::mountDoAddDownloadBase(QSharedPointer<CloudFileBase>, const QString&, const QString&, int) { return 1; }
int ICloudDiskBase::mountAddDownloadFolder(QSharedPointer<CloudFolder>, const QString&, const QString&) { return 1; }
int ICloudDiskBase::pushH5MountLoadCurrentPage(int) { return 1; }
int ICloudDiskBase::pushH5MountToastCurrentPage(int) { return 1; }
int ICloudDiskBase::mountOpenFileById(int, CloudH5DownloadRequest&) { return 1; }
int ICloudDiskBase::mountDeleteUploadTask(const QVector<int>&) { return 1; }
int ICloudDiskBase::mountUploadCreateDirEx(int, QString, QString, const QString&, QVector<QString>&, const QString&, int, int, const QString&, const QString&, const QString&, int, const QString&) { return 1; }
void ICloudDiskBase::mountAddToUploadQueue(const QVector<int>&) {}
void ICloudDiskBase::mountAddToUploadQueue(const QVector<QSharedPointer<CloudFileBase>>&) {}
void ICloudDiskBase::mountAddToDownQueue(const QVector<int>&) {}
bool ICloudDiskBase::mountIsUploading(int) { return false; }
bool ICloudDiskBase::mountIsDownloading(int) { return false; }
