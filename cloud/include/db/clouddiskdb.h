#pragma once
// The store of the disk client's transfer tasks and of what belongs to them: checkpoints of sliced transfers, the
// mounted drive's tasks and the history of deleted ones. It shares its file with the store of the classic tree.
//
// Any thread may call any member. Each runs its statements at once and returns when they are done; while another
// thread's transaction is open, it waits. Only the deferred writes run later. Nothing throws: failures are false,
// -1 or an empty result, with a line in the log.
#include <functional>

#include "base/db/dbbase.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/sliceinfo.h"
#include "core/singleton.h"

class CloudDiskDb : public DbBase, public Singleton<CloudDiskDb> {
    friend class Singleton<CloudDiskDb>;

public:
    // The columns of a task that callers can change, by number.
    enum Field {
        plsid = 1,
        sid,
        pid,
        psid,
        name,
        seqNo,
        nodeType,
        operType,
        h5CatalogType,
        netCatalogType,
        businessType,
        status,
        status2,
        businessRootSid,
        serverFilePath,
        serverParentPath,
        transferUrl,
        taskId,
        size,
        currentSize,
        localPath,
        localUpdateTime,
        MD5,
        taskStartTime,
        error,
        upSrvFilePath,
        scanFinished,
        sourceLsid,
        showInFinishList,
        thumbnailUrl,
        HASH,
        notifyFlag,
        sessionId,
    };

    // --- Tasks: writes -------------------------------------------------------------------------------------------

    // The row's id, or -1 when the task isn't stored. A task whose lsid is stored already stays as it is there.
    int add(CloudFileBasePtr task);

    // Changing tasks. A time is stored as seconds. False for a field that isn't one (nothing is written then) and
    // for a failed statement; a task that has no row is no failure.
    bool modifyStatus(int id, int status);
    bool modify(int id, int field, const QVariant& value);
    bool modify(const QString& lsid, int field, const QVariant& value);
    bool modify(const QString& lsid, const QVector<QPair<int, QVariant>>& values);
    bool modifyAll(const QVector<QString>& lsids, int field, const QVariant& value);
    bool modifyPidByPlsid(QVector<int>& ids, int pid);  // all of them or none
    // Writes what the record holds now into the row of its lsid.
    bool store(const CloudFileBase& task, const QVector<int>& fields);

    bool del(int id);
    bool del(const QString& lsid);

    // --- Tasks: reads --------------------------------------------------------------------------------------------

    // The account's tasks. The filter sees each record, without a lock, and drops it by answering false.
    using Filter = std::function<bool(CloudFileBasePtr)>;
    QVector<CloudFileBasePtr> getDownUpTaskList(int accountId, Filter filter, bool newestFirst);
    int getDownUpTaskCount(int accountId);

protected:
    CloudDiskDb();
    virtual ~CloudDiskDb();

    void tableAndField(int field, QString& column);  // empty for a number that is no Field
    static int checkNodetype(int oldCode);           // of the client's older versions
    static int checkOpertype(int oldCode);

private:
    bool change(const QString& lsid, const QVector<QPair<int, QVariant>>& values);
};
