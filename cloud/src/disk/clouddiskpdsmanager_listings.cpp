#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::refreshDirInfo(int, Files&) { return 1; }
qint64 CloudDiskPDSManager::refreshGeneralDir(QSharedPointer<CloudFolder>, Files&) { return 1; }
qint64 CloudDiskPDSManager::refreshGeneralDirPart(QSharedPointer<CloudFolder>, CloudContentReqBase&, Files&) { return 1; }
qint64 CloudDiskPDSManager::refreshDirGroupOrFamily(QSharedPointer<CloudFolder>, Files&) { return 1; }
qint64 CloudDiskPDSManager::fetchFileList(QSharedPointer<CloudFolder>, Files&, CloudContentReqBase&) { return 1; }
qint64 CloudDiskPDSManager::requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int&) { return 1; }
