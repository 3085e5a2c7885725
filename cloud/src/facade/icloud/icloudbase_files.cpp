// Makes nodes in the tree for files and folders that pages name by their sids, and opens files for the user.
#include "../pages/messages.h"
#include "../requests/downloadtasks.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "cache/taskcodes.h"
#include "classictree.h"
#include "disk/catalogtypes.h"
#include "facade/icloudbase.h"
#include "net/businesstype.h"

using classic::manager;
using classic::tree;

// ---- nodes for files and folders that a page names ----

static void set(const CloudFileBasePtr& node, CloudDb::Field field, const QVariant& value) {
    tree().modify(node->id, field, value, true, true, true);
}

// Called when the folder already has a node for what the request names. The request's values
// overwrite the stored ones, so the node keeps its id, which addDownVirtualNode() then hands out.
static void bringUpToDate(const CloudFileBasePtr& node, const CloudH5DownloadRequest& request) {
    set(node, CloudDb::name, request.name);
    // A request without a server path leaves the stored path as it is, while the name is
    // overwritten in any case.
    if (!request.serverFilePath.isEmpty()) set(node, CloudDb::serverFilePath, request.serverFilePath);
    if (node->nodeType != NodeFile) return;
    set(node, CloudDb::MD5, request.MD5);
    set(node, CloudDb::size, request.size);
}

// A result of 0 doesn't promise a node. If recordOf() makes no record of the request, `id` stays
// NoNode, and openFile() and downloadEx() pass that on to the lookup by id.
int ICloudBase::addDownVirtualNode(CloudH5DownloadRequest& request, QSharedPointer<CloudFolder> virtualFolder,
                                   int& id) {
    // openFile() relies on this check: it passes null if it has no user id or finds no folder for
    // the user.
    if (!virtualFolder) return 1;
    id = NoNode;
    const FilePtr node = download::recordOf(request);
    if (!node) return 0;
    node->type = getCloudFileBaseType(request.contentType, request.businessType, node->nodeType == NodeFile);
    if (request.businessRootSid.isEmpty()) {  // an earlier request may have named the family or group
        const FilePtr told = tree().atBySid(request.sid, virtualFolder->id, true, CloudDb::sid, false);
        // The root sid is taken over only within the same business type. This comes before
        // childLike(), so that the search and a newly added node both use the completed record.
        if (told && told->businessType == node->businessType) node->setbusinessRootSid(told->getbusinessRootSid());
    }
    if (const FilePtr known = tree().childLike(*node, virtualFolder->id)) {
        bringUpToDate(known, request);
        id = known->id;
        return 0;
    }
    node->pid = virtualFolder->id.loadAcquire();
    if (tree().add(node, true, false) != 0) return task::DiskFull;
    id = node->id;
    return 0;
}

// Returns the id of the new node, so a failure is NoNode and not an error code.
int ICloudBase::addVirtualFolder(int accountId, const QString& psid, int businessType, int catalogKind,
                                 const QString& serverFilePath, const QString& businessRootSid, const QString& seqNo) {
    const auto above = tree().getVirtualListFolder(accountId);
    if (!above)
        return REFUSED(NoNode) << " psid = " << psid << ", accId = " << accountId
                               << ", folder virtual was got failure.";
    const auto folder = QSharedPointer<CloudFolder>::create();
    // The caller gives no name, so the sid serves as one.
    folder->setname(psid);
    folder->setsid(psid);
    folder->pid = above->id.loadAcquire();
    folder->businessType = businessType;
    folder->type = getCloudFileBaseType(catalogKind, businessType, false);
    folder->setserverFilePath(serverFilePath);
    folder->setbusinessRootSid(businessRootSid);
    folder->setseqNo(seqNo);
    // This is only logged: the folder is added without a root sid all the same.
    if (businessType == GroupSpace && businessRootSid.isEmpty())
        CLOUD_LOG(level::warning) << "h5 request cloudID != cache cloudID, request cloudID =  cache cloudID = ";
    if (tree().add(folder, true, false) == 0) return folder->id;
    CLOUD_LOG(level::critical) << " psid = " << psid << ", accId = " << accountId << ", Cache added failure.";
    return NoNode;
}

// ---- opening files ----

int ICloudBase::openFile(int userId, CloudH5DownloadRequest& request) {
    awaitLists();
    const auto folder = userId == NoNode ? nullptr : tree().getVirtualListFolder(userId);
    int id = NoNode;
    // An openMode of 1 in the request becomes flag = true, then mode 2 in openFileById(), and ends
    // as EventOpenFileSecondWay. Any other value becomes mode 1 and ends as EventOpenFile.
    const int code = addDownVirtualNode(request, folder, id) ? 1 : openFileById(id, request.openMode == 1);
    if (code != 0)
        CLOUD_LOG(level::critical) << " openFile return failure, userId = " << userId << ", name = " << request.name
                                   << ", err = " << code;
    return code;
}

// A result of 0 means that a local copy was opened at once or that a download was accepted. In the
// second case tellDownloads() opens the file when the download has finished.
int ICloudBase::openFileById(int id, bool flag) {
    const auto file = tree().getCloudFileById(id);
    // Without a file the path stays empty too, so the one check below covers both cases and `file`
    // isn't null after it.
    const QString dir = file ? manager().cloudFileStorageDir() : QString();
    if (dir.isEmpty())
        return REFUSED(1) << (file ? " storage folder get failure, path is empty" : " cache not found.")
                          << " id = " << id;
    const int code = doAddDownloadBase(file, dir, dir, flag ? 2 : 1);
    if (code != 0)
        CLOUD_LOG(level::critical) << " sid = " << file->getsid() << ", name = " << file->getname()
                                   << ", path = " << dir << ", doAddDownloadBase return failure, err = " << code;
    return code;
}

// Returns all finished transfers at the local paths to which this file was downloaded, also those of other files: a
// later download may have replaced this file there. openLocalExistFile() itself looks only at the last 500 finished
// transfers.
static QVector<CloudFileBasePtr> transfersAtPathsOf(const CloudFile& file) {
    // A set, because several finished downloads may share one path, whose transfers are then
    // fetched only once.
    QSet<QString> paths;
    for (const CloudFileBasePtr& task : tree().entries().downloadsOf(file.getsid()))
        if (task->status == STATUS_DOWN_FINISH) paths.insert(task->getlocalPath());
    QVector<CloudFileBasePtr> found;
    for (const QString& path : qAsConst(paths)) found += tree().transfersAt(path).toVector();
    return found;
}

// If this returns true, makeDownload() makes no entry. An outdated copy is opened as well, but the
// result is false, so that the current file is still downloaded.
bool ICloudBase::openLocalExistFile(CloudFile& file, const QString& dir) {
    constexpr int MostLookedAt = 500;
    const int mode = file.openMode, account = tree().accountId(file.id);
    // Plain downloads have mode 0 and end here. The account is found by the file's id, so
    // makeDownload() must call this before it resets the id to NoNode.
    if ((mode != 1 && mode != 2) || account == NoNode) return false;
    const auto tasks =
        tree().at(tree().finishList(account).mid(0, MostLookedAt)) + tree().at(tree().downloadList(account));
    const download::Copy copy = download::findCopy(dir, file, tasks.toVector() + transfersAtPathsOf(file));
    if (copy.path.isEmpty()) return false;
    notifyOpenFile(mode, copy.path);
    // The negative mode records that the user already has a copy open. For example, 1 becomes -1:
    // notifyOpenFile() ignores it when the download finishes, so the file isn't opened twice, and
    // doAddDownloadBase() doesn't take it for the 0 of a plain download.
    if (!copy.isCurrent) file.openMode = -mode;
    return copy.isCurrent;
}

// Modes other than 1 and 2 do nothing, so tellDownloads() can pass on a 0 or a negative mode
// unchecked. The handler gets a pointer to this function's own copy of the path, which is gone
// after the return.
void ICloudBase::notifyOpenFile(int notifyFlag, QString path) {
    if (notifyFlag == 1) ExecNotify(NotifyGeneral, EventOpenFile, &path);
    if (notifyFlag == 2) ExecNotify(NotifyGeneral, EventOpenFileSecondWay, &path);
}

// ---- addresses ----

qint64 ICloudBase::getDownloadUrl(const CloudH5DownloadRequest& request) {
    QString url;
    const qint64 code = pages::askFor(request.account, [&] { return manager().h5GetDownloadUrl(request, url); });
    if (code != 0)
        CLOUD_LOG(level::critical) << " openFile return failure,name = " << request.name << ", sid = " << request.sid
                                   << ", err = " << code;
    // The page is answered after a failure too, with an empty url and the code. It gets the code
    // as an int, while the caller gets all 64 bits.
    pages::answer(request.requestTag, request.requestSeq, QJsonObject{{"url", code == 0 ? url : QString()}}, int(code));
    return code;
}
