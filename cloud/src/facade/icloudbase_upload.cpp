// The way up: from what a page asks for, through the scan of its folders, to the workers.
#include <QDir>
#include <QSet>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/http/networkmonitor.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "base/results.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "classictree.h"
#include "facade/icloudbase.h"
#include "net/netclient.h"
#include "openrequest.h"
#include "pages/localfiles.h"
#include "pages/messages.h"
#include "platform/directory.h"
#include "uploadadmission.h"

using Clock = std::chrono::steady_clock;
using classic::manager;
using classic::tree;
using std::chrono::milliseconds;

namespace {

constexpr int MostUploads = 50000, MostOfHighestLevel = 100000, HighestVipLevel = 3;
constexpr int NodesAtOnce = 3000, PauseBetweenMs = 300;

TaskBook& book() { return tree().entries().book(); }

void tellFailedFolder(const QString& path, int code) {
    NotifyRecord record;
    record.kind = NotifyRecord::Transfer;
    record.operation = "OP_UPLOAD";
    record.path = record.head = path;
    record.body = QString::number(code);
    ExecNotify(NotifyGeneral, EventTransferNotice, &record);
}

// Qt's listings pass over names that can't be decoded, and end where the disk fails.
bool isListedInFull(const QString& folder) {
    std::vector<DirectoryEntry> entries;
    return listDirectory(folder, entries) &&
           std::none_of(entries.begin(), entries.end(), [&](const DirectoryEntry& entry) {
               const bool isOdd = entry.name.contains(QChar::ReplacementCharacter) && !entry.name.startsWith('.');
               return isOdd && !QFileInfo::exists(folder + '/' + entry.name);
           });
}

}  // namespace

// What one request has in common, down to its last folder.
struct ICloudBase::UploadScan {
    QVector<QString>* failedFolders = nullptr;  // whoever wants them also has the host told
    int isOfficeFile = 0;
    OpenRequest request{Direction::Up};
    QSet<QString> above = {};  // the folders on the way here: a link may lead back to one

    bool isWanted() const { return request.isWanted(); }
    // Notes what is asked for.
    OpenRequest::Scans begin(int parentId, const QVector<QString>& paths) {
        OpenRequest::Scans scans;
        for (const QString& path : paths) scans << OpenScan{parentId, path, {}, path};
        request.goOn({}, scans);
        return scans;
    }
    // As if the walk had come there from what was asked for.
    void enter(const OpenScan& scan) {
        above.clear();
        for (QString path = scan.localPath; path.size() > scan.root.size();) {
            path.truncate(path.lastIndexOf('/'));
            above.insert(QFileInfo(path).canonicalFilePath());
        }
    }
    bool hasComeFrom(const QString& realPath) const {
        const bool isLoop = above.contains(realPath);
        if (isLoop) CLOUD_LOG(level::critical) << ", path = " << realPath << ", a link leads back to it from below";
        return isLoop;
    }
    void tellFailure(const QString& folder, int code) {
        if (!failedFolders) return;
        failedFolders->append(folder + ',' + QString::number(code));
        tellFailedFolder(folder, code);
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
    if (target.isEmpty() || accountId == NoNode || paths.isEmpty()) {
        CLOUD_LOG(level::critical) << describe() << ", parameter is error";
        return 1;
    }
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
    if (account == NoNode) {
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", paths = " << QStringList(paths.toList()).join(',')
                                   << ", accountId was got failure.";
        return 1;
    }
    if (const int code = refuseAboveLimit(account, paths)) return code;
    manager().replaceID(parentId);
    int firstFailure = 0;
    for (const OpenScan& due : scan.begin(parentId, paths)) {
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

int ICloudBase::refuseAboveLimit(int account, const QVector<QString>& paths) {
    const int level = AccountManager::instance()->getUserVipLevel();
    const int limit = level == HighestVipLevel ? MostOfHighestLevel : MostUploads;
    const int active = book().topSums(account, Direction::Up).tasks;
    int total = 0;
    for (const QString& path : paths) {
        int count = 0;
        const bool isTooLarge = checkLimit(path, count, limit);
        total += count;
        if (!isTooLarge && total + active <= limit) continue;
        const int code = isTooLarge ? upload::TooManyFiles : upload::TooManyTasks;
        CLOUD_LOG(level::critical) << ", upload list limit " << limit << ", path = " << path
                                   << ", pathCount = " << total << ", uplaodListCount = " << active
                                   << ", vip level = " << level << ", err = " << code;
        pushTransferListError(code, active, total);
        return code;
    }
    return 0;
}

bool ICloudBase::checkLimit(const QString& localPath, int& count, int limit) {
    return pages::countFiles("checkLimit", localPath, count, limit);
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
    const QFileInfo info(path);
    if (!path.isEmpty() && info.isDir()) return scanFolder(due, path, scan);
    const FilePtr node =
        !path.isEmpty() && info.isFile() ? tree().makeUploadNode(parentId, path, QString::number(parentId)) : FilePtr();
    if (!node) {
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", path = " << path
                                   << ", makeUploadNode return failure. ";
        return 1;
    }
    if (const auto file = node.dynamicCast<CloudFile>()) file->isOfficeFile = scan.isOfficeFile;
    OpenRequest::Scans nothing;
    return addUploads({node}, scan, due, nothing);
}

// The tree may still have one that somebody has deleted at the service since. Nothing could go there.
static int findOrCreate(const QString& name, int parentId, int& folder) {
    const int known = tree().childFolder(parentId, name);
    int code = int(manager().UploadcreateDir(name, parentId, &folder));
    const bool isGone = code == 0 && folder == known && manager().refreshDirInfo(folder) == task::UnknownToClassic;
    if (isGone && manager().refreshDirInfo(parentId) == 0)
        code = int(manager().UploadcreateDir(name, parentId, &folder));
    return code;
}

// Its files are on their way before its folders are looked at.
int ICloudBase::scanFolder(const OpenScan& due, const QString& path, UploadScan& scan) {
    const int parentId = due.nodeId;
    if (!scan.isWanted()) return task::StopRequested;
    const QString name = QFileInfo(path).fileName(), real = QFileInfo(path).canonicalFilePath();
    if (scan.hasComeFrom(real)) return 0;
    int folder = NoNode, code = upload::whyUnreadable(path);
    if (code == 0) code = findOrCreate(name, parentId, folder);
    if (code != 0) {
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", name = " << name << ", path = " << path
                                   << ", createDir return failure. err = " << code;
        scan.request.hasFailed(code);
        scan.tellFailure(path, code);
        return code;
    }
    pushH5LoadCurrentPage(folder);

    int firstFailure = isListedInFull(path) ? 0 : 1;  // what can be had goes up, but nobody is to take it for all
    QVector<FilePtr> nodes;
    const QDir local(path);
    for (const QString& file : local.entryList(QDir::Files, QDir::Unsorted)) {
        const FilePtr node = tree().makeUploadNode(folder, path + '/' + file, QString::number(folder));
        if (node) {
            nodes << node;
            continue;
        }
        CLOUD_LOG(level::critical) << " path = " << path + '/' + file << ", makeUploadNode return failure. ";
        firstFailure = 1;
    }
    OpenRequest::Scans below;
    for (const QString& name : local.entryList(QDir::AllDirs | QDir::NoDotAndDotDot, QDir::Unsorted))
        below << OpenScan{folder, path + '/' + name, {}, due.root};
    if (const int refusal = addUploads(nodes, scan, due, below)) {
        firstFailure = refusal;
        if (scan.isWanted()) scan.tellFailure(path, refusal);
    }
    if (!local.exists()) {
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", path = " << path << ", dir is not exists. ";
        return 1;
    }
    scan.above.insert(real);
    for (const OpenScan& next : qAsConst(below)) {
        const int result = scanFolder(next, next.localPath, scan);
        if (firstFailure == 0) firstFailure = result;
        if (!scan.isWanted()) break;
    }
    scan.above.remove(real);
    return firstFailure;
}

// In parts, so that others can use the tables meanwhile.
int ICloudBase::addUploads(const QVector<FilePtr>& nodes, UploadScan& scan, const OpenScan& done,
                           QVector<OpenScan>& below) {
    if (nodes.isEmpty()) scan.request.goOn(done, below);
    for (int first = 0; first < nodes.size(); first += NodesAtOnce) {
        if (first > 0) NetClient::pause(PauseBetweenMs);
        const QVector<FilePtr> part = nodes.mid(first, NodesAtOnce);
        const auto noteRest = [&] {
            if (first + NodesAtOnce >= nodes.size()) scan.request.replace(done, below);
        };
        const auto add = [&] {
            const int code = tree().addUploadNode(part, scan.request.era(), noteRest);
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

// A file that is asked for again may have been saved anew while its last bytes went. Its entry is about to end then, and
// takes nothing up any more. One that still has bytes to send notices the change by itself.
void ICloudBase::sendAgainIfSaved(const FilePtr& node, Era era) {
    const FilePtr known = tree().at(node->id);
    const QString key = TreeEntries::key(node->id);
    if (!known || known == node || known->currentSize < known->size || !book().hasRun(key)) return;
    inBackground([this, node, known, key, era] {
        book().awaitRun(key, std::chrono::seconds(30));
        const auto* const file = dynamic_cast<const CloudFile*>(known.data());
        const FileStamp now = fileStamp(node->getlocalPath());
        if (!file || !now.exists() || same::isStampOf(*file, now) || !(book().era(Direction::Up) == era)) return;
        if (tree().at(known->id) == known) {
            if (known->error == result::FileChanged) book().start({key});
            return;
        }
        node->id = NoNode;
        if (tree().addUploadNode({node}, era) == 0) addToUploadQueue(QVector<FilePtr>{node});
    });
}

// The host is told of folders that fail: nobody waits for a result.
void ICloudBase::goOnWithUploads(int account, Era era) {
    for (const QString& key : OpenRequest::leftOf(account, Direction::Up)) {
        QVector<QString> failedFolders;
        UploadScan scan{&failedFolders, 0, OpenRequest(Direction::Up, key, era)};
        for (const OpenScan& due : scan.request.left()) {
            if (!scan.isWanted()) return;
            scan.enter(due);
            if (tree().at(due.nodeId)) scanForUpload(due, scan);
        }
        pages::resetLists();
    }
}

// Only collects the files; whoever asks queues them.
int ICloudBase::uploadCreateDir(int parentId, const QString& localPath, const QString&, QVector<FilePtr>& nodes, int) {
    UploadScan scan;
    return collectUploads(parentId, localPath, nodes, scan);
}

int ICloudBase::collectUploads(int parentId, const QString& localPath, QVector<FilePtr>& nodes, UploadScan& scan) {
    const QFileInfo info(localPath);
    if (info.isFile()) {
        const FilePtr node = tree().makeUploadNode(parentId, localPath, QString::number(parentId));
        if (node) nodes << node;
        return node ? 0 : 1;
    }
    if (!info.isDir()) {
        CLOUD_LOG(level::critical) << " pid = " << parentId << ", path = " << localPath << ", type of file is nuknow. ";
        return 1;
    }
    const QString real = info.canonicalFilePath();
    if (scan.hasComeFrom(real)) return 0;
    int folder = NoNode;
    int code = findOrCreate(info.fileName(), parentId, folder);
    scan.above.insert(real);
    const QStringList names = QDir(localPath).entryList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Unsorted);
    for (int i = 0; i < names.size() && code == 0; ++i)
        code = collectUploads(folder, localPath + '/' + names[i], nodes, scan);
    scan.above.remove(real);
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

void ICloudBase::addToUploadQueue(const QVector<int>& ids) { book().call(TreeEntries::keys(ids)); }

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
    return std::any_of(m_uploadConsumers.cbegin(), m_uploadConsumers.cend(),
                       [id](const Consumer* consumer) { return consumer->consuming() == id; });
}

// ---- the workers ----

// After a failure a worker leaves the service in peace for a while.
static thread_local Clock::time_point nextStart;

bool ICloudBase::awaitNextStart() {
    const auto rest = std::chrono::duration_cast<milliseconds>(nextStart - Clock::now());
    return rest <= milliseconds(0) || sleep(rest);
}

int ICloudBase::doUpload(int id) {
    if (!awaitNextStart()) return 0;
    const FilePtr node = tree().at(id);
    if (!node) {
        CLOUD_LOG(level::critical) << " id = " << id << ", CloudFile struct was got failure.";
        return 1;
    }
    const task::State state = task::state(node->status);
    if (state != task::State::Waiting || book().hasRun(TreeEntries::key(id))) return 0;  // its id came late, or twice
    if (const auto folder = node.dynamicCast<CloudFolder>()) return doUploadFolder(folder);
    if (const auto file = node.dynamicCast<CloudFile>()) return doUploadFile(file);
    return 1;
}

// The manager ends the task; here the host is told.
int ICloudBase::doUploadFile(QSharedPointer<CloudFile> file) {
    constexpr int DistanceMs = 3000;
    if (!file) return 1;
    const int id = file->id, account = tree().accountId(id);
    bool isSent = false;
    const int code = int(manager().uploadOnly(id, isSent));
    checkError(account, code);
    if (code != 0) {
        nextStart = Clock::now() + NetClient::pauseTime(DistanceMs);
        RefreshListUI(41, 7);
        return code;
    }
    if (file->status != STATUS_UP_FINISH) return 0;
    pushChangedFolder(file, account, isSent);
    pages::resetLists();
    h5PushTransferCount();
    return 0;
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
    run.reset();  // the host may wait for the end of all transfers when it hears of this one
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
