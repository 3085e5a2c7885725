#pragma once
// The disk manager of the mounted drive: transfers files, makes folders, lists them and does what the host's pages
// request. disk/pdsdisk.h has what it shares with the personal disk's manager.
//
// Each function works on the caller's thread and returns a code, 0 for success. A transfer needs the task's run. The
// library's workers take it before the call and end it afterwards. For a host, the function does both.
#include <functional>

#include "base/api.h"
#include "base/records/spaces.h"
#include "cache/taskrun.h"
#include "core/singleton.h"
#include "disk/pdsdisk.h"
#include "net/pds/uploadtasks.h"

class MountUpload;

class CLOUD_API CloudMountPDSManager : public Singleton<CloudMountPDSManager>, public PdsDisk {
    friend class Singleton<CloudMountPDSManager>;

public:
    // ---- transfers ----
    // If the task is paused meanwhile, uploadEx() and download() return StopRequested to a worker of the library, but 0
    // to a host. The same goes for a stopped download. If the user has stopped an upload, the result is UploadStopped.
    qint64 uploadEx(int id);
    // Prepares uploads of small files. Then uploadEx() goes on with those that have got an address
    // (isTransferUrlFromBatchCreateItf). The caller has the runs. Returns a code for each file. If the service is slow,
    // there are fewer codes than files: the last files aren't prepared, and the caller leaves them to other threads.
    QVector<qint64> beginUploads(const QVector<TaskRunPtr>& runs);
    // `progress` is never called: the task's record shows the progress.
    qint64 download(int id, std::function<void(unsigned int, unsigned int)> progress);
    qint64 UploadcreateDir(QSharedPointer<CloudFolder> folder);
    // Doesn't tell the service, which has no request that cancels an upload.
    qint64 deleteUploadTask(int id, bool removeTask, bool deleteRecord);

    // ---- the drive itself ----
    qint64 getMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 createMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 getContentHashAlgorithm(const QString& account, const QString& userId, QString& hashName);

    // ---- requests of the host's pages ----
    // To delete, restore and clear, use these. The functions of PdsDisk for that return 1 on this drive.
    qint64 h5MountBatchTrash(const batchTrashData& request, QString& taskId);
    qint64 h5MountBatchRestore(const batchTrashData& request, QString& taskId);
    qint64 h5MountBatchDelete(const batchTrashData& request, QString& taskId);
    qint64 h5MountRecyclebinClear(const batchTrashData& request, QString& taskId);
    qint64 h5MountMoveContentsAsync(const batchTrashData& request, QString& taskId, OutAsyncTaskPDSParam& answer);
    qint64 h5MountFileGetTask(const InAsyncTaskPDSParam& request, OutAsyncTaskPDSParam& answer);
    qint64 h5MgtFileVer(const CloudContentReqBase& request) override;

protected:
    CloudMountPDSManager() = default;
    virtual ~CloudMountPDSManager() = default;

private:
    Client getCloudNetEx(QSharedPointer<CloudFileBase> task, qint64& code, int businessType) override;
    Client makeClient(const QString& account, int businessType, const QString& sessionId) override;
    TaskStore& store() const override;

    using Transfer = std::function<qint64(const TaskRunPtr&, const QSharedPointer<CloudFile>&, bool isOurs)>;
    qint64 transfer(int id, const Transfer& work);
    qint64 upload(int id, const AnnouncedUpload& announced, qint64 (MountUpload::*step)());
    QHash<QString, AnnouncedUpload> announce(const QVector<TaskRunPtr>& runs);
};
extern template class Singleton<CloudMountPDSManager>;
