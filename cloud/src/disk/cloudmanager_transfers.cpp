// Transfers of the classic tree, each with the run of its entry.
#include "account/mailaccount.h"
#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "disk/cloudmanager.h"
#include "disk/downloadrun.h"
#include "net/filetransfer.h"
#include "net/patience.h"

namespace {

CloudCache& tree() { return *Singleton<CloudCache>::instance(); }

// Where the service is to put the file.
CloudNetUploadRequestParam targetOf(const CloudFile& file) {
    constexpr int album = 112, albumFile = 110, music = 113, musicFile = 300;
    const auto folder = tree().getCloudFolderById(file.realDownloadId);
    CloudNetUploadRequestParam target;
    target.folderID = file.getuploadPsid();
    if (target.folderID.isEmpty() && folder) target.folderID = folder->getsid();
    target.serverPath = file.getserverFilePath();
    const int type = folder ? folder->type.loadAcquire() : 0;
    if (type == music) target.fileType = musicFile;
    if (type != album) return target;
    target.fileType = albumFile;
    if (target.serverPath.isEmpty()) target.serverPath = "00019700101000000001/00019700101000000085/" + target.folderID;
    return target;
}

}  // namespace

qint64 CloudManager::transfer(int id, const Transfer& work) {
    const TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(id));
    const auto file = run ? run->task().dynamicCast<CloudFile>() : nullptr;
    if (!file) {
        CLOUD_LOG(level::info) << " id = " << id << ", no file that waits for its transfer";  // its id came twice
        return net::Failed;
    }
    if (!run->begin()) return net::Success;  // somebody holds it
    const qint64 code = work(run, file);
    if (tree().entries().end(run, code) != Ending::Failed) return net::Success;
    CLOUD_LOG(level::critical) << " name = " << file->getname() << ", sid = " << file->getsid() << ", err = " << code;
    return code;
}

// The last bytes of an upload may arrive after its stop. Whoever asks for the file again meanwhile would have it there twice:
// the service has to know first whether the stopped one has ended.
void CloudManager::giveUpStopped(const TaskRun& run, const CloudFile& file) {
    const Patience patience([&run] { return run.isRevoked(); });
    for (const int id : tree().stoppedBefore(file)) {
        const QString key = TreeEntries::key(id);
        while (!run.isRevoked() && !tree().entries().book().awaitRun(key, std::chrono::milliseconds(100))) continue;
        if (!run.isRevoked()) deleteUploadTask(id, false);
    }
}

qint64 CloudManager::uploadOnly(int id, bool& isSent) {
    return transfer(id, [&](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) {
        giveUpStopped(*run, *file);
        const qint64 sent = sendFile(run, file, targetOf(*file));
        isSent = sent == task::Ok;
        if (isSent && !MailAccount::hasLeft(accountOf(file))) net::tellOfLargeUpload(file->getlocalPath());
        return sent == task::RapidUpload ? qint64(task::Ok) : sent;
    });
}

qint64 CloudManager::uploadEx(int id) {
    bool isSent = false;
    const qint64 code = uploadOnly(id, isSent);
    // The service lists a file a moment after its last byte. The transfer is over by then: whoever has saved the file
    // anew and asks for it again wants another one.
    if (isSent) NetClient::pause(2000);
    return code;
}

// Its progress stands in the entry.
qint64 CloudManager::download(int id, std::function<void(unsigned int, unsigned int)>) {
    return transfer(id, [this](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) -> qint64 {
        const QString chosen = file->getdownRootDir();
        if (!CXDir::exists(chosen))
            return REFUSED(task::Failed) << " sid = " << file->getsid() << ", name = " << file->getname()
                                         << ", downRootDir = " << chosen
                                         << "downRootDir already was delete, user quited download.";
        file->netCatalogType = file->type.loadAcquire();  // which the request for an address names
        const auto origin = originOf(file);
        return DownloadRun(run, file, *origin).go();
    });
}

qint64 CloudManager::deleteUploadTask(int id, bool removeTask) {
    const auto file = tree().getCloudFileById(id);
    if (!file) return net::Success;
    const QString taskId = file->gettaskId();  // what has never begun has none
    const qint64 code = taskId.isEmpty() ? qint64(net::Success) : dropUpload(accountOf(file), taskId);
    if (!removeTask) return code;
    if (code == net::Success) {
        tree().delUploadList(id);
    } else {
        tree().modify(id, CloudDb::status, STATUS_UP_PAUSE, true, true, true);
        tree().modify(id, CloudDb::error, 1, true, true, true);
    }
    return code;
}
