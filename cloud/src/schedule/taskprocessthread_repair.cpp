#include <QFileInfo>
#include <QThread>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "net/businesstype.h"
#include "net/netclient.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"

// Files can wait for an upload folder that nobody makes at the service, because its task is missing. The functions here
// make such a folder. They go down to it from the top folder, and make each folder on the way that is missing, too.

namespace {

using FolderPtr = QSharedPointer<CloudFolder>;

constexpr int PauseAfterCreationMs = 1000;

// Returns the path with single "/" as separators, except for the two that begin a network path. If the path begins with
// "/", it may be a Linux path: there "\" and spaces at the end belong to names, so they stay.
QString normalizeLocalPath(QString path) {
    if (!path.startsWith('/')) path = path.trimmed().replace('\\', '/');
    const bool isOnNetwork = path.startsWith("//") && path.length() > 2;
    while (path.contains("//")) path.replace("//", "/");
    if (isOnNetwork) path.prepend('/');
    while (path.length() > 1 && path.endsWith('/')) path.chop(1);
    return path;
}

bool isPathUnderRoot(const QString& path, const QString& root) {
    if (path.isEmpty() || root.isEmpty()) return false;
    return path == root || path.startsWith(root.endsWith('/') ? root : root + '/');
}

bool isUploadRootCandidate(const FilePtr& folder, const BlockData& block) {
    return folder && folder->getsourceLsid().isEmpty() && folder->operType == OperUpload &&
           folder->status != STATUS_UP_STOP && (block.seqNo.isEmpty() || folder->getseqNo() == block.seqNo) &&
           isPathUnderRoot(block.folderPath, normalizeLocalPath(folder->getlocalPath()));
}

FolderPtr findUploadRoot(const BlockData& block) {
    if (const FilePtr parent = cache().at(block.plsid)) {
        const auto root = cache().getCloudFolderByLsid(TaskProcessThread::uploadRootKey(parent));
        if (isUploadRootCandidate(root, block)) return root;
    }
    FolderPtr deepest;
    for (const FolderPtr& root : cache().statsRootFolders()) {
        if (!isUploadRootCandidate(root, block)) continue;
        if (!deepest ||
            normalizeLocalPath(root->getlocalPath()).length() > normalizeLocalPath(deepest->getlocalPath()).length())
            deepest = root;
    }
    return deepest;
}

// Returns whether the row belongs to an upload folder directly in `above`.
bool isOfPlace(const CloudFolder& row, const CloudFolder& above, const CloudFolder& root) {
    return row.id != -1 && row.nodeType == NodeFolder && row.operType == OperUpload &&
           row.accountId == root.accountId && row.businessType == root.businessType && row.getpsid() == above.getsid();
}

// Returns the task of the folder with this path, or null. If the task is only in the database, adds it to the book.
FolderPtr findLevel(const QString& path, const FolderPtr& above, const FolderPtr& root, Era era) {
    const auto known = cache().book().byPath(root->accountId, path, root->getseqNo()).dynamicCast<CloudFolder>();
    if (known && known->operType == OperUpload && known->getsourceLsid() == root->getlsid()) return known;
    const FolderPtr row = CloudDiskDb::instance()->getFolderByLocalePath(path, root->getseqNo());
    const bool isOurs = isOfPlace(*row, *above, *root) && row->getseqNo() == root->getseqNo() &&
                        row->getplsid() == above->getlsid() && !cache().at(row->getlsid());
    if (!isOurs) return {};
    row->setsourceLsid(root->getlsid());
    row->showInFinishList = 0;
    if (!row->getsid().isEmpty())
        row->status = STATUS_UP_FINISH;
    else
        row->status = STATUS_UP_WAIT;
    if (!cache().addCache(row, era)) return {};
    cache().rows().now({{row, {CloudDiskDb::sourceLsid, CloudDiskDb::showInFinishList, CloudDiskDb::status}}});
    if (!row->getsid().isEmpty()) {
        cache().book().folderExists(row->getlsid(), row->getsid());
        CLOUD_LOG(level::critical) << "recover upload folder sid from existing task| lsid=" << row->getlsid()
                                   << "| path=" << path << "| sid=" << row->getsid() << "| psid=" << row->getpsid();
    }
    return row;
}

// If an earlier upload has made this folder, takes the folder's id from the table of deleted tasks. Otherwise a second
// folder could be made, with a number in its name.
bool recallFolder(const FolderPtr& level, const FolderPtr& above, const FolderPtr& root) {
    const FolderPtr row = CloudDiskDb::instance()->getFolderByDelHistoryLocalePath(level->getlocalPath());
    // Uploads to families and groups need the folder's path at the service, too. Without it they would fail.
    const bool hasPath = !row->getserverFilePath().isEmpty() || !isSharedSpace(root->businessType);
    if (row->getsid().isEmpty() || !hasPath || !isOfPlace(*row, *above, *root)) return false;
    level->setsid(row->getsid());
    level->setserverFilePath(row->getserverFilePath());
    cache().rows().now({{level, {CloudDiskDb::sid, CloudDiskDb::serverFilePath}}});
    return true;
}

// Returns why the missing folder of a parked task can't be made, or 0 if it can.
qint64 lossOf(const CloudFileBase& task) {
    const QString folder = TaskProcessThread::parentLocalPath(task.getlocalPath());
    if (!QFileInfo(folder).isDir()) return task::LocalFileMissing;
    return findUploadRoot({folder, task.getseqNo(), task.getplsid()}) ? task::Ok : task::ParentNotRepaired;
}

}  // namespace

// keys: parked tasks that wait for the same folder, although no task will make it. Asks runBlockRepairPass() to make
// the folder. If that is impossible, the waiting tasks fail.
void TaskProcessThread::settleOrphans(const QVector<QString>& keys) {
    const FilePtr first = cache().at(keys.first());
    const qint64 code = first ? lossOf(*first) : task::Ok;
    if (first && code == task::Ok) requestBlockFolderRepair(first, nullptr);
    for (const QString& key : keys)
        if (const TaskRunPtr run = code == task::Ok ? nullptr : TaskRun::take(key)) run->end(code);
}

void TaskProcessThread::runBlockRepairPass() {
    for (const TaskBook::Keys& orphans : cache().book().lookAfterParked()) settleOrphans(orphans);
    for (const BlockData& block : queues().takeBlockRepairRequests()) {
        // This drops the remaining requests. A later pass makes them again if files still wait for these folders.
        if (isStopRequested() || queues().isClearUp()) return;
        generateFolderTask(block.folderPath, block.seqNo, block.plsid);
    }
}

void TaskProcessThread::generateFolderTask(QString blockLocalPath, QString seqNo, QString parentLsid) {
    blockLocalPath = normalizeLocalPath(blockLocalPath);
    // A logout ends this era, so the next account gets none of these folders.
    const Era era = cache().book().era(Direction::Up);
    const FolderPtr root = findUploadRoot({blockLocalPath, seqNo, parentLsid});
    if (!root) {
        CLOUD_LOG(level::critical) << "skip invalid block folder path, no upload root| blockLocalPath="
                                   << blockLocalPath << "| blockSeqNo=" << seqNo << "| blockParentLsid=" << parentLsid;
        return;
    }
    const QString rootPath = normalizeLocalPath(root->getlocalPath());
    if (root->getsid().isEmpty()) {
        CLOUD_LOG(level::critical) << "skip block folder path, root sid empty| rootLsid=" << root->getlsid()
                                   << "| rootPath=" << rootPath << "| blockLocalPath=" << blockLocalPath;
        return;  // the top folder has to be made first; a later pass tries again
    }
    QString path = rootPath;
    FolderPtr above = root;
    for (const QString& name : blockLocalPath.mid(rootPath.length()).split('/', Qt::SkipEmptyParts)) {
        if (isStopRequested() || queues().isClearUp()) return;
        path += '/' + name;
        FolderPtr level = findLevel(path, above, root, era);
        if (!level) {
            // The waiting files have parentLsid as the key of their folder. So the folder's new task must get this key.
            const bool isBlock = path == blockLocalPath && !parentLsid.isEmpty();
            const QString parentPath = above->getserverFilePath().isEmpty()
                                           ? above->getserverParentPath() + '/' + above->getsid()
                                           : above->getserverFilePath();
            level = cache()
                        .makeBlockUploadNode(above->id, isBlock ? parentLsid : newTaskLsid(), above->getlsid(), path,
                                             above->getsid(), root->businessType, root->getseqNo(), parentPath,
                                             root->getbusinessRootSid(), root->getlsid(), era)
                        .dynamicCast<CloudFolder>();
            if (level && recallFolder(level, above, root))
                createCloudDirThenUpload(level);  // made earlier: ends its task, queues its contents
        }
        if (!level) {
            CLOUD_LOG(level::critical) << "skip block folder path, local folder missing| relativePath=" << path
                                       << "| blockLocalPath=" << blockLocalPath << "| rootLsid=" << root->getlsid();
            return;
        }
        if (level->getsid().isEmpty()) {
            const int code = createCloudDirThenUpload(level);
            if (code != 0) return;  // for example paused or failed, or another loop is making the folder
            NetClient::pause(PauseAfterCreationMs);
        }
        above = level;
    }
}

bool TaskProcessThread::requestBlockFolderRepair(QSharedPointer<CloudFileBase> task, const char* reason) {
    if (!task || !task->getpsid().isEmpty()) return false;
    const QString folder = parentLocalPath(task->getlocalPath());
    if (folder.isEmpty()) return false;
    queues().addBlockRepairRequest({folder, task->getseqNo(), task->getplsid()});
    CLOUD_LOG(level::critical) << (reason ? reason : "add task to m_blockFolders")
                               << ", threadId:" << quintptr(QThread::currentThreadId()) << " | state = " << task->status
                               << " | name = " << task->getname() << " | localPath = " << task->getlocalPath()
                               << " | blockLocalPath = " << folder << " | psid = " << task->getpsid();
    return true;
}

QString TaskProcessThread::parentLocalPath(const QString& path) {
    const QString own = normalizeLocalPath(path);
    const int end = own.lastIndexOf('/');
    return end < 0 ? QString() : normalizeLocalPath(own.left(end));
}
