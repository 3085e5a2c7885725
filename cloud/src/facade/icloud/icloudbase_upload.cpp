// Uploads, from the request through the scan of its folders to the worker threads.
#include "../pages/messages.h"
#include "../requests/uploadadmission.h"
#include "base/async/guarded.h"
#include "base/async/threadpool.h"
#include "base/files/cxfileinfo.h"
#include "base/files/uploadable.h"
#include "base/host/hooks.h"
#include "base/http/networkmonitor.h"
#include "base/mapped.h"
#include "base/records/notify.h"
#include "base/refused.h"
#include "base/results.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "classictree.h"
#include "facade/icloudbase.h"
#include "foldercontents.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "openrequest.h"
#include "platform/lasting.h"

using Clock = std::chrono::steady_clock;
using classic::manager;
using classic::tree;
using std::chrono::milliseconds;

namespace {

constexpr int NodesAtOnce = 1000, PauseBetweenMs = 100;

struct SentFile {
    // Has a copy of m_use, and endWork() waits until all copies are gone. As the first member it is destroyed last, so
    // endWork() waits for the run, too.
    std::function<void()> tell;
    TaskRunPtr run;
};
Guarded<std::vector<SentFile>>& sentFiles() { return lasting<sentFiles>(); }

ThreadPool& ends() {
    static ThreadPool& only = ThreadPool::ofProcess(0, 1, 1000, "classicEnds");
    return only;
}

// Tells the host of finished uploads. Its hooks may take long, and other uploads go on meanwhile.
ThreadPool& news() {
    static ThreadPool& only = ThreadPool::ofProcess(0, 10, 1000, "classicNews");
    return only;
}

TaskBook& book() { return tree().entries().book(); }

// Returns an open scan for a local file or folder, with the id of its memory card. The caller can pass this id as
// `card` if it knows it from the folder above.
OpenScan scanOf(int target, const QString& path, const QString& root, const QString& card = {}) {
    CloudFolder local;
    local.setlocalPath(path);
    local.setlocalStamp(card);
    if (card.isEmpty()) same::noteFolder(local);
    OpenScan scan{target, path, {}, root};
    if (!same::isFolderKnown(local)) scan.card = local.getlocalStamp();
    return scan;
}

// Returns whether another memory card has this path now.
bool isOnOtherCard(const QString& path, const QString& card) {
    CloudFolder local;
    local.setlocalPath(path);
    local.setlocalStamp(card);
    return same::hasOtherFolder(local);
}

void tellFailedFolder(const QString& path, int code) {
    NotifyRecord record;
    record.kind = NotifyRecord::Transfer;
    record.operation = "OP_UPLOAD";
    record.path = record.head = path;
    record.body = QString::number(code);
    ExecNotify(NotifyGeneral, EventTransferNotice, &record);
}

}  // namespace

// What all files and folders of one upload request share.
struct ICloudBase::UploadScan {
    QVector<QString>* failedFolders = nullptr;  // gets the folders that fail; null: the host isn't told of them
    int isOfficeFile = 0;
    OpenRequest request{Direction::Up};
    // By placeOf(): the ids of old list entries that stand for a file, although their local path is a folder now. When
    // this folder is uploaded, removeFormer() deletes the old entry.
    QHash<QString, int> former = {};
    QSet<int> listed = {};  // parent folders that were listed for this request

    bool isWanted() const { return request.isWanted(); }
    // Stores that these paths are still to be scanned. If the request is interrupted, the next login can continue it
    // (see OpenRequest).
    OpenRequest::Scans begin(int parentId, const QVector<QString>& paths) {
        OpenRequest::Scans scans;
        for (const QString& path : paths) scans << scanOf(parentId, path, path);
        request.goOn({}, scans);
        return scans;
    }
    // Returns a key for the local file and its target folder. It has the target's sid, not its node id, because each
    // request of a page makes a new node.
    static QString placeOf(const CloudFileBase& upload) {
        return QStringList{upload.getlocalPath(), upload.getpsid(), QString::number(upload.businessType),
                           upload.getbusinessRootSid()}
            .join('\n');
    }
    void findFormer(int account, const QVector<QString>& paths) {
        for (const FilePtr& entry : tree().at(tree().uploadList(account))) {
            const QString path = entry->getlocalPath();
            const bool isAsked = std::any_of(paths.begin(), paths.end(), [&](const QString& asked) {
                return path.startsWith(asked) && (path.size() == asked.size() || path[asked.size()] == '/');
            });
            const bool isOther = isAsked && entry->nodeType == NodeFile && QFileInfo(path).isDir() &&
                                 !isOnOtherCard(path, same::notedCard(*entry));
            if (isOther) former[placeOf(*entry)] = entry->id;
        }
    }
    void removeFormer(int target, const QString& folder) {
        const FilePtr asked = former.isEmpty() ? FilePtr() : tree().makeUploadNode(target, folder, {});
        if (const int id = asked ? former.value(placeOf(*asked), NoNode) : NoNode; id != NoNode)
            tree().delUploadList(id);
    }
    void tellFailure(int target, const QString& folder, int code) {
        if (!failedFolders) return;
        failedFolders->append(folder + ',' + QString::number(code));
        if (!classic::isOfOtherAccount(target)) tellFailedFolder(folder, code);
    }
};

// ---- what a page asks for ----

int ICloudBase::h5UploadEx(const QString& psid, int accountId, const QVector<QString>& paths,
                           QVector<QString>& failedFolders, int businessType, int catalogKind,
                           const QString& serverFilePath, const QString& businessRootSid, int, const QString& seqNo) {
    return h5Upload(psid, accountId, paths, &failedFolders, businessType, catalogKind, serverFilePath, businessRootSid,
                    seqNo);
}
int ICloudBase::h5UploadEx(const QString& psid, int accountId, const QVector<QString>& paths, int businessType,
                           int catalogKind, const QString& serverFilePath, const QString& businessRootSid, int,
                           const QString& seqNo) {
    return h5Upload(psid, accountId, paths, nullptr, businessType, catalogKind, serverFilePath, businessRootSid, seqNo);
}

int ICloudBase::h5Upload(const QString& psid, int accountId, const QVector<QString>& paths,
                         QVector<QString>* failedFolders, int businessType, int catalogKind,
                         const QString& serverFilePath, const QString& businessRootSid, const QString& seqNo) {
    awaitLists();
    UploadScan scan{failedFolders};
    tree().setSeqNo(seqNo);
    const QString target = upload::targetOf(psid.isEmpty() ? h5CurrentDirId() : psid, businessType, businessRootSid);
    const auto describe = [&] {
        return " psid = " + target + ", accId = " + QString::number(accountId) +
               ", paths.size = " + QString::number(paths.size()) + ", businessType = " + QString::number(businessType);
    };
    if (psid.isEmpty()) CLOUD_LOG(level::critical) << " i_psid is empty " << describe();
    if (target.isEmpty() || accountId == NoNode || paths.isEmpty())
        return REFUSED(1) << describe() << ", parameter is error";
    const int folder =
        addVirtualFolder(accountId, target, businessType, catalogKind, serverFilePath, businessRootSid, seqNo);
    if (folder != NoNode) return upload(folder, paths, scan);
    CLOUD_LOG(level::critical) << describe() << ", addVirtualFolder return failure ";
    return tree().getVirtualListFolder(accountId) ? int(task::DiskFull) : 1;
}

int ICloudBase::upload(int parentId, const QVector<QString>& paths, int, int isOfficeFile) {
    awaitLists();
    UploadScan scan{nullptr, isOfficeFile};
    return upload(parentId, paths, scan);
}
int ICloudBase::upload(int parentId, const QVector<QString>& paths, QVector<QString>& failedFolders, int,
                       int isOfficeFile) {
    awaitLists();
    UploadScan scan{&failedFolders, isOfficeFile};
    return upload(parentId, paths, scan);
}

int ICloudBase::upload(int parentId, const QVector<QString>& paths, UploadScan& scan) {
    const int account = tree().accountId(parentId);
    if (account == NoNode)
        return REFUSED(1) << " pid = " << parentId << ", paths = " << QStringList(paths.toList()).join(',')
                          << ", accountId was got failure.";
    const int active = book().topSums(account, Direction::Up).tasks;
    if (const int code = upload::refuseAboveLimit(paths, active, pages::Dialect::Classic, Links::Followed)) return code;
    manager().replaceID(parentId);
    const QVector<QString> known = same::knownPaths(paths, OpenRequest::localPaths(account, Direction::Up));
    scan.findFormer(account, known);
    int firstFailure = 0;
    for (const OpenScan& due : scan.begin(parentId, known)) {
        const QString path = due.localPath;
        const int code = scanForUpload(due, scan);
        if (code == 0) continue;
        if (firstFailure == 0) firstFailure = code;
        if (code == task::SpaceIsGone || !scan.isWanted()) return code;
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", path = " << path
                                   << ", uploadCreateDir return failure, err = " << code;
        if (code == task::TooDeep || code == task::TooDeepInSpace) pushTransferListError(task::TooDeep, 0, 0);
        if (parentId == m_currentDir) ResetCloudListUI();
    }
    pages::resetLists();
    h5PushTransferCount();
    return firstFailure;
}

// ---- limits ----

bool ICloudBase::checkLimit(const QString& localPath, int& count, int limit) {
    return upload::countFiles("checkLimit", localPath, count, limit, Links::Followed);
}

// ---- the scan ----

int ICloudBase::uploadCreateDirEx(int parentId, const QString& localPath, int, int isOfficeFile) {
    UploadScan scan{nullptr, isOfficeFile};
    return scanForUpload(scan.begin(parentId, {localPath}).first(), scan);
}
int ICloudBase::uploadCreateDirEx(int parentId, const QString& localPath, QVector<QString>& failedFolders, int,
                                  int isOfficeFile) {
    UploadScan scan{&failedFolders, isOfficeFile};
    return scanForUpload(scan.begin(parentId, {localPath}).first(), scan);
}

int ICloudBase::scanForUpload(const OpenScan& due, UploadScan& scan) {
    const int parentId = due.nodeId;
    const QString path = due.localPath.endsWith('/') ? due.localPath.chopped(1) : due.localPath;
    if (path.isEmpty()) return 1;
    if (QFileInfo(path).isDir() || isOnOtherCard(due.localPath, due.card)) return scanFolder(due, path, scan);
    if (const int failure = upload::whyUnreadable(path)) return listAsFailed(due, path, failure, scan);
    const FilePtr node = tree().makeUploadNode(parentId, path, QString::number(parentId));
    if (!node) return REFUSED(1) << " pid = " << parentId << ", path = " << path << ", makeUploadNode return failure. ";
    if (const auto file = node.dynamicCast<CloudFile>()) file->isOfficeFile = scan.isOfficeFile;
    OpenRequest::Scans nothing;
    return addUploads({node}, scan, due, nothing);
}

// Adds a file or folder that can't be uploaded to the list as failed. If the user starts it, it is tried again.
int ICloudBase::listAsFailed(const OpenScan& due, const QString& path, int failure, UploadScan& scan) {
    CLOUD_LOG(level::critical) << " pid = " << due.nodeId << ", path = " << path << ", left out. err = " << failure;
    if (!scan.isWanted()) return failure;
    const FilePtr entry = tree().makeUploadNode(due.nodeId, path, QString::number(due.nodeId), failure);
    if (entry) same::noteCard(*entry, due.card);
    OpenRequest::Scans nothing;
    if (!entry || addUploads({entry}, scan, due, nothing) != 0) scan.request.hasFailed(failure);
    return failure;
}

// Finds or creates the folder at the service for this local folder. If the local folder can't be read, no empty folder
// is created. A "stop all" doesn't wait for the service's answer: if the folder was created, the next upload finds it.
int ICloudBase::findOrCreate(const QString& path, int parentId, UploadScan& scan, int& folder) {
    std::vector<DirectoryEntry> entries;
    if (const int failure = upload::whyUnreadable(path)) return failure;
    if (!listDirectory(path, entries)) return upload::whyUnlisted(path);
    if (const qint64 failure = scan.request.outOfReach()) return int(failure);
    const Patience patience([&scan] { return !scan.isWanted(); }, Patience::Everything, 1);
    const int code = findOrCreateAtService(path, parentId, scan, folder);
    if (task::isUnreachable(code)) scan.request.hasFailed(code);
    return code;
}

// Finds or creates the folder in the folder `parentId`. If the tree has one of this name, `parentId` is listed first,
// unless this request has already listed it: another client may have renamed, moved or deleted the folder.
int ICloudBase::findOrCreateAtService(const QString& path, int parentId, UploadScan& scan, int& folder) {
    const QFileInfo local(path);
    if (!scan.listed.contains(parentId) && tree().childFolder(parentId, local.fileName()) != NoNode) {
        const qint64 code = manager().refreshDirInfo(parentId);
        if (task::isUnreachable(code)) return int(code);
        if (code == task::Ok) scan.listed.insert(parentId);
    }
    const FilePtr parent = tree().at(parentId);
    const QString above = parent ? parent->getsid() : QString();
    const auto create = [&] { return manager().UploadcreateDir(local.fileName(), parentId, &folder); };
    const qint64 code = create();
    if (code != task::ParentMissing && code != task::UnknownToClassic) return int(code);
    // Somebody has deleted the parent folder at the service. If an upload had created it, bringBack() creates it again.
    const auto isUnwanted = [&scan] { return !scan.isWanted(); };
    const qint64 refusal = manager().bringBack(parentId, above, local.path(), scan.request.era(), isUnwanted);
    return int(refusal == task::Ok ? create() : refusal);
}

// Adds uploads for the files of a folder, then scans the folders in it.
int ICloudBase::scanFolder(const OpenScan& due, const QString& path, UploadScan& scan) {
    const int parentId = due.nodeId;
    if (!scan.isWanted()) return task::StopRequested;
    const auto leaveForNextLogin = [&] {
        scan.request.hasFailed(task::DiskFull);  // as after a full disk, the next login looks for these files again
        scan.tellFailure(parentId, path, task::LocalFileMissing);
        return int(task::LocalFileMissing);
    };
    if (isOnOtherCard(due.localPath, due.card)) return leaveForNextLogin();
    int folder = NoNode, code = findOrCreate(path, parentId, scan, folder);
    const auto isUnwanted = [&scan] { return !scan.isWanted(); };
    qint64 refusal = task::Ok;
    // If the target folder has no sid, another thread is creating it again at the service, or the process was killed
    // during that. bringBack() waits for the other thread, or creates the folder itself.
    const auto awaitPlace = [&] {
        const FilePtr place = tree().at(folder);
        if (refusal != task::Ok || !place || !place->getsid().isEmpty()) return;
        const Patience patience(isUnwanted, Patience::Everything, 1);
        refusal = manager().bringBack(folder, {}, path, scan.request.era(), isUnwanted);
        if (task::isUnreachable(refusal)) scan.request.hasFailed(refusal);
    };
    FolderContents contents(path, folder, awaitPlace);
    if (code == 0 && !contents.read()) code = upload::whyUnlisted(path);
    if (code == 0 && contents.firstFailure() != 0) code = int(refusal);  // refusal is 0 if only single files failed
    if (code != 0 && !scan.isWanted()) return task::StopRequested;
    OpenRequest::Scans below;
    for (int i = 0; i < contents.folderNumber(); ++i) {
        const QString inside = contents.folder(i);
        const bool isElsewhere = isOnOtherCard(inside, due.card);  // for example, a link leads to another disk
        below << scanOf(folder, inside, due.root, isElsewhere ? QString() : due.card);
    }
    if (isOnOtherCard(due.localPath, due.card)) return leaveForNextLogin();  // it was exchanged meanwhile
    if (code != 0) {
        listAsFailed(due, path, code, scan);
        scan.tellFailure(parentId, path, code);
        return code;
    }
    pushH5LoadCurrentPage(folder);
    scan.removeFormer(parentId, path);

    int firstFailure = contents.firstFailure();
    if (const int refusal = addUploads(contents.files(), scan, due, below)) {
        firstFailure = refusal;
        if (scan.isWanted()) scan.tellFailure(parentId, path, refusal);
    }
    if (!QFileInfo::exists(path))
        return REFUSED(1) << " pid = " << parentId << ", path = " << path << ", dir is not exists. ";
    for (int i = 0; i < below.size(); ++i) {
        const int result = scanFolder(below[i], contents.folder(i), scan);
        if (firstFailure == 0) firstFailure = result;
        if (!scan.isWanted()) break;
    }
    return firstFailure;
}

// Adds long lists in parts, so that other threads can use the database in between.
int ICloudBase::addUploads(const QVector<FilePtr>& nodes, UploadScan& scan, const OpenScan& done,
                           QVector<OpenScan>& below) {
    if (nodes.isEmpty()) scan.request.goOn(done, below);
    for (int first = 0; first < nodes.size(); first += NodesAtOnce) {
        if (first > 0) NetClient::pause(PauseBetweenMs);
        QVector<FilePtr> part = nodes.mid(first, NodesAtOnce);
        const auto noteRest = [&] {
            if (first + NodesAtOnce >= nodes.size()) scan.request.replace(done, below);
        };
        const auto add = [&] {
            part = scan.request.notLeftOut(done, part);
            if (part.isEmpty()) noteRest();
            const int code = part.isEmpty() ? 0 : tree().addUploadNode(part, scan.request.era(), noteRest);
            if (code == 0) addToUploadQueue(part);
            return code;
        };
        if (scan.request.admit(part, add) != 0) {
            const bool haveRows =
                std::none_of(part.begin(), part.end(), [](const FilePtr& node) { return node->id == NoNode; });
            if (haveRows || !scan.isWanted()) return 1;
            scan.request.hasFailed(task::DiskFull);
            return int(task::DiskFull);
        }
        for (const FilePtr& node : part) sendAgainIfSaved(node, scan.request.era());
    }
    return 0;
}

// Called for each requested file, which may have changed since an older upload began. If that upload still has bytes to
// send, it is told to check the file once more. Otherwise this waits in the background until the upload has ended, and
// adds another one if the file has changed.
void ICloudBase::sendAgainIfSaved(const FilePtr& node, Era era) {
    const FilePtr known = tree().at(node->id);
    const QString key = TreeEntries::key(node->id);
    if (!known || known == node) return;
    if (known->currentSize < known->size) return book().transferAgain({key});
    inBackground([this, node, known, key, era] {
        book().awaitRun(key, std::chrono::seconds(30));
        const auto* const file = dynamic_cast<const CloudFile*>(known.data());
        const FileStamp now = fileStamp(node->getlocalPath());
        if (!file || !now.exists() || same::isUnwritten(*file, now) || !(book().era(Direction::Up) == era)) return;
        // This lock is held while an upload's run ends and its entry leaves the list. So if the entry is still there,
        // the upload hasn't finished.
        if (const auto step = CloudDb::instance()->hold(); book().at(key) == known) {
            if (known->error == result::FileChanged) book().start({key});
            return;
        }
        if (task::state(known->status) != task::State::Finished) return;  // it was stopped meanwhile
        node->id = NoNode;
        if (tree().addUploadNode({node}, era) == 0) addToUploadQueue(QVector<FilePtr>{node});
    });
}

// No caller waits for a result, so the host is told of folders that fail.
void ICloudBase::goOnWithUploads(int account, Era era) {
    for (const QString& key : OpenRequest::leftOf(account, Direction::Up)) {
        QVector<QString> failedFolders;
        UploadScan scan{&failedFolders, 0, OpenRequest(Direction::Up, key, era)};
        for (const OpenScan& due : scan.request.left()) {
            if (!scan.isWanted()) return;
            if (tree().at(due.nodeId))
                scanForUpload(due, scan);
            else  // the target folder is gone, so no list entry can show the failure
                scan.tellFailure(due.accountId, due.localPath, int(task::ParentMissing));
        }
        pages::resetLists();
    }
}

// Creates the folders at the service, but only collects the files. The caller adds their uploads.
int ICloudBase::uploadCreateDir(int parentId, const QString& localPath, const QString&, QVector<FilePtr>& nodes, int) {
    const QFileInfo info(localPath);
    if (info.isFile()) {
        const FilePtr node = tree().makeUploadNode(parentId, localPath, QString::number(parentId));
        if (node) nodes << node;
        return node ? 0 : 1;
    }
    if (!info.isDir())
        return REFUSED(1) << " pid = " << parentId << ", path = " << localPath << ", type of file is nuknow. ";
    std::vector<DirectoryEntry> entries;
    UploadScan scan;
    int folder = NoNode, code = findOrCreate(localPath, parentId, scan, folder);
    if (code == 0 && !listUploadable(localPath, entries, Links::Followed)) code = upload::whyUnlisted(localPath);
    for (size_t i = 0; i < entries.size() && code == 0; ++i)
        code = uploadCreateDir(folder, localPath + '/' + entries[i].name, {}, nodes, 0);
    if (code != 0)
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", name = " << info.fileName()
                                   << ", path = " << localPath << ", createDir return failure. err = " << code;
    return code;
}

int ICloudBase::uploadGetPidGroup(const QString& psid, int accountId) {
    const auto root = tree().getRootGroupFolder(accountId);
    const FilePtr folder = root ? tree().atBySid(psid, root->id, true, CloudDb::sid, true) : FilePtr();
    if (folder && folder->nodeType == NodeFolder) return folder->id;
    CLOUD_LOG(level::critical) << " folder not found, accId = " << accountId << ", directoryID = " << psid;
    return NoNode;
}

// ---- the queue ----

void ICloudBase::addToUploadQueue(const QVector<int>& ids) { book().queueWhenReady(TreeEntries::keys(ids)); }

void ICloudBase::addToUploadQueue(const QVector<FilePtr>& nodes) {
    QVector<int> ids;
    for (const FilePtr& node : nodes) {
        if (!node) continue;
        if (node->id != NoNode)
            ids << node->id;
        else
            CLOUD_LOG(level::critical) << " failed, id = -1, file = " << node->getname()
                                       << ", path = " << node->getlocalPath();
    }
    addToUploadQueue(ids);
}

bool ICloudBase::isUploading(int id) {
    const FilePtr task = book().at(TreeEntries::key(id));
    return task && task->operType == OperUpload && book().hasRun(TreeEntries::key(id));
}

// ---- the workers ----

// After a failed upload: when this thread may begin the next one.
static thread_local Clock::time_point nextStart;

bool ICloudBase::awaitNextStart() {
    const auto rest = std::chrono::duration_cast<milliseconds>(nextStart - Clock::now());
    return rest <= milliseconds(0) || sleep(rest);
}

int ICloudBase::doUpload(int id) {
    if (!awaitNextStart()) return 0;
    const FilePtr node = tree().at(id);
    if (!node) return REFUSED(1) << " id = " << id << ", CloudFile struct was got failure.";
    const task::State state = task::state(node->status);
    // The id may have been queued twice, or the state may have changed since.
    if (state != task::State::Waiting || book().hasRun(TreeEntries::key(id))) return 0;
    if (const auto folder = node.dynamicCast<CloudFolder>()) return doUploadFolder(folder);
    if (QFileInfo(node->getlocalPath()).isDir()) return scanAgain(node);
    if (const auto file = node.dynamicCast<CloudFile>()) return doUploadFile(file);
    return 1;
}

// Scans a list entry whose local path is a folder. Either an earlier scan of the folder has failed, or the folder has
// replaced a file.
int ICloudBase::scanAgain(const FilePtr& entry) {
    // Begin the request before taking the run. Then a "stop all" that comes in between ends the request, and the folder
    // isn't uploaded.
    UploadScan scan{nullptr, 0, OpenRequest(Direction::Up, newTaskLsid(), book().era(Direction::Up))};
    TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(entry->id));
    if (!run || !run->begin()) return 0;
    if (!tree().at(entry->realDownloadId)) {
        run->end(task::ParentMissing);
        return task::ParentMissing;
    }
    const QString path = entry->getlocalPath();
    OpenRequest::Scans scans{scanOf(entry->realDownloadId, path, path, same::notedCard(*entry))};
    bool isNoted = false;
    {
        const auto step = CloudDb::instance()->hold();
        // In one transaction, so that a killed process leaves either the list entry or the open scan. Then the folder
        // is uploaded once.
        DbTransaction transaction(*CloudDb::instance());
        scan.request.goOn({}, scans);
        const bool isWanted = scans.first().id != NoNode && !run->isRevoked();
        isNoted = isWanted && CloudDb::instance()->del(entry->id) && transaction.commit();
        if (isNoted) tree().delUploadList(entry->id);
    }
    if (!isNoted) {                // the local disk is full, or the run was revoked
        run->end(task::DiskFull);  // doesn't store this code if the run was revoked
        RefreshListUI(41, 7);
        return task::DiskFull;
    }
    run.reset();
    const int code = scanForUpload(scans.first(), scan);
    pages::resetLists();
    h5PushTransferCount();
    return code;
}

// Only sends the file. endSent() stores the end of many uploads together, while this worker sends the next file.
// Storing each end by itself would take longer than sending a small file.
int ICloudBase::doUploadFile(QSharedPointer<CloudFile> file) {
    constexpr int DistanceMs = 3000;
    if (!file) return 1;
    const int id = file->id, account = tree().accountId(id);
    const auto endLater = [&](const TaskRunPtr& run, bool isSent) {
        const auto tell = [this, use = m_use, file, account, isSent] {
            if (!classic::isOfOtherAccount(account)) pushChangedFolder(file, account, isSent);
            h5PushTransferCount();
        };
        run->handOver();
        sentFiles()->push_back({tell, run});
        ends().enqueue(endSent);
        if (ends().isStopped()) endSent();
    };
    const int code = int(manager().sendOnly(id, endLater));
    checkError(account, code);
    // Only after a failure the next upload waits. Otherwise the code just means that the file had no run, for example
    // because its id was queued twice. It doesn't wait for missing files either: there are thousands if a disk isn't
    // mounted.
    if (code != 0 && task::state(file->status) == task::State::Held) {
        if (code != result::FileMissing) nextStart = Clock::now() + NetClient::pauseTime(DistanceMs);
        RefreshListUI(41, 7);
    }
    return code;
}

void ICloudBase::endSent() {
    constexpr milliseconds TimeForMore(10);
    if (sentFiles()->empty()) return;  // an earlier call has already ended all sent files
    sleep(TimeForMore);
    std::vector<SentFile> files = sentFiles().take();
    // This thread may have been busy since these files were sent, and the user may have saved some of them meanwhile.
    const std::vector<SentFile> saved =
        takeIf(files, [](const SentFile& file) { return same::isSavedSinceSent(*file.run->task()); });
    for (const SentFile& file : saved) file.run->end(result::FileChanged);
    // The copy of `tell` lets endWork() wait until the host has been told.
    if (!saved.empty()) news().enqueue([use = saved.front().tell] { RefreshListUI(41, 7); });
    const QVector<Ending> endings =
        tree().entries().endAll(mapped<QVector<TaskRunPtr>>(files, &SentFile::run), task::Ok);
    std::vector<std::function<void()>> finished;
    for (size_t i = 0; i < files.size(); ++i)
        if (endings[int(i)] == Ending::Finished) finished.push_back(files[i].tell);
    if (finished.empty()) return;
    news().enqueue([finished] {
        for (const auto& tell : finished) tell();
        pages::resetLists();
    });
}

int ICloudBase::doUploadFolder(QSharedPointer<CloudFolder> folder) {
    if (!folder) return 1;
    const int id = folder->id;
    TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(id));
    if (!run || !run->begin()) return 0;
    const QString root = folder->getdownRootDir();
    const QStringList names =
        root.isEmpty() ? QStringList(folder->getname()) : RelativePath(root, folder->getlocalPath());
    const int target = folder->realDownloadId, parent = target != NoNode ? target : int(folder->pid);
    const int code = int(manager().UploadcreateDir(names, parent, nullptr));
    if (code != 0) {
        run->end(code);
        return code;
    }
    tree().delUploadList(id);
    // End the run before the hooks below: in a hook, the host may wait until no transfer has a run.
    run.reset();
    pushH5LoadCurrentPage(parent);
    ResetListUI(41, 7);
    ResetCloudListUI();
    RefreshCloudFolderUI();
    h5PushTransferCount();
    return 0;
}

bool ICloudBase::checkNetwork() {
    if (isNetworkUp()) return true;
    const QString text = QObject::tr("The current network is abnormal. Please check the network condition.");
    StartWaitingUI(10, nullptr, text);
    StopWaitingUI(10, nullptr, text);
    return false;
}
