#pragma once
// A second database of transfer tasks, with columns for what the PDS API tells of a file, and with a history of played
// videos. Only hosts use it. The library just creates the file at a login, because hosts expect it then.
//
// Any thread may call any member. A member runs its statements at once, but waits while another thread's transaction is
// open. No member throws: a failure gives false, -1, 0 or an empty result, and a line in the log.
#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "core/singleton.h"
#include "db/diskstorebase.h"

class CLOUD_API CloudDiskPDSDb : public DiskStoreBase, public Singleton<CloudDiskPDSDb> {
    friend class Singleton<CloudDiskPDSDb>;

public:
    // The columns of a task that callers can change. The numbers differ from those of CloudDiskDb::Field.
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

    // Members without a comment do the same as the members of the same name in CloudDiskDb.

    // Adds a row for the task and returns the row's id, or -1. With lookFirst it first looks for a row with the same
    // account, pid, netCatalogType and name. If there is one, it returns the id of that row and adds none.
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

    void tableAndField(int field, QString& column);  // stores the column's name in `column`, or "" if there is none
};
extern template class Singleton<CloudDiskPDSDb>;
