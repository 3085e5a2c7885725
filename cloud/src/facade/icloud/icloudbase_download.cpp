// Downloads, from the user's choice through the scan of its folders to the worker threads.
#include <QFileInfo>
#include <climits>

#include "../pages/messages.h"
#include "../requests/downloadtasks.h"
#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "base/host/hooks.h"
#include "base/limits.h"
#include "base/mapped.h"
#include "base/refused.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "classictree.h"
#include "facade/icloudbase.h"
#include "net/patience.h"
#include "openrequest.h"
#include "platform/privacy.h"
#include "schedule/downloadplace.h"
#include "transfer/downloadinprogress.h"
#include "transfer/targetfolder.h"

using classic::isOfOtherAccount;
using classic::manager;
using classic::tree;

static TaskBook& book() { return tree().entries().book(); }

// ---- requests of the host and its pages ----

int ICloudBase::download(const QVector<int>& ids, const QString& dir) {
    awaitLists();
    if (!dir.isEmpty() && !CXDir::exists(dir)) return REFUSED(1) << " dir = " << dir << ", folder doesn't exist";
    return addDownload(ids, dir);
}

int ICloudBase::downloadEx(const QVector<CloudH5DownloadRequest>& requests, int accountId, const QString& dir) {
    awaitLists();
    const auto folder = accountId == NoNode ? nullptr : tree().getVirtualListFolder(accountId);
    if (requests.isEmpty() || dir.isEmpty() || !folder)
        return REFUSED(1) << " request = " << requests.size() << ", accId = " << accountId << ", dir = " << dir
                          << ", parameter is error. ";
    QVector<int> ids;
    int firstFailure = 0;
    for (CloudH5DownloadRequest request : requests) {
        int id = NoNode;
        if (const int code = addDownVirtualNode(request, folder, id)) {
            CLOUD_LOG(level::critical) << ", addDownVirtualFolder return error. err = " << code;
            if (firstFailure == 0) firstFailure = code;
        } else {
            ids << id;
        }
    }
    const int code = download(ids, dir);
    return firstFailure ? firstFailure : code;
}

static QString placeIn(const QString& dir, const QString& name) {
    return dir.isEmpty() ? QString() : dir + '/' + safeLocalName(name);
}

// Returns whether a download can't get this local name. A file there blocks a folder, and a folder blocks a file. A
// folder is also blocked by what another user of the computer has put there.
static bool isBlocked(const QString& dir, const QString& local, bool isFolder) {
    const QFileInfo there(dir + '/' + local);
    return isFolder ? (there.exists() && !there.isDir()) || isOfAnotherUser(there.filePath()) : there.isDir();
}

// If two of the chosen files and folders have the same name, the later one gets a number. But a folder is downloaded
// into the user's existing local folder of its name.
static OpenScan scanOfChosen(const CloudFileBasePtr& node, const QString& dir, download::Owners& owners) {
    if (const auto file = node.dynamicCast<CloudFile>()) {
        CloudFile copy(*file);
        download::chooseFileName(copy, dir, owners);
        return {node->id, dir, copy.getname(), dir, copy.getlocalStamp()};
    }
    const QString own = QString::number(node->businessType) + node->getbusinessRootSid() + '/' + node->getsid();
    const auto isTaken = [&](const QString& local) {
        return owners.contents.value(local, own) != own || isBlocked(dir, local, true);
    };
    const QString name = freeLocalName(node->getname(), NodeFolder, isTaken);
    owners.contents[safeLocalName(name)] = own;
    return {node->id, dir, name, dir};
}

// Returns the local folder for each of these downloads, usually `dir`. If an earlier request already downloads the same
// file or folder there by another path, for example through a symbolic link, returns that path. Otherwise the same file
// would be downloaded twice.
static QVector<QString> knownFolders(const QVector<int>& ids, const QString& dir) {
    QVector<QString> asked, onTheirWay;
    bool isAnyFolder = false;
    for (const int id : ids) {
        const CloudFileBasePtr node = tree().at(id);
        const bool isFile = node && node->nodeType == NodeFile;
        asked << (isFile ? partialDownloadPath(dir, *node) : placeIn(dir, node ? node->getname() : QString()));
        isAnyFolder = isAnyFolder || !isFile;
        if (isFile)
            onTheirWay += mapped<QVector<QString>>(book().downloadsOf(node->getsid()), &CloudFileBase::getlocalPath);
    }
    if (isAnyFolder) onTheirWay += OpenRequest::localPaths(tree().accountId(ids.first()), Direction::Down);
    return mapped<QVector<QString>>(same::knownPaths(asked, onTheirWay),
                                    [](const QString& path) { return path.left(path.lastIndexOf('/')); });
}

// Returns the first failure. After a failure, goes on with the other ids, unless the download list is full.
int ICloudBase::addDownload(const QVector<int>& ids, const QString& dir) {
    OpenRequest request(Direction::Down);
    chooseForDownloads(dir);
    download::Owners owners;
    OpenRequest::Scans scans;
    int firstFailure = 0;
    const QVector<QString> folders = knownFolders(ids, dir);
    for (int i = 0; i < ids.size(); ++i) {
        const int id = ids[i];
        const FilePtr node = tree().at(id);
        if (!node) {
            CLOUD_LOG(level::critical) << " id = " << id << ", dir = " << dir << ", cache not found.";
            if (firstFailure == 0) firstFailure = download::Refused;
            continue;
        }
        scans << scanOfChosen(node, folders[i], owners);
    }
    request.goOn({}, scans);
    for (const OpenScan& due : qAsConst(scans)) {
        const int code = downloadNode(due, request);
        if (firstFailure == 0) firstFailure = code;
        if (code != download::ListFull) continue;
        pushTransferListError(code, 0, 0);
        break;
    }
    pages::resetLists();
    return firstFailure;
}

int ICloudBase::downloadNode(const OpenScan& due, OpenRequest& request) {
    const FilePtr node = tree().at(due.nodeId);
    if (!node || node->nodeType == NodeFolder) return scanForDownload(due, request);
    FilePtr entry;
    const int code = makeDownload(node, due.localPath, due.root, 0, entry);
    if (!entry) return code;
    entry->setname(due.name);
    entry->setlocalStamp(due.target);
    OpenRequest::Scans nothing;
    return addDownloads({entry}, request, due, nothing);
}

void ICloudBase::goOnWithDownloads(int account, Era era) {
    for (const QString& key : OpenRequest::leftOf(account, Direction::Down)) {
        OpenRequest request(Direction::Down, key, era);
        for (const OpenScan& due : request.left()) {
            if (!request.isWanted()) return;
            if (downloadNode(due, request) != download::ListFull) continue;
            pushTransferListError(download::ListFull, 0, 0);
            break;
        }
        pages::resetLists();
    }
}

int ICloudBase::addDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& dir, const QString& rootDir) {
    OpenRequest request(Direction::Down);
    OpenRequest::Scans scans;
    if (folder) scans << OpenScan{folder->id, dir, folder->getname(), rootDir};
    request.goOn({}, scans);
    return scanForDownload(scans.value(0), request);
}

// The totalRecord of a folder that wasn't listed completely. The folder stays in the download list as failed. If the
// user starts it, it is listed again.
static constexpr int NotListed = -1;

// Makes the list entry for a folder that has vanished at the service, and so from the tree.
static CloudFileBasePtr recordOfGoneFolder(const OpenScan& due) {
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->pid = due.accountId;
    folder->setsid(due.sid);
    folder->setdownRootDir(due.root);
    folder->realDownloadId = due.nodeId;
    return folder;
}

int ICloudBase::makeFolderEntry(const OpenScan& due, qint64 failure, FilePtr& entry) {
    const FilePtr node = tree().at(due.nodeId);
    const int code = node ? makeDownload(node, due.localPath, due.root, 0, entry) : 0;
    if (!node) entry = recordOfGoneFolder(due);
    const auto folder = entry.dynamicCast<CloudFolder>();
    if (!folder) return code;
    folder->setname(due.name);
    folder->setlocalPath(placeIn(due.localPath, due.name));
    folder->settaskStartTime(QDateTime::currentDateTimeUtc());
    folder->totalRecord = NotListed;
    folder->status = STATUS_DOWN_PAUSE;
    folder->error = failure;
    return code;
}

int ICloudBase::listAsFailed(const OpenScan& due, qint64 failure, OpenRequest& request) {
    CLOUD_LOG(level::critical) << " id = " << due.nodeId << ", name = " << due.name << ", err = " << failure
                               << ", directory refresh failure.";
    if (!request.isWanted()) return download::Refused;
    OpenRequest::Scans nothing;
    if (const FilePtr known = tree().downloadOf(due.nodeId, placeIn(due.localPath, due.name))) {
        tree().modify(known->id, CloudDb::error, failure, true, true, true);
        request.goOn(due, nothing);
        return download::Refused;
    }
    FilePtr entry;
    int code = makeFolderEntry(due, failure, entry);
    if (entry) code = addDownloads({entry}, request, due, nothing);
    request.hasFailed(code != 0 ? code : failure);
    return code != 0 ? code : int(download::Refused);
}

// Returns why the folder can't be downloaded to this path, or 0.
static qint64 whyRefused(const CloudFolder& folder, const QString& path) {
    if (QFile::encodeName(path).size() >= PATH_MAX) return task::LocalPathTooLong;
    const auto isIt = [&folder](int id) {
        const CloudFileBasePtr above = tree().at(id);
        return above && !above->getsid().isEmpty() && same::isSameNode(*above, folder);
    };
    const QList<int> above = tree().parentList(folder.id);
    return std::any_of(above.begin(), above.end(), isIt) ? task::TooDeep : 0;  // the folder lies in itself
}

// Lists the folder, adds downloads for its files, and does the same with each folder in it. The download of a file also
// creates its local folder. So a folder gets a task only if it is empty or has failed.
int ICloudBase::scanForDownload(const OpenScan& due, OpenRequest& request) {
    const auto folder = tree().getCloudFolderById(due.nodeId);
    const QString path = placeIn(due.localPath, due.name), rootDir = due.root;
    if (path.isEmpty()) return REFUSED(download::Refused) << " parameter inputed is error.";
    if (!request.isWanted()) return download::Refused;
    qint64 failure = folder ? request.outOfReach() : task::UnknownToClassic;
    if (failure == 0) failure = whyRefused(*folder, path);
    if (failure == 0) {
        const Patience patience([&request] { return !request.isWanted(); });
        failure = manager().refreshWhole(folder->id);
    }
    const bool isPart = failure == CloudNetBase::MorePages;
    if (failure != 0 && !isPart) return listAsFailed(due, failure, request);
    if (const FilePtr former = tree().downloadOf(folder->id, path)) tree().delDownloadList(former->id);

    QList<FilePtr> children = tree().at(tree().childrenOf(folder->id));
    // Sort by id, because an interrupted scan goes on after the id `due.reached`. Besides, each file then gets the same
    // local name if the folder is requested again.
    std::sort(children.begin(), children.end(), [](const FilePtr& a, const FilePtr& b) { return a->id < b->id; });
    QVector<FilePtr> entries;
    OpenRequest::Scans folders;
    QSet<QString> names;
    const int room = limits::MostTransfers + 1 - tree().downloadNumber(folder->id);
    for (const FilePtr& child : qAsConst(children)) {
        // Two names at the service may become the same local name. Then the later one gets a number.
        const auto isTaken = [&](const QString& local) {
            return names.contains(local) || isBlocked(path, local, child->nodeType == NodeFolder);
        };
        const QString name = freeLocalName(child->getname(), child->nodeType, isTaken);
        names.insert(safeLocalName(name));
        FilePtr entry;
        if (child->nodeType == NodeFolder) {
            folders << OpenScan{child->id, path, name, rootDir};
        } else if (child->id <= due.reached) {
            continue;  // an interrupted scan has added its download
        } else if (entries.size() >= room || makeDownload(child, path, rootDir, 0, entry) != 0) {
            OpenRequest::Scans rest{due};
            if (!entries.isEmpty()) rest.first().reached = entries.last()->realDownloadId;
            addDownloads(entries, request, due, rest);
            return download::ListFull;
        } else {
            entry->setname(name);
            entries << entry;
        }
    }
    if (children.isEmpty() || isPart) {
        FilePtr entry;
        if (const int code = makeFolderEntry(due, failure, entry)) return code;
        if (!isPart) {
            entry.staticCast<CloudFolder>()->totalRecord = 0;
            entry->status = STATUS_DOWN_WAIT;
        }
        entries << entry;
    }
    int code = addDownloads(entries, request, due, folders);
    if (code == 0 && isPart) code = download::Refused;
    pages::resetLists();
    for (const OpenScan& below : qAsConst(folders)) {
        const int result = scanForDownload(below, request);
        if (result == download::ListFull) return result;
        if (code == 0) code = result;
    }
    return code;
}

int ICloudBase::doAddDownloadBase(FilePtr node, const QString& dir, const QString& rootDir, int mode) {
    FilePtr entry;
    const int code = makeDownload(node, dir, rootDir, mode, entry);
    if (!entry) return code;
    if (const auto file = entry.dynamicCast<CloudFile>(); file && file->openMode == 0)
        download::allowReplacing(dir, *file);
    const int result = addDownloads({entry}, {});
    h5PushTransferCount();
    // If the file is already being downloaded to this folder, no download was added. Then the result is Refused.
    return result == 0 && tree().at(entry->id) != entry ? int(download::Refused) : result;
}

// Makes the record of a download, but doesn't add it to a list yet. If the user only wants to open the file and an
// earlier download has it, opens that copy: then `entry` stays null and the result is 0.
int ICloudBase::makeDownload(const FilePtr& node, const QString& dir, const QString& rootDir, int mode,
                             FilePtr& entry) {
    if (!node || dir.isEmpty())
        return REFUSED(download::Refused) << (node ? " local dir is empty." : " parameter inputed is error.");
    if (tree().downloadNumber(node->id) > limits::MostTransfers)
        return REFUSED(download::ListFull) << " sid = " << node->getsid() << ", name = " << node->getname()
                                           << " number downloaded is bigger than " << limits::MostTransfers;
    if (const auto source = node.dynamicCast<CloudFile>()) {
        const auto file = QSharedPointer<CloudFile>::create(*source);
        file->openMode = mode;
        if (openLocalExistFile(*file, dir)) return download::Admitted;
        download::sendTo(dir, *file);
        entry = file;
    } else {
        const auto folder = QSharedPointer<CloudFolder>::create(*node.staticCast<CloudFolder>());
        folder->clearChildren();
        folder->setfolderChildren({});
        folder->setlocalPath(placeIn(dir, node->getname()));
        entry = folder;
    }
    entry->id = NoNode;
    entry->setdownloadIds({});
    entry->setdownRootDir(rootDir);
    entry->status = STATUS_DOWN_WAIT;
    entry->status2 = 0;
    entry->error = 0;
    entry->currentSize = 0;
    entry->realDownloadId = node->id.loadAcquire();
    return download::Admitted;
}

// Adds long lists in parts, so that other threads can use the database in between.
int ICloudBase::addDownloads(const QVector<FilePtr>& entries, OpenRequest& request, const OpenScan& done,
                             QVector<OpenScan>& below) {
    if (entries.isEmpty()) request.goOn(done, below);
    int code = 0, tried = 0;
    inParts(entries, [&](const QVector<FilePtr>& part) {
        // If the local disk was full for one part, don't try the next. If that succeeded, all files before it would
        // count as added, and those of the failed part would never be downloaded.
        if (code == task::DiskFull) return;
        tried += part.size();
        const auto noteRest = [&] {
            tried < entries.size() ? openscans::reach(done, part.last()->realDownloadId) : request.replace(done, below);
        };
        const int result = request.admit(part, [&] { return addDownloads(part, request.era(), noteRest); });
        if (result != 0) code = result;
    });
    if (code != 0) request.hasFailed(code);
    h5PushTransferCount();
    return code;
}

// If a file is on its way to the same place already, that download goes on and no other is added.
int ICloudBase::addDownloads(const QVector<FilePtr>& entries, Era era, const std::function<void()>& writeRest) {
    if (entries.isEmpty()) return 0;
    int code = tree().addDownloadList(entries, era, writeRest);
    QVector<int> fresh;
    for (const FilePtr& entry : entries) {
        const bool isOver = era.number && !(book().era(Direction::Down) == era);  // after a "stop all" or a logout
        if (entry->id == NoNode)
            code = isOver ? int(download::Refused) : int(task::DiskFull);
        else if (tree().at(entry->id) == entry)
            fresh << entry->id;
    }
    addToDownQueue(fresh);
    return code;
}

void ICloudBase::addToDownQueue(const QVector<int>& ids) { book().queueWhenReady(TreeEntries::keys(ids)); }

bool ICloudBase::isDownloading(int id) { return book().hasRun(TreeEntries::key(id)); }

// ---- the workers ----

void ICloudBase::tellDownloads(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings) {
    for (int i = 0; i < runs.size(); i++) {
        const auto file = runs[i]->task().staticCast<CloudFile>();
        if (endings[i] == Ending::Failed)
            file->openMode = 0;  // a later success doesn't open the file: the user no longer waits for it
        // Pass the account's id, not the download's: a finished download from the safe box is no longer in the tree, so
        // its account can't be found there.
        if (endings[i] == Ending::Finished && !isOfOtherAccount(file->accountId))
            notifyOpenFile(file->openMode.fetchAndStoreOrdered(0), file->getlocalPath());
    }
    if (endings.contains(Ending::Failed)) return RefreshListUI(41, 7);
    pages::resetLists();
    h5PushTransferCount();
}

int ICloudBase::doDownload(int id) {
    const FilePtr node = tree().at(id);
    if (!node) return REFUSED(1) << " id = " << id << ", cache not found";
    const task::State state = task::state(node->status);
    // The id may have been queued twice, or the state may have changed since.
    if (state != task::State::Waiting || book().hasRun(TreeEntries::key(id))) return 0;
    if (const auto folder = node.dynamicCast<CloudFolder>()) return doDownloadFolder(folder);
    // Called when the download has ended: for a small file maybe by another thread, after this function has returned.
    const auto tell = [this, use = m_use](const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64) {
        tellDownloads(runs, endings);
    };
    return int(manager().fetch(id, tell));
}

int ICloudBase::listAgain(const QSharedPointer<CloudFolder>& entry) {
    // Begin the request before taking the run. Then a "stop all" that comes in between ends the request, and the folder
    // isn't downloaded.
    OpenRequest request(Direction::Down, newTaskLsid(), book().era(Direction::Down));
    TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(entry->id));
    if (!run || !run->begin()) return 0;
    const QString path = entry->getlocalPath();
    OpenRequest::Scans scans{
        {entry->realDownloadId, path.left(path.lastIndexOf('/')), entry->getname(), entry->getdownRootDir()}};
    request.goOn({}, scans);
    if (scans.first().id == NoNode || run->isRevoked()) {  // the local disk is full, or the run was revoked
        tree().entries().end(run, task::DiskFull);
        RefreshListUI(41, 7);
        return task::DiskFull;
    }
    // If the process is killed before this, the folder is scanned twice after the next login, but each file has one
    // download.
    tree().delDownloadList(entry->id);
    run.reset();
    const int code = scanForDownload(scans.first(), request);
    pages::resetLists();
    return code;
}

int ICloudBase::doDownloadFolder(QSharedPointer<CloudFolder> folder) {
    if (!folder) return REFUSED(1) << " parameter inputed is empty.";
    const bool hasRoot = CXDir::exists(folder->getdownRootDir());
    const bool isUnlisted = folder->totalRecord == NotListed, isKnown = tree().at(folder->realDownloadId);
    if (isUnlisted && hasRoot && isKnown) return listAgain(folder);
    const TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(folder->id));
    if (!run || !run->begin()) return 0;
    const qint64 code = !hasRoot     ? task::Failed
                        : isUnlisted ? task::UnknownToClassic  // no longer in the tree, so it can't be listed
                                     : makeFolder(tree().entries(), *folder);
    if (code != task::Ok)
        CLOUD_LOG(level::critical) << " fSid = " << folder->getsid() << ", name = " << folder->getname()
                                   << ", localPath = " << folder->getlocalPath()
                                   << (!hasRoot     ? ", downRootDir already was delete, user quited download."
                                       : isUnlisted ? ", it has gone from the service."
                                                    : ", mkpath fail.");
    const Ending ending = tree().entries().end(run, code);
    if (ending == Ending::Failed) {
        RefreshListUI(41, 7);
        return 1;
    }
    pages::resetLists();
    h5PushTransferCount();
    return 0;
}
