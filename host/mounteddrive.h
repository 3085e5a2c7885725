#pragma once
// The account's mounted drive. The constructor creates it at the service if the account has none yet.
#include "host/personaldrive.h"

class MountedDrive : public PersonalDrive {
public:
    MountedDrive();

    bool canRename() const override { return false; }
    TaskKeeper::Kind keeper() const override { return TaskKeeper::Mounted; }
    int upload(QVector<QString>& paths, const Item& folder) const override;
    int download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const override;

private:
    QSharedPointer<CloudNetPDSBase> client() const override;
    qint64 startMove(const QString& id, const QString& folderId, QString& taskId) const override;
    qint64 startTrash(const batchTrashData& request, QString& taskId) const override;
    qint64 startCopy(const H5TransferContentsPDSParam& request, QString& taskId) const override;
    qint64 lookAfter(const QString& taskId, OutAsyncTaskPDSParam& task) const override;
};
