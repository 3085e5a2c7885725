#pragma once
// The disk manager of the mounted drive: transfers its tasks, makes folders, lists them and does the pages' file
// operations. What it has in common with the personal disk's is in disk/pdsdisk.h.
//
// Each call works on the caller's thread and returns a code, 0 for success. A transfer needs its task's run: a loop has
// taken it and ends it; for a host, which has none, the call does both.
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
    // ---- transfers; UploadStopped when somebody has deleted the task. When he only holds it, that is no failure to a host: 0,
    // and the task tells. A loop gets StopRequested ----
    qint64 uploadEx(int id);
    // What it does before a file's bytes, for several small ones whose runs the caller has: with one write for their notes.
    // Their codes, but not of the last ones when the service is slow: they need not wait for it. Those that have an address
    // then (isTransferUrlFromBatchCreateItf) go on with uploadEx().
    QVector<qint64> beginUploads(const QVector<TaskRunPtr>& runs);
    qint64 download(int id, std::function<void(unsigned int, unsigned int)> progress);  // which stands in the task
    qint64 UploadcreateDir(QSharedPointer<CloudFolder> folder);
    // The service isn't asked: it has no request that takes back an upload.
    qint64 deleteUploadTask(int id, bool removeTask, bool deleteRecord);

    // ---- the drive itself ----
    qint64 getMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 createMountDisk(const QString& owner, MountDiskBaseInfo& info);
    qint64 getContentHashAlgorithm(const QString& account, const QString& userId, QString& hashName);

    // ---- what pages ask for; the forms without "Mount" are no requests of this drive and end with 1 ----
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
