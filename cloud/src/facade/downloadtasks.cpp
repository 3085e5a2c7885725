/*
 * Turns download requests into tasks, picks local names that don't collide, and enters the tasks
 * into the cache and its rows. A request becomes a record, then a node with a task id of its own;
 * admit() either puts it into the cache or hands back the unfinished task that already writes the
 * same file, and store() drops what got no row. The name choosers share an Owners map from local
 * name to content, which ownersUnderWay() fills from tasks under way and each choice extends, so
 * that later choices see earlier ones.
 */
#include "downloadtasks.h"

#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "cache/cache.h"
#include "disk/catalogtypes.h"
#include "net/cloudnetfactory.h"
#include "transfer/downloadinprogress.h"

namespace {

constexpr int MostDownloads = 50000;

// Of two tasks that write one file, one would destroy the other's bytes.
CloudFileBasePtr unfinishedTaskAt(const CloudFileBase& node, const QString& path) {
    const CloudFileBasePtr known = cache().findCacheByPath(node.accountId, path, node.getseqNo());
    return known && known->operType == OperDownload && !task::isOver(known->status) ? known : nullptr;
}

// Two revisions of one file are as different as two files.
QString contentOf(const CloudFileBase& node) { return partialDownloadPath({}, node); }

}  // namespace

// Fills in only what the request says about the remote item; nodeOf() adds what makes it a task. A
// type that is neither file nor folder gives null, which nodeOf() passes on and admit() refuses.
CloudFileBasePtr download::recordOf(const CloudH5DownloadRequest& request) {
    CloudFileBasePtr node;
    if (request.type == CloudH5DownloadRequest::File) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setMD5(request.MD5);
        file->setversion(request.version);
        file->setrevisionId(request.version);
        file->setcurrentSid(request.currentSid);
        file->size = request.size;
        node = file;
    } else if (request.type == CloudH5DownloadRequest::Folder) {
        node = QSharedPointer<CloudFolder>::create();
    } else {
        return {};
    }
    node->setsid(request.sid);
    node->setname(request.name);
    node->businessType = request.businessType;
    node->setbusinessRootSid(request.businessRootSid);
    node->setserverFilePath(request.serverFilePath);
    return node;
}

CloudFileBasePtr download::nodeOf(const CloudH5DownloadRequest& request, int accountId, int pid) {
    const CloudFileBasePtr node = recordOf(request);
    if (!node) return {};
    if (const auto file = node.dynamicCast<CloudFile>()) file->setthumbnailUrl(request.thumbnailUrl);
    // Each call gives a new id, even for the same remote file. So a repeated request can't be
    // recognised by lsid, and admit() looks for it by local path.
    node->setlsid(newTaskLsid());
    node->operType = OperDownload;
    node->accountId = accountId;
    node->pid = pid;
    node->netCatalogType = getCloudFileBaseType(request.contentType, request.businessType, node->nodeType == NodeFile);
    node->setSessionId(request.sessionId);
    node->pdsListing = request.pdsListing;
    return node;
}

// The path must come from partialDownloadPath(), as in the lookups with unfinishedTaskAt().
// Otherwise a second request for the file wouldn't find this task.
void download::sendTo(const QString& folder, CloudFileBase& file, const QDateTime& asked) {
    file.setlocalPath(partialDownloadPath(folder, file));
    file.settaskStartTime(asked);
}

// On Admitted with isNew false, `node` has been exchanged for the task that was already there, so
// the caller must go on with `node` and not with a pointer kept from before. On any other result
// nothing has been added to the cache.
download::Code download::admit(CloudFileBasePtr& node, Era era, bool& isNew, const QDateTime& asked) {
    isNew = false;
    if (!node) {
        CLOUD_LOG(level::critical) << " parameter inputed is error.";
        return Refused;
    }
    const auto describe = [&node] { return " sid = " + node->getsid() + ", name = " + node->getname(); };
    // The comparison is strict: at exactly 50000 one more task is still admitted, at 50001 none.
    if (cache().downloadNumber() > MostDownloads) {
        CLOUD_LOG(level::critical) << describe() << " number downloaded is bigger than " << MostDownloads;
        return ListFull;
    }
    const CloudFileBasePtr parent = cache().at(node->getplsid());
    // Every level below gets the lsid of the topmost folder task. If A has no source, B in A gets
    // A's lsid, and C in B copies B's source, which is A again.
    const QString root = !parent                             ? QString()
                         : parent->getsourceLsid().isEmpty() ? parent->getlsid()
                                                             : parent->getsourceLsid();
    const QString folder = parent ? parent->getlocalPath() : node->getdownRootDir();
    if (folder.isEmpty() || (!parent && !node->getplsid().isEmpty())) {  // its folder task is gone
        CLOUD_LOG(level::critical) << describe() << " local dir is empty.";
        return Refused;
    }
    node->setsourceLsid(root);
    const auto file = node.dynamicCast<CloudFile>();
    // Only files are looked up among the unfinished tasks here. For folders, chooseFolderName()
    // does that while it picks the name.
    const QString path = file ? partialDownloadPath(folder, *node) : folder + '/' + safeLocalName(node->getname());
    if (const CloudFileBasePtr known = file ? unfinishedTaskAt(*node, path) : nullptr) {
        const auto other = known.dynamicCast<CloudFile>();
        // A request without an open mode leaves the one that the running task has.
        if (other && file->openMode != 0) other->openMode = file->openMode.loadAcquire();
        const task::State state = task::state(known->status);
        // The one that it has leads to what the file was when it was asked for before.
        if (other && state != task::State::Running) other->setDownloadUrl({});
        // Only a held or pausing task needs a push. In the other unfinished states the task is
        // left as it is.
        if (state == task::State::Held || state == task::State::Pausing) cache().book().start({known->getlsid()});
        node = known;
        return Admitted;
    }
    if (file)
        sendTo(folder, *file, asked);
    else
        node->setlocalPath(path);
    node->operType = OperDownload;
    node->status = STATUS_DOWN_WAIT;
    node->currentSize = 0;
    // Path, type and status are set before this call, because from here on others can find the
    // task in the cache.
    if (!cache().addCache(node, era)) {
        CLOUD_LOG(level::critical) << " add download task failed, lsid = " << node->getlsid() << "," << describe()
                                   << ", localPath = " << path;
        return Refused;
    }
    isNew = true;
    return Admitted;
}

// A task whose id is still -1 after addNow() has no row. It is taken out of the cache again, so
// that no task stays there that the rows don't know.
QVector<CloudFileBasePtr> download::store(const QVector<CloudFileBasePtr>& admitted) {
    const QVector<CloudFileBasePtr> stored = cache().rows().addNow(admitted);
    for (const CloudFileBasePtr& task : admitted)
        if (task->id == -1) cache().deleteCache(task->getlsid());
    return stored;
}

// Maps the local name of each unfinished download in `target` to its content. A requested file
// that is already under way thus keeps its name and meets its own task in admit(), instead of
// getting a second name and a second copy.
download::Owners download::ownersUnderWay(const QVector<CloudFileBasePtr>& nodes, const QString& target) {
    Owners owners;
    for (const CloudFileBasePtr& node : nodes)
        if (const auto known = unfinishedTaskAt(*node, partialDownloadPath(target, *node)))
            owners[safeLocalName(known->getname())] = contentOf(*known);
    return owners;
}

void download::chooseFileName(CloudFileBase& file, const QString& target, Owners& owners) {
    const QString wanted = file.getname(), content = contentOf(file);
    const auto isTaken = [&](const QString& local) {
        // The default value makes an unlisted name count as free. If "a.txt" belongs to content X,
        // another request for X may have it, but content Y must take another name. An existing
        // folder blocks the name; an existing ordinary file doesn't.
        return owners.value(local, content) != content || QFileInfo(target + '/' + local).isDir();
    };
    const QString name = freeLocalName(wanted, NodeFile, isTaken);
    // The map is keyed by the safe form of the name, as that is what lies on the disk. Two names
    // that differ only in replaced characters would otherwise get the same path.
    owners[safeLocalName(name)] = content;
    file.setname(name);
}

// Stricter than for files: whatever exists at the path or has an owner blocks the name, even if
// the content is the same. The task keeps the readable name, while its path gets the safe form.
void download::chooseFolderName(CloudFolder& folder, const QString& target, Owners& owners) {
    // Another task may be about to make a folder of this name.
    const auto isTaken = [&](const QString& local) {
        const QString path = target + '/' + local;
        return owners.contains(local) || QFileInfo::exists(path) || unfinishedTaskAt(folder, path);
    };
    const QString name = freeLocalName(folder.getname(), NodeFolder, isTaken), local = safeLocalName(name);
    owners[local] = contentOf(folder);
    folder.setname(name);
    folder.setlocalPath(target + '/' + local);
}

// Asks the service for the size and counts of a whole folder and notes them in the record. Returns
// 0 and leaves the record untouched if there is no sid, no client or an error code. An empty
// `account` means the cache's own account.
qint64 download::askTotals(CloudFolder& folder, const QString& account) {
    const QString sid = folder.getsid();
    if (sid.isEmpty()) return 0;
    const QString user = account.isEmpty() ? cache().accountName() : account;
    const auto net = CloudNetFactory::pdsCreate(user, folder.businessType, folder.getSessionId());
    if (!net) {
        CLOUD_LOG(level::critical) << " CloudNetFactory::pdsCreate return NULL, account = "
                                   << AccountDesensitization(user) << " businessType = " << folder.businessType
                                   << " sid = " << sid << " name = " << folder.getname();
        return 0;
    }
    qint64 total = 0;
    int files = 0, folders = 0;
    const qint64 code = net->getStatsDirTotalSize(sid, total, &files, &folders);
    if (code != 0 || total <= 0) {
        CLOUD_LOG(level::critical) << " getStatsDirTotalSize failed, err = " << code << " totalSize = " << total
                                   << " sid = " << sid << " name = " << folder.getname();
        // A total of 0 with code 0 is logged too but goes on, so a folder that has only empty
        // files or subfolders still gets its counts. The caller can't tell this 0 from a failure
        // by the return value.
        if (code != 0) return 0;
    }
    CLOUD_LOG(level::info) << " sid = " << sid << ", name = " << folder.getname() << ", totalSize = " << total
                           << ", subFileCount = " << files << ", subDirCount = " << folders;
    folder.size = total;
    folder.fixedTotalSize = total;
    folder.totalFileCount = files;
    folder.totalDirCount = folders;
    return total;
}
