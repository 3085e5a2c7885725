#pragma once
// The store of transfer tasks of the newer service, in a file of its own, with a play history. The host uses
// it; the library itself only sees to it that it exists.
//
// Any thread may call any member. Each runs its statements at once; while another thread's transaction is
// open, it waits. Nothing throws: failures are false, -1, 0 or an empty result, with a line in the log.
#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "core/singleton.h"
#include "db/diskstorebase.h"

class CLOUD_API CloudDiskPDSDb : public DiskStoreBase, public Singleton<CloudDiskPDSDb> {
    friend class Singleton<CloudDiskPDSDb>;

public:
    // The columns of a task that callers can change, by number. Not those of CloudDiskDb.
    enum Field {
        fileName,
        contentHash,
        contentHashAlgorithm,
        uploadId,
        fileId,
        parentFileId,
        localPath,
        size,
        type,
        rapidUpload,
        crc64Hash,
        partNumber,
        partSize,
        uploadUrl,
        downloadUrl,
        createTime,
        expiration,
        etag,
        parallelHashCtxH,
        parallelHashCtxPartOffset,
        exist,
    };

    // These members mean what their namesakes of CloudDiskDb mean.

    // The row's id, or -1. With lookFirst a task of the same account, parent, kind of catalogue and name
    // stays as it is and gives its own id.
    int add(CloudFileBasePtr task, bool lookFirst);
    bool modify(int id, int field, const QVariant& value);
    bool modifyStatus(int id, int status);
    bool del(int id);
    QVector<CloudFileBasePtr> getDownUpTaskList(int accountId);  // newest first
    QSharedPointer<CloudFolder> getFolderByLocalePath(const QString& path, const QString& batch);
    int getChildFileUnFinishTaskNum(const QString& batch);

protected:
    CloudDiskPDSDb();
    virtual ~CloudDiskPDSDb() = default;

    void tableAndField(int field, QString& column);  // empty for a number that is no Field
};
