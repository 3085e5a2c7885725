#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/cache.h"
#include "disk/clouddiskmanager.h"
#include "facade/iclouddiskbase.h"
#include "pages/messages.h"
#include "schedule/taskqueuemanager.h"

int ICloudDiskBase::openFile(int userId, CloudH5DownloadRequest& request, bool isMount) {
    if (userId == -1 || pages::isOfAnother(userId, m_userId) || getCurrentAccount().isEmpty()) {
        CLOUD_LOG(level::critical) << " parameter is eror,userId = " << userId << ", name = " << request.name;
        return 1;
    }
    const int result = isMount ? mountOpenFileById(userId, request) : openFileById(userId, request);
    if (result != 0)
        CLOUD_LOG(level::critical) << " openFile return failure,userId = " << userId << ", name = " << request.name
                                   << ", err = " << result;
    return result;
}

int ICloudDiskBase::openFileById(int userId, CloudH5DownloadRequest& request) {
    if (userId == -1 || getCurrentAccount().isEmpty()) {
        CLOUD_LOG(level::critical) << " parameter is error. id is invalid";
        return 1;
    }
    forgetDownloadsThatEnded();
    const QString dir = CloudDiskManager::instance()->defaultFileStorageDir();
    if (dir.isEmpty()) {
        CLOUD_LOG(level::critical) << "  name = " << request.name << ", storage folder get failure, path is empty";
        return 1;
    }
    if (request.type != CloudH5DownloadRequest::File) return 0;  // only files are opened
    TaskQueueManager::instance()->setClearDown(false);
    const Era era = cache().book().era(Direction::Down);
    QVector<FilePtr> nodes;
    genDownNode(request, userId, -1, {}, nodes);
    for (FilePtr& node : nodes) {
        node->setdownRootDir(dir);
        const int code = addDownload(node, true, request.openMode, era);
        if (code != 0) {
            CLOUD_LOG(level::critical) << "  name = " << node->getname() << ", path = " << dir
                                       << ", doAddDownloadBase return failure, err = " << code;
            return code;
        }
        if (cache().at(node->getlsid())) rememberDownloads({node});  // else it was there already
    }
    return 0;
}

void ICloudDiskBase::notifyOpenFile(int openMode, QString localPath) {
    if (openMode == 1) ExecNotify(NotifyGeneral, EventOpenFile, &localPath);
    if (openMode == 2) ExecNotify(NotifyGeneral, EventOpenFileSecondWay, &localPath);
}

// Not every list tells a file's digest.
static bool differ(const QString& digest, const QString& other) {
    return !digest.isEmpty() && !other.isEmpty() && digest.compare(other, Qt::CaseInsensitive) != 0;
}

int ICloudDiskBase::openLocalExistFile(QSharedPointer<CloudFile> task, const QString& path) {
    enum { Opened = 0, NothingToDo = 1, NoFile = -2, NoAccount = -3, NoMatch = -5 };
    const int openMode = task ? task->openMode.loadAcquire() : 0;
    if (path.isEmpty() || (openMode != 1 && openMode != 2)) return NothingToDo;
    if (!QFileInfo(path).isFile()) return NoFile;
    if (task->accountId == -1) return NoAccount;
    const auto known = cache().findCacheByPath(task->accountId, path, task->getseqNo()).dynamicCast<CloudFile>();
    // It may have changed at the service since, and the request knows it as it is there now.
    const bool isSame = known && known->status == STATUS_DOWN_FINISH && known->getsid() == task->getsid() &&
                        known->getrevisionId() == task->getrevisionId() && !differ(known->getMD5(), task->getMD5()) &&
                        getFileSize(path) == task->size;
    if (!isSame) return NoMatch;
    notifyOpenFile(openMode, path);
    return Opened;
}
