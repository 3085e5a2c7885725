#include "downloadtasks.h"

#include <QDir>
#include <QFileInfo>

#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "base/limits.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "disk/catalogtypes.h"
#include "disk/taskfacts.h"
#include "mount/drive.h"
#include "net/cloudnetfactory.h"
#include "platform/lasting.h"
#include "transfer/downloadinprogress.h"

namespace {

// Returns the unfinished task that downloads this file to this folder, or null. Two such tasks would write to the same
// partial file.
CloudFileBasePtr onItsWay(const TaskBook& book, CloudFileBase& file, const QString& folder) {
    file.operType = OperDownload;
    file.setlocalPath(partialDownloadPath(folder, file));
    return book.onItsWay(file);
}

bool isToCome(const CloudFolder& folder, const QString& path) {
    const CloudFileBasePtr known = cache().book().byPath(folder.accountId, path, folder.getseqNo());
    return known && known->operType == OperDownload && !task::isOver(known->status);
}

// Returns whether the top folder of another unfinished download has this local path. That folder may not exist yet: it
// is created when its task goes on.
bool isOfAnother(const CloudFolder& folder, const QString& place, download::Owners& owners) {
    if (!owners.toCome) {
        owners.toCome.emplace();
        for (const TaskBook* book : {&cache().book(), &drive().book()})
            for (const auto& task : book->rootFolders()) {
                if (task->operType != OperDownload || task::isOver(task->status)) continue;
                const QFileInfo local(task->getlocalPath());
                owners.toCome->insert(owners.folders.placeOf(local.path()) + '/' + local.fileName(), task);
            }
    }
    const CloudFileBasePtr known = owners.toCome->value(place);
    return known && !same::isSameNode(*known, folder);
}

// Local paths that requests have reserved for downloaded folders, each with its folder. The folder is created a little
// later.
using ChosenFolders = Guarded<QHash<QString, QWeakPointer<CloudFolder>>>;
ChosenFolders& chosenFolders() { return lasting<chosenFolders>(); }

// Reserves a local path for a folder. False: another folder has it. If two requests for the same folder come at the
// same moment, both get the path, and the folder has one task.
bool claim(const QString& path, const QSharedPointer<CloudFolder>& folder) {
    const auto chosen = chosenFolders().hold();
    const QSharedPointer<CloudFolder> known = chosen->value(path).toStrongRef();
    if (known && !task::isOver(known->status)) return same::isSameNode(*known, *folder);
    chosen->insert(path, folder);
    if (chosen->size() % 1000 != 0) return true;
    // Removes reservations whose folder record is gone. As that takes long, only one call in many does it.
    for (auto each = chosen->begin(); each != chosen->end();)
        each = each->isNull() ? chosen->erase(each) : std::next(each);
    return true;
}

// Returns a text that tells files and folders of the service apart, and also two revisions of one file.
QString contentOf(const CloudFileBase& node) { return partialDownloadPath({}, node); }

}  // namespace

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
    node->setlsid(newTaskLsid());
    node->operType = OperDownload;
    node->accountId = accountId;
    node->pid = pid;
    node->netCatalogType = getCloudFileBaseType(request.contentType, request.businessType, node->nodeType == NodeFile);
    node->setSessionId(request.sessionId);
    node->pdsListing = request.pdsListing;
    return node;
}

void download::sendTo(const QString& folder, CloudFileBase& file) {
    file.setlocalPath(partialDownloadPath(folder, file));
    file.settaskStartTime(QDateTime::currentDateTimeUtc());
}

static QString targetOf(const QString& folder, const CloudFile& file) {
    return folder + '/' + safeLocalName(file.getname());
}
static void noteLocalFile(const QString& folder, CloudFile& file, NamesInFolders& names) {
    const QString path = targetOf(folder, file);
    same::noteTarget(file, hasThisName(path, names) ? fileStamp(path) : FileStamp());
}

void download::allowReplacing(const QString& folder, CloudFile& file) {
    NamesInFolders names;
    noteLocalFile(folder, file, names);
}

CloudFileBasePtr download::askAgain(TaskStore& store, const CloudFile& asked) {
    const auto known = store.book().askAgain(asked).staticCast<CloudFile>();
    if (!known) return {};
    if (asked.openMode != 0) {
        known->openMode = asked.openMode.loadAcquire();
        store.book().queueWhenReady({known->getlsid()});  // if it waits, it overtakes files that nobody wants to open
    }
    if (asked.notifyFlag > 0 && known->notifyFlag == 0) {  // this time, the host wants to hear of the end
        known->notifyFlag = asked.notifyFlag.loadAcquire();
        store.rows().later({{known, {CloudDiskDb::notifyFlag}}});
    }
    if (asked.getMD5().isEmpty() || asked.getMD5() == known->getMD5()) return known;
    known->setMD5(asked.getMD5());  // findCopy() compares it when the user opens the file
    store.rows().later({{known, {CloudDiskDb::MD5}}});
    return known;
}

CloudFileBasePtr download::folderOnItsWay(const TaskBook& book, CloudFolder& asked, const QString& dir) {
    asked.operType = OperDownload;
    asked.setlocalPath(dir + '/' + safeLocalName(asked.getname()));
    return book.onItsWay(asked);
}

bool download::renew(TaskStore& store, const CloudFileBasePtr& known, const CloudFileBase& listed,
                     const std::function<bool()>& isStopped) {
    const auto file = known->operType == OperDownload ? known.dynamicCast<CloudFile>() : nullptr;
    const auto* const now = dynamic_cast<const CloudFile*>(&listed);
    if (!file || !now || same::isSameContent(*file, *now)) return true;
    // The new content may replace the local copy if nobody has written to it. Check that first: isUnwritten() may need
    // the old digest, which keepFacts() replaces below.
    const FileStamp there = fileStamp(file->getlocalPath());
    if (same::isUnwritten(*file, there, isStopped))
        same::noteStamp(*file, there);
    else if (isStopped && isStopped())
        return false;
    keepFacts(store, file,
              {{CloudDiskDb::localStamp, file->getlocalStamp()},
               {CloudDiskDb::MD5, now->getMD5()},
               {CloudDiskDb::HASH, now->getHASH()},
               {CloudDiskDb::size, now->size.loadAcquire()}});
    store.book().transferAgain({file->getlsid()});
    return true;
}

download::Code download::admit(TaskStore& store, CloudFileBasePtr& node, Era era, bool& isNew) {
    isNew = false;
    if (!node) return REFUSED(Refused) << " parameter inputed is error.";
    const auto describe = [&node] { return " sid = " + node->getsid() + ", name = " + node->getname(); };
    if (store.downloadNumber() > limits::MostTransfers)
        return REFUSED(ListFull) << describe() << " number downloaded is bigger than " << limits::MostTransfers;
    const CloudFileBasePtr parent = store.at(node->getplsid());
    const QString root = !parent                             ? QString()
                         : parent->getsourceLsid().isEmpty() ? parent->getlsid()
                                                             : parent->getsourceLsid();
    const QString folder = parent ? parent->getlocalPath() : node->getdownRootDir();
    if (folder.isEmpty() || (!parent && !node->getplsid().isEmpty())) {  // its folder is unknown
        CLOUD_LOG(level::critical) << describe() << " local dir is empty.";
        return Refused;
    }
    if (node->getlsid().isEmpty()) node->setlsid(newTaskLsid());
    if (&store == &cache()) node->setsourceLsid(root);  // the mounted drive's table lacks this column
    const auto file = node.dynamicCast<CloudFile>();
    node->operType = OperDownload;
    if (file)
        sendTo(folder, *file);
    else
        node->setlocalPath(folder + '/' + safeLocalName(node->getname()));
    const auto isOnItsWay = [&] {
        const CloudFileBasePtr known = file ? askAgain(store, *file) : nullptr;
        if (!known) return false;
        // Starts the known task if it is paused or has failed. But on the mounted drive it stays paused or failed:
        // there, folders are scanned even while the user has paused all files in them.
        if (task::isPaused(known->status) && &store == &cache()) store.book().start({known->getlsid()});
        node = known;
        return true;
    };
    if (isOnItsWay()) return Admitted;
    node->status = STATUS_DOWN_WAIT;
    node->currentSize = 0;
    if (!store.book().add(node, era)) {
        if (isOnItsWay()) return Admitted;  // another request has just added the file
        CLOUD_LOG(level::critical) << " add download task failed, lsid = " << node->getlsid() << "," << describe()
                                   << ", localPath = " << node->getlocalPath();
        return Refused;
    }
    if (const auto above = parent.dynamicCast<CloudFolder>()) above->appendChildrenLsid(node->getlsid());
    isNew = true;
    return Admitted;
}

QVector<CloudFileBasePtr> download::store(TaskStore& store, const QVector<CloudFileBasePtr>& admitted) {
    const QVector<CloudFileBasePtr> stored = store.rows().addNow(admitted);
    for (const CloudFileBasePtr& task : admitted)
        if (task->id == -1) store.book().remove({task->getlsid()});
    return stored;
}

QString download::knownFolder(const TaskBook& book, CloudFileBase& asked, const QString& folder,
                              same::FolderNames& names) {
    asked.operType = OperDownload;
    asked.setlocalPath(partialDownloadPath(folder, asked));
    const TaskBook::Tasks known = book.downloadsOf(asked.getsid());
    const auto find = [&](same::FolderNames* names) {
        return std::find_if(known.begin(), known.end(),
                            [&](const CloudFileBasePtr& task) { return same::isAskedFor(*task, asked, names); });
    };
    const auto other = find(nullptr) == known.end() ? find(&names) : known.end();
    return other == known.end() ? folder : QFileInfo((*other)->getlocalPath()).path();
}

download::Owners download::ownersUnderWay(const TaskBook& book, const QVector<CloudFileBasePtr>& nodes,
                                          const QString& target) {
    Owners owners;
    for (const CloudFileBasePtr& node : nodes)
        if (const auto known = node->nodeType == NodeFile
                                   ? onItsWay(book, *node, knownFolder(book, *node, target, owners.folders))
                                   : nullptr)
            owners.contents[safeLocalName(known->getname())] = contentOf(*known);
    return owners;
}

void download::chooseNameInFolder(CloudFileBase& file, const QString& target, Owners& owners) {
    const QString wanted = file.getname(), content = contentOf(file);
    const auto isTaken = [&](const QString& local) {
        return owners.contents.value(local, content) != content || QFileInfo(target + '/' + local).isDir();
    };
    const QString name = freeLocalName(wanted, NodeFile, isTaken);
    owners.contents[safeLocalName(name)] = content;
    file.setname(name);
}

void download::chooseFileName(CloudFileBase& file, const QString& target, Owners& owners) {
    const QString wanted = file.getname();
    chooseNameInFolder(file, target, owners);
    auto* const download = dynamic_cast<CloudFile*>(&file);
    if (!download) return;
    if (file.getname() == wanted)
        noteLocalFile(target, *download, owners.names);
    else  // The name got a number. Only an unchanged earlier download of the file may be replaced under this name.
        same::noteTarget(*download, {});
}

void download::chooseFolderName(const QSharedPointer<CloudFolder>& folder, const QString& target, Owners& owners) {
    // A name can also be taken by a folder that another task is about to create.
    const auto isTaken = [&](const QString& local) {
        const QString path = target + '/' + local, place = owners.folders.placeOf(target) + '/' + local;
        return owners.contents.contains(local) || QFileInfo::exists(path) || isToCome(*folder, path) ||
               isOfAnother(*folder, place, owners) || !claim(place, folder);
    };
    const QString name = freeLocalName(folder->getname(), NodeFolder, isTaken), local = safeLocalName(name);
    owners.contents[local] = contentOf(*folder);
    folder->setname(name);
    folder->setlocalPath(target + '/' + local);
}

download::Copy download::findCopy(const QString& folder, CloudFile& asked, const QVector<CloudFileBasePtr>& tasks) {
    using FilePtr = QSharedPointer<CloudFile>;
    QHash<QString, FilePtr> owners;  // the latest finished download to each local name
    QSet<QString> names;             // local names of other files' unfinished downloads
    for (const CloudFileBasePtr& task : tasks) {
        const auto file = task.dynamicCast<CloudFile>();
        if (!file || file->operType == OperUpload || file->status == STATUS_UP_FINISH) continue;
        const QFileInfo local(file->getlocalPath());
        if (QDir::cleanPath(local.path()) != QDir::cleanPath(folder)) continue;
        if (!task::isOver(file->status) && !same::isSameNode(*file, asked))
            names.insert(safeLocalName(file->getname()));
        if (file->status != STATUS_DOWN_FINISH) continue;
        FilePtr& owner = owners[local.fileName()];
        const auto ageOf = [](const FilePtr& task) { return std::pair(task->gettaskStartTime(), int(task->id)); };
        if (!owner || ageOf(owner) < ageOf(file)) owner = file;
    }

    Copy copy;
    FileStamp opened, outdated;
    bool isThere = false;
    for (auto owner = owners.cbegin(); owner != owners.cend(); ++owner) {
        const QString path = folder + '/' + owner.key();
        const FileStamp now = fileStamp(path);
        const bool isOfHistory = (*owner)->getrevisionId().isEmpty() != asked.getrevisionId().isEmpty();
        const same::LocalCopy kind =
            isOfHistory ? same::LocalCopy::Unknown : same::localCopy(owner->data(), asked, now);
        if (kind == same::LocalCopy::Outdated) outdated = now;
        if (kind != same::LocalCopy::Asked && kind != same::LocalCopy::Edited) continue;
        isThere = isThere || same::isSameContent(**owner, asked);
        if (opened.exists() && opened.modifiedNs > now.modifiedNs) continue;  // prefer the copy that was changed last
        opened = now;
        copy.path = path;
    }
    copy.isCurrent = isThere;
    if (isThere) return copy;

    const auto isTaken = [&](const QString& local) {
        const FilePtr owner = owners.value(local);
        const QFileInfo there(folder + '/' + local);
        return names.contains(local) || there.isDir() || (there.exists() && owner && !same::isSameNode(*owner, asked));
    };
    asked.setname(freeLocalName(asked.getname(), NodeFile, isTaken));
    same::noteTarget(asked, outdated);
    return copy;
}

qint64 download::askTotals(CloudFolder& folder, const QString& account, bool* isOutOfReach) {
    const QString sid = folder.getsid();
    if (sid.isEmpty()) return 0;
    const QString user = account.isEmpty() ? cache().accountName() : account;
    const auto net = CloudNetFactory::pdsCreate(user, folder.businessType, folder.getSessionId());
    if (isOutOfReach) *isOutOfReach = !net;
    if (!net) {
        CLOUD_LOG(level::critical) << " CloudNetFactory::pdsCreate return NULL, account = "
                                   << AccountDesensitization(user) << " businessType = " << folder.businessType
                                   << " sid = " << sid << " name = " << folder.getname();
        return 0;
    }
    qint64 total = 0;
    int files = 0, folders = 0;
    const qint64 code = net->getStatsDirTotalSize(sid, total, &files, &folders);
    if (isOutOfReach) *isOutOfReach = result::isUnreachable(code);
    if (code != 0 || total <= 0) {
        CLOUD_LOG(level::critical) << " getStatsDirTotalSize failed, err = " << code << " totalSize = " << total
                                   << " sid = " << sid << " name = " << folder.getname();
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
