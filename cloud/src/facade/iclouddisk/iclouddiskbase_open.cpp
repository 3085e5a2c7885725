/*
 * Opens a file for a page, either by downloading it or by showing a copy that is already on the
 * local disk. openFile() looks up the session in the store of the right drive and passes the
 * request on to the method for that drive. openFileById() turns the request into nodes and adds a
 * download for each. openLocalExistFile() searches for an earlier copy and has notifyOpenFile()
 * tell the host its path; the result says whether that copy is current.
 */
#include "../pages/messages.h"
#include "../requests/downloadtasks.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "schedule/taskqueuemanager.h"

int ICloudDiskBase::openFile(int userId, CloudH5DownloadRequest& request, bool isMount) {
    const TaskStore& tasks = isMount ? static_cast<const TaskStore&>(*CloudMountCache::instance()) : cache();
    const auto session = sessionOf(userId, tasks);
    if (!session) return REFUSED(1) << " parameter is eror,userId = " << userId << ", name = " << request.name;
    const int result = isMount ? mountOpenFileById(userId, request) : openFileById(userId, request);
    if (result != 0)
        CLOUD_LOG(level::critical) << " openFile return failure,userId = " << userId << ", name = " << request.name
                                   << ", err = " << result;
    return result;
}

int ICloudDiskBase::openFileById(int userId, CloudH5DownloadRequest& request) {
    if (userId == -1 || getCurrentAccount().isEmpty()) return REFUSED(1) << " parameter is error. id is invalid";
    forgetDownloadsThatEnded();
    const QString dir = CloudDiskManager::instance()->defaultFileStorageDir();
    if (dir.isEmpty())
        return REFUSED(1) << "  name = " << request.name << ", storage folder get failure, path is empty";
    // Other requests count as done, not as errors. The checks above come first, so without a
    // storage folder they still give 1.
    if (request.type != CloudH5DownloadRequest::File) return 0;  // only files are opened
    TaskQueueManager::instance()->setClearDown(false);
    // Read once, before the nodes are made, so that addDownload() gets the same era for all of
    // them.
    const Era era = cache().book().era(Direction::Down);
    QVector<FilePtr> nodes;
    genDownNode(request, userId, -1, {}, nodes);
    for (FilePtr& node : nodes) {
        node->setdownRootDir(dir);
        const int code = addDownload(node, true, request.openMode, era);
        // The first failure ends the loop, but downloads added before it stay: if the second of
        // three nodes fails, the first is kept and the third isn't tried.
        if (code != 0)
            return REFUSED(code) << "  name = " << node->getname() << ", path = " << dir
                                 << ", doAddDownloadBase return failure, err = " << code;
        if (cache().at(node->getlsid())) rememberDownloads({node});  // else a local copy was opened, without a task
    }
    return 0;
}

// Modes other than 1 and 2 send nothing, which includes the negative ones that
// openLocalExistFile() sets. The host gets a pointer to this method's own copy of the path, which
// is valid only until the method returns.
void ICloudDiskBase::notifyOpenFile(int openMode, QString localPath) {
    if (openMode == 1) ExecNotify(NotifyGeneral, EventOpenFile, &localPath);
    if (openMode == 2) ExecNotify(NotifyGeneral, EventOpenFileSecondWay, &localPath);
}

// Returns other accounts' downloads that may have replaced this account's copy of the file, because they have the same
// local path. If findCopy() didn't know them, it would think that the user has edited the copy.
static QVector<FilePtr> ofOthersInPlaceOf(const CloudFile& asked, const QVector<FilePtr>& tasks) {
    QVector<FilePtr> others;
    for (const FilePtr& task : tasks) {
        if (task->status != STATUS_DOWN_FINISH || !same::isSameNode(*task, asked)) continue;
        // The search goes by path and not by file: whatever another account has downloaded to that
        // place counts, even if it is a different file.
        others += filtered(CloudDiskDb::instance()->getDownloadsAt(task->getlocalPath()),
                           [&asked](const FilePtr& other) { return other->accountId != asked.accountId; });
    }
    return others;
}

bool ICloudDiskBase::openLocalExistFile(CloudFile& task, const QString& dir) {
    const int openMode = task.openMode;
    if ((openMode != 1 && openMode != 2) || task.accountId == -1) return false;
    // Opened files of both drives lie in `dir`, so an earlier copy may belong to either drive.
    const auto tasks = cache().book().all() + CloudMountCache::instance()->book().all();
    const download::Copy copy = download::findCopy(dir, task, tasks + ofOthersInPlaceOf(task, tasks));
    if (copy.path.isEmpty()) return false;
    notifyOpenFile(openMode, copy.path);
    // The outdated copy has been shown, yet false is returned. The negated mode, for example -2
    // for 2, keeps notifyOpenFile() and the check at the top from opening the file a second time.
    if (!copy.isCurrent) task.openMode = -openMode;
    return copy.isCurrent;
}
