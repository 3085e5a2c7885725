#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::UploadcreateDir(QSharedPointer<CloudFolder>, bool) { return 1; }
qint64 CloudDiskPDSManager::recreateUploadFolderForMissingParent(QSharedPointer<CloudFolder>) { return 1; }
qint64 CloudDiskPDSManager::createVideoCapDir(QString, QString&) { return 1; }
bool CloudDiskPDSManager::getVideoCapUpload() { return false; }
void CloudDiskPDSManager::resetVideoCapUpload() {}
bool CloudDiskPDSManager::getVideoCapUploadErr() { return false; }
void CloudDiskPDSManager::resetVideoCapUploadErr() {}
