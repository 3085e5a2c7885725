// Uploads and downloads of the mounted drive, and new folders for uploads.
#include <QElapsedTimer>
#include <QFileInfo>
#include <algorithm>

#include "base/files/filehash.h"
#include "base/mapped.h"
#include "base/refused.h"
#include "cache/remotefile.h"
#include "cache/taskcodes.h"
#include "disk/downloadrun.h"
#include "disk/foldercreation.h"
#include "disk/foldersearch.h"
#include "disk/pdsorigin.h"
#include "disk/taskfacts.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mounteddownloads.h"
#include "mountupload.h"
#include "net/patience.h"
#include "schedule/transfernotices.h"
#include "transfer/quicksend.h"

namespace {

class MountOrigin : public PdsOrigin {
public:
    explicit MountOrigin(Login login) : PdsOrigin(MountedPds, std::move(login)) {}
    bool allowsSlices() const override { return false; }
};

}  // namespace

qint64 CloudMountPDSManager::transfer(int id, const Transfer& work) {
    const auto file = drive().getCloudFileById(id);
    if (!file) return REFUSED(task::Failed) << " id = " << id << ", CloudFile struct was got failure.";
    bool isOurs;  // false: the caller had the run before, and ends it
    const TaskRunPtr run = TaskRun::take(drive(), file->getlsid(), &isOurs);
    // `run` is null if another thread has it or the task is paused, for example. An upload then returns 0 or
    // UploadStopped below.
    if (!run && file->operType == OperDownload) return task::Failed;
    const bool isBegun = run && run->begin();
    const qint64 code = isBegun ? task::codeOf([&] { return work(run, file, isOurs); }) : task::StopRequested;
    if (code != task::Ok && code != task::StopRequested)
        CLOUD_LOG(level::critical) << " id = " << id << ", name = " << file->getname() << ", sid = " << file->getsid()
                                   << ", transfer failed. err = " << code;
    if (isOurs) drive().end(run, code);
    if (code != task::StopRequested) return code;
    if (file->operType == OperUpload && drive().isDeleted(id)) return task::UploadStopped;
    return run && !isOurs ? code : task::Ok;  // workers get StopRequested, hosts 0
}

qint64 CloudMountPDSManager::uploadEx(int id) { return upload(id, {}, &MountUpload::goAndComplete); }

qint64 CloudMountPDSManager::upload(int id, const AnnouncedUpload& announced, qint64 (MountUpload::*step)()) {
    return transfer(id, [&](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, bool) {
        qint64 code = task::Failed;
        const Client client = getCloudNetEx(file, code, file->businessType);
        if (!client) return code;
        MountUpload upload(run, file, client, announced);
        code = (upload.*step)();
        if (code == task::Ok && isVideoCapture(*file)) m_videoCapUpload = true;
        return code;
    });
}

QVector<qint64> CloudMountPDSManager::beginUploads(const QVector<TaskRunPtr>& runs) {
    const QHash<QString, AnnouncedUpload> announced = announce(runs);
    constexpr int LongestMs = 1000;
    QElapsedTimer timer;
    timer.start();
    QVector<qint64> codes;
    for (const TaskRunPtr& run : runs) {
        if (timer.hasExpired(LongestMs)) break;
        const CloudFileBase& file = *run->task();
        codes.append(upload(file.id, announced.value(file.getlsid()), &MountUpload::begin));
    }
    // The service hasn't been asked to create the files that are left. So forget the hashes that announce() has stored
    // for them. Otherwise each of their next uploads would first search the folder for its file.
    for (int i = codes.size(); i < runs.size(); i++)
        if (announced.contains(runs[i]->task()->getlsid())) forgetAnnounced(drive(), runs[i]->task());
    return codes;
}

// Hashes the small files that no earlier request has created at the service. Stores the hashes in their rows and
// returns them, by lsid.
QHash<QString, AnnouncedUpload> CloudMountPDSManager::announce(const QVector<TaskRunPtr>& runs) {
    qint64 code = task::Failed;
    const CloudFileBasePtr first = runs.isEmpty() ? nullptr : runs.first()->task();
    const Client client = getCloudNetEx(first, code, first ? first->businessType.loadAcquire() : 0);
    if (!client) return {};
    // The search for files of earlier requests may take minutes. It ends if nobody wants these uploads any more.
    const Patience patience([&runs] {
        return std::all_of(runs.begin(), runs.end(), [](const TaskRunPtr& run) { return run->isRevoked(); });
    });
    const Files mayExist = mayHaveCome(*client, MountedPds, mapped<Files>(runs, &TaskRun::task));
    QHash<QString, AnnouncedUpload> announced;
    for (const TaskRunPtr& run : runs) {
        const auto file = run->task().staticCast<CloudFile>();
        const bool isNew = !mayExist.contains(file) && file->getsid().isEmpty() && !remote::hasUploadId(*file);
        const QString path = file->getlocalPath();
        const FileStamp stamp = fileStamp(path);
        if (!isNew || run->isRevoked() || !stamp.exists() || stamp.size > largestSentAhead) continue;
        const QString hash = FileHash(path, client->hashAlgorithm(), stamp.size);
        if (!hash.isEmpty() && fileStamp(path) == stamp) announced[file->getlsid()] = {hash, stamp};
    }
    for (const QString& changed : keepAnnounced(drive(), announced)) announced.remove(changed);
    return announced;
}

qint64 CloudMountPDSManager::download(int id, std::function<void(unsigned int, unsigned int)>) {
    return transfer(id, [this](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, bool isOurs) {
        MountOrigin origin([&](qint64& code) { return getCloudNetEx(file, code, file->businessType); });
        const qint64 code = DownloadRun(run, file, origin, isOurs ? nullptr : tellMountedDownloads).go();
        const QString path = file->getlocalPath();
        if (code == task::Ok) tellOfLargeFile(*file, QFileInfo(path).absolutePath(), path, file->size, code);
        return code;
    });
}

qint64 CloudMountPDSManager::deleteUploadTask(int id, bool removeTask, bool deleteRecord) {
    if (!drive().getCloudFileById(id))
        CLOUD_LOG(level::critical) << ", id = " << id << ", parameter inputed is error.";
    else if (removeTask && deleteRecord)
        drive().deleteDB(id);
    return task::Ok;
}

qint64 CloudMountPDSManager::UploadcreateDir(QSharedPointer<CloudFolder> folder) {
    if (!folder || folder->getpsid().isEmpty())
        return REFUSED(task::Failed) << " psid is empty dir name: " << (folder ? folder->getname() : QString());
    qint64 code = task::Failed;
    const Client client = getCloudNetEx(folder, code, folder->businessType);
    if (!client) return code;
    const auto lookUp = [&client](const QString& parent, const QString& name, NameOwner& owner) {
        CloudFileBasePtr found;
        const auto hasName = [&name](const CloudFileBase& node) { return node.getname() == name; };
        const qint64 code = findInFolder(*client, MountedPds, parent, 0, hasName, found);
        owner = {bool(found), found && found->nodeType == NodeFolder ? found->getsid() : QString()};
        return code;
    };
    return createFolder(drive(), folder, client, lookUp, false);
}
