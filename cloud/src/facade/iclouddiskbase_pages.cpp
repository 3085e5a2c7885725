#include "facade/iclouddiskbase.h"

int ICloudDiskBase::h5GetServerFolders(QString, int, QJsonValue&, std::function<int(int, QString&)>) { return 1; }
qint64 ICloudDiskBase::requestListPage2(const H5fileListParam&) { return 1; }
int ICloudDiskBase::requestMumberPage(const H5fileListParam&) { return 1; }
qint64 ICloudDiskBase::onH5GetDownloadUrl(const CloudH5DownloadRequest&) { return 1; }
void ICloudDiskBase::setDefaultDownloadDir(QString) {}
QString ICloudDiskBase::getDefaultDownloadDir() { return {}; }
int ICloudDiskBase::h5GetSafeBoxEncryptPwd(const QString&, QString&, int, QString) { return 1; }
int ICloudDiskBase::h5GetCloudDynamicEncryptPwd(const QString&, QString&, int) { return 1; }
int ICloudDiskBase::h5GetZvbEncryptPwd(const QString&, QString&) { return 1; }
int ICloudDiskBase::h5GetCloudDynamicAuthentication(const QString&, QString&) { return 1; }
int ICloudDiskBase::h5GetAccountLoginInfo(const QString&, QString&, qint64&) { return 1; }
int ICloudDiskBase::h5SetSafeBoxSession(const QString&, const QString&, const QString&, qint64) { return 1; }
int ICloudDiskBase::h5GetCloudDynmiacMd5Encrypt(const QString&, QString&, int) { return 1; }
int ICloudDiskBase::isSupportSim(const QString&) { return 1; }
int ICloudDiskBase::h5AesEncrypt(const QString&, QString&, const QByteArray&, const QByteArray&) { return 1; }
qint64 ICloudDiskBase::doRequestListPage(const H5fileListParam&) { return 1; }
qint64 ICloudDiskBase::requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int&, QString&) { return 1; }
void ICloudDiskBase::responseList(QList<QSharedPointer<CloudFileBase>>&, int, int, int, QString, QString) {}
void ICloudDiskBase::responseFail(int, int, int, QString) {}
int ICloudDiskBase::doRquesListMember(const H5fileListParam&) { return 1; }
qint64 ICloudDiskBase::getDownloadUrl(const CloudH5DownloadRequest&) { return 1; }
int ICloudDiskBase::deleteUploadTask(const QVector<int>&) { return 1; }
