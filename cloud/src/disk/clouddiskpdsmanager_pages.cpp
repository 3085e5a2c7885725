#include "disk/clouddiskpdsmanager.h"

qint64 CloudDiskPDSManager::h5DeleteContentsAsync(const batchTrashData&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5RestoreContentsAsync(const batchTrashData&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5BatchDelete(const batchTrashData&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5RecyclebinClear(const batchTrashData&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetFileVerInfo(const CloudContentReqBase&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5MgtFileVer(const CloudContentReqBase&) { return 1; }
qint64 CloudDiskPDSManager::h5TransferContentsAsync(const H5TransferContentsPDSParam&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetVideoData(const H5VideoDataParam&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetIndividualContent(const IndividualContent&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetDownloadUrl(const CloudH5DownloadRequest&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5QueryTaskAsync(const InAsyncTaskPDSParam&, OutAsyncTaskPDSParam&) { return 1; }
qint64 CloudDiskPDSManager::h5MoveContentsAsync(const H5MoveContentsParam&, QString&) { return 1; }
int CloudDiskPDSManager::onH5GetPersonalDisk(const QString&, const QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetRoutePolicy(const QString&, QVector<RouterAddr>&, QString&) { return 1; }
qint64 CloudDiskPDSManager::h5GetUserStatus(const QString&, QString, int&, int&, int&) { return 1; }
int CloudDiskPDSManager::onH5GetAIMouseWhiteListStatus(const QString&, const QString&, int&) { return 1; }
qint64 CloudDiskPDSManager::logout(const QString&) { return 1; }
void CloudDiskPDSManager::deleteNetLoginAccount(const QString&) {}
qint64 CloudDiskPDSManager::passthrough(QString, const QString&, const QString&, QString&, bool, bool) { return 1; }
qint64 CloudDiskPDSManager::albumpassthrough(QString, const QString&, const QString&, QString&, bool, bool) { return 1; }
qint64 CloudDiskPDSManager::passthrough(const QString&, const QString&, QString&, bool, bool) { return 1; }
int CloudDiskPDSManager::getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase>, QString&) { return 1; }
