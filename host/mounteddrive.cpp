#include "host/mounteddrive.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "account/accountmanager.h"
#include "facade/iclouddisk.h"
#include "host/failure.h"
#include "host/login.h"
#include "mount/cloudmountpdsmanager.h"
#include "net/mount/cloudmountpdsnet.h"

MountedDrive::MountedDrive() {
    CloudMountPDSManager& manager = *CloudMountPDSManager::instance();
    MountDiskBaseInfo drive;
    qint64 code = manager.getMountDisk({}, drive);
    if (code == CloudMountPDSNet::NotYetCreated) code = manager.createMountDisk({}, drive);
    require(code, "The mounted drive");
}

QSharedPointer<CloudNetPDSBase> MountedDrive::client() const { return mountClient(); }

qint64 MountedDrive::startMove(const QString& id, const QString& folderId, QString& taskId) const {
    const QJsonObject body{{"fileIds", QJsonArray{id}}, {"toParentFileId", folderId}};
    OutAsyncTaskPDSParam unused;
    return client()->mountBatchMove({currentAccount(), QJsonDocument(body).toJson(QJsonDocument::Compact), {}, {}, 0},
                                    taskId, unused);
}
qint64 MountedDrive::startTrash(const batchTrashData& request, QString& taskId) const {
    return client()->mountBatchTrash(request, taskId);
}
qint64 MountedDrive::startCopy(const H5TransferContentsPDSParam& request, QString& taskId) const {
    return CloudMountPDSManager::instance()->h5TransferContentsAsync(request, taskId);
}
qint64 MountedDrive::lookAfter(const QString& taskId, OutAsyncTaskPDSParam& task) const {
    return client()->mountFileGetTask({PersonalSpace, {}, taskId, {}}, task);
}

int MountedDrive::upload(QVector<QString>& paths, const Item& folder) const {
    QVector<QString> refused;
    return ICloudDisk::instance()->h5MountUploadEx(folder->getsid(), AccountManager::instance()->getCurrentUserID(),
                                                   paths, refused, businessType, 0, {}, {}, 0, newBatch(), {}, {});
}

int MountedDrive::download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const {
    return ICloudDisk::instance()->mountDownloadEx(requests, AccountManager::instance()->getCurrentUserID(), folder,
                                                   newBatch());
}
