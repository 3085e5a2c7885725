// Transfers of the classic tree, each with its task's run.
#include "account/mailaccount.h"
#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "db/treenodes.h"
#include "disk/cloudmanager.h"
#include "disk/downloadrun.h"
#include "disk/foldercreation.h"
#include "disk/taskfacts.h"
#include "net/filetransfer.h"

namespace {

CloudCache& tree() { return *Singleton<CloudCache>::instance(); }

QString sidOf(const QSharedPointer<CloudFolder>& folder) { return folder ? folder->getsid() : QString(); }

// Names the folder at the service to which the file goes.
CloudNetUploadRequestParam targetOf(const CloudFile& file) {
    constexpr int album = 112, albumFile = 110, music = 113, musicFile = 300;
    const auto folder = tree().getCloudFolderById(file.realDownloadId);
    CloudNetUploadRequestParam target;
    target.folderID = sidOf(folder);  // the folder may have a new id by now
    target.serverPath = target.folderID.isEmpty() ? file.getserverFilePath() : folder->getserverFilePath();
    if (target.folderID.isEmpty()) target.folderID = file.getuploadPsid();
    const int type = folder ? folder->type.loadAcquire() : 0;
    if (type == music) target.fileType = musicFile;
    if (type != album) return target;
    target.fileType = albumFile;
    if (target.serverPath.isEmpty()) target.serverPath = "00019700101000000001/00019700101000000085/" + target.folderID;
    return target;
}

bool isFolderGone(qint64 code) { return code == task::ParentMissing || code == task::UnknownToClassic; }

}  // namespace

qint64 CloudManager::transfer(int id, const Transfer& work, const TellEnds& tellEnds) {
    const TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(id));
    const auto file = run ? run->task().dynamicCast<CloudFile>() : nullptr;
    if (!file) {
        // This is normal, because an id can be queued twice.
        CLOUD_LOG(level::info) << " id = " << id << ", no file that waits for its transfer";
        return net::Failed;
    }
    if (!run->begin()) return net::Success;  // revoked, for example by a pause
    const qint64 code = task::codeOf([&] { return work(run, file); });
    if (!run->isMine()) return net::Success;  // handed over: another thread ends the run
    const Ending ending = tree().entries().end(run, code);
    if (tellEnds) tellEnds({run}, {ending}, code);
    if (ending != Ending::Failed) return net::Success;
    CLOUD_LOG(level::critical) << " name = " << file->getname() << ", sid = " << file->getsid() << ", err = " << code;
    return code;
}

// Uploads the file. Somebody may delete its folder at the service at any time, even while the last bytes are sent. Then
// the folder is created again, unless the user seems to have chosen it as the target.
qint64 CloudManager::sendToItsFolder(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) {
    constexpr int MostFolders = 5;
    const auto isRevoked = [&run] { return run->isRevoked(); };
    const Era era = tree().entries().book().era(Direction::Up);
    for (int number = 1;; ++number) {
        const auto folder = tree().getCloudFolderById(file->realDownloadId);
        const QString known = sidOf(folder);
        const CloudNetUploadRequestParam target = targetOf(*file);
        // A family's files and its music can have the same id. listTogether() tells them apart by this type.
        file->netCatalogType = target.fileType;
        if (file->getpsid() != target.folderID) {  // begin again: a begun upload would go to the old folder
            file->askedAt = 0;
            keepFacts(run->store(), file,
                      {{CloudDiskDb::psid, target.folderID},
                       {CloudDiskDb::sid, QString()},
                       {CloudDiskDb::taskId, QString()},
                       {CloudDiskDb::MD5, QString()},
                       {CloudDiskDb::status2, STAGE_NONE},
                       {CloudDiskDb::currentSize, 0}});
        }
        const qint64 sent = sendFile(run, file, target);
        const bool isDone = sent == task::Ok || sent == task::RapidUpload;
        const bool isThere = isDone ? sidOf(folder) == known : !isFolderGone(sent);
        if (isThere) return sent;
        if (number == MostFolders) return task::ParentMissing;  // even if the file has arrived: its folder is gone
        const QString localFolder = QFileInfo(file->getlocalPath()).path();
        if (const qint64 code = bringBack(file->realDownloadId, target.folderID, localFolder, era, isRevoked))
            return code;
        if (sidOf(folder) == target.folderID) return sent;  // the folder exists after all: `sent` is the result
    }
}

// Uploads the files again that went into the folder when it had its former id.
static qint64 sendAgain(int folder, const QString& formerSid, Era era) {
    TaskBook& book = tree().entries().book();
    {
        // While this lock is held, no upload moves from the task book to the finished list. So each upload is found by
        // this search or by the next one.
        const auto step = CloudDb::instance()->hold();
        // Some files are sent, but not yet in the finished list. When their runs end, they are uploaded once more.
        book.transferAgain(lsidsOf(filtered(book.inWork(Direction::Up), [&](const CloudFileBasePtr& entry) {
            return entry->realDownloadId == folder && entry->getpsid() == formerSid &&
                   entry->currentSize >= entry->size;
        })));
    }
    QVector<int> arrived;
    QVector<CloudFileBasePtr> again;
    for (const int id : CloudDb::instance()->fetchId(folder, tree().getFinishList(folder), CloudDb::realDownloadId)) {
        const auto entry = tree().at(id);
        const bool isLost = entry && entry->status == STATUS_UP_FINISH && entry->getpsid() == formerSid;
        const QString path = isLost ? entry->getlocalPath() : QString();
        const auto node = isLost ? tree().makeUploadNode(folder, path, QString::number(folder)) : nullptr;
        if (!node) continue;
        again << node;
        arrived << id;
    }
    if (again.isEmpty()) return task::Ok;
    if (tree().addUploadNode(again, era) != 0) return task::DiskFull;
    tree().delFinishList(arrived);
    book.queueWhenReady(TreeEntries::keys(idsOf(again)));
    return task::Ok;
}

qint64 CloudManager::bringBack(int id, const QString& goneSid, const QString& localFolder, Era era,
                               const std::function<bool()>& isStopped) {
    const NameInWork turn(accountOf(id) + '/', isStopped);  // one thread per account: others may need the same folders
    return turn.isMine() ? recreate(id, goneSid, localFolder, era) : task::StopRequested;
}

// Creates the folder again, with the folders below it and the missing ones above it. If it isn't named like
// the local folder, the user has chosen it as the upload's target. Then it isn't created again, but keeps its id: a
// later start works if the user has restored it.
qint64 CloudManager::recreate(int id, const QString& goneSid, const QString& localFolder, Era era, bool isAboveNew) {
    const auto folder = tree().getCloudFolderById(id);
    const auto above = folder ? tree().getCloudFolderById(folder->pid) : nullptr;
    const bool isOfUpload =
        above && above->type != TransferListNode && folder->getname() == QFileInfo(localFolder).fileName();
    if (!isOfUpload) return REFUSED(task::ParentNotRepaired) << " id = " << id << ", sid = " << goneSid;
    if (!folder->getsid().isEmpty() && folder->getsid() != goneSid) return task::Ok;  // another thread was faster
    const auto setSid = [id](const QString& sid) { tree().modify(id, CloudDb::sid, sid, true, true, true); };
    setSid({});  // no id: the folder is being created again
    int made = Tree::NoNode;
    qint64 code = createDir(folder->getname(), above->id, made);
    if (code == task::Ok && folder->getsid() == goneSid) return code;  // the old folder still exists, with its files
    if (code == task::Ok) code = sendAgain(id, goneSid, era);
    if (code != task::Ok) setSid(goneSid);
    if (isFolderGone(code) && !isAboveNew)
        return recreate(above->id, above->getsid(), QFileInfo(localFolder).path(), era);
    for (const int child : code == task::Ok ? tree().childrenOf(id) : QVector<int>()) {
        const auto below = tree().getCloudFolderById(child);
        const QString local = below ? localFolder + '/' + below->getname() : QString();
        // A folder that doesn't exist on this computer is only created again when a file is uploaded into it.
        if (below && QFileInfo(local).isDir()) recreate(child, below->getsid(), local, era, true);
    }
    return code;
}

qint64 CloudManager::sendOnly(int id, const PassOn& passOn) {
    return transfer(id, [&](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) {
        const qint64 sent = sendToItsFolder(run, file);
        const bool isSent = sent == task::Ok;
        if (isSent && !MailAccount::hasLeft(accountOf(file))) net::tellOfLargeUpload(file->getlocalPath());
        if (isSent || sent == task::RapidUpload) passOn(run, isSent);
        return sent == task::RapidUpload ? task::Ok : sent;
    });
}

qint64 CloudManager::uploadEx(int id) {
    // If the file is paused or has failed, take its run here without queuing it, so that no worker gets the run first.
    // If the file was paused just now, wait until its worker has let go of the run.
    const TaskBook& book = tree().entries().book();
    const QString key = TreeEntries::key(id);
    TaskRunPtr held;
    if (const auto file = book.at(key); file && file->status == STATUS_UP_PAUSE) {
        book.awaitRun(key, std::chrono::seconds(3));
        held = TaskRun::take(tree().entries(), key, nullptr, true);
    }
    bool hasBytesSent = false;
    const qint64 code = sendOnly(id, [&](const TaskRunPtr&, bool isSent) { hasBytesSent = isSent; });
    if (hasBytesSent) NetClient::pause(2000);  // gives the service time to list the file
    return code;
}

// Doesn't call progress(): the task's record shows the progress.
qint64 CloudManager::download(int id, std::function<void(unsigned int, unsigned int)>) { return fetch(id, {}); }

qint64 CloudManager::fetch(int id, const TellEnds& tellEnds) {
    const auto work = [&](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) -> qint64 {
        const QString chosen = file->getdownRootDir();
        if (!CXDir::exists(chosen))
            return REFUSED(task::Failed) << " sid = " << file->getsid() << ", name = " << file->getname()
                                         << ", downRootDir = " << chosen
                                         << "downRootDir already was delete, user quited download.";
        file->netCatalogType = file->type.loadAcquire();  // needed by the request for an address
        const auto origin = originOf(file);
        return DownloadRun(run, file, *origin, tellEnds).go();
    };
    return transfer(id, work, tellEnds);
}

qint64 CloudManager::deleteUploadTask(int id, bool removeTask) {
    const auto file = tree().getCloudFileById(id);
    if (!file) return net::Success;
    const QString taskId = file->gettaskId();  // empty if the task knows of no upload at the service
    const qint64 code = taskId.isEmpty() ? net::Success : dropUpload(accountOf(file), taskId);
    if (!removeTask) return code;
    if (code == net::Success) {
        tree().delUploadList(id);
    } else {
        tree().modify(id, CloudDb::status, STATUS_UP_PAUSE, true, true, true);
        tree().modify(id, CloudDb::error, 1, true, true, true);
    }
    return code;
}
