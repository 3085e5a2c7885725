#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::getBatchDownloadFileUrls(const Files&, Files&, Files&) { return 1; }
qint64 CloudDiskPDSManager::uploadBatchCreateFiles(Files&, Files&, Files&) { return 1; }
qint64 CloudDiskPDSManager::batchUploadComplete(Files&) { return 1; }
qint64 CloudDiskPDSManager::reportUploadComplete(QSharedPointer<CloudFileBase>, QSharedPointer<CloudNetPDSBase>, CloudNetUploadPDSResponse&, const QMap<QString, QString>&) { return 1; }
qint64 CloudDiskPDSManager::deleteUploadTask(int, bool, bool) { return 1; }
qint64 CloudDiskPDSManager::deleteUploadTask(QString, bool, bool) { return 1; }
qint64 CloudDiskPDSManager::queryCloudDetail(int, const QString&, const QString&, QMap<QString, QString>&) { return 1; }
qint64 CloudDiskPDSManager::uploadComplete(QSharedPointer<CloudNetPDSBase>&, CloudNetUploadPDSResponse&, const int&, const QMap<QString, QString>&) { return 1; }
