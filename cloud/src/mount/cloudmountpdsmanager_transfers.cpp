// Files on their way up and down, each with the run of its task.
#include "base/log.h"
#include "cache/taskcodes.h"
#include "disk/downloadrun.h"
#include "disk/foldercreation.h"
#include "disk/foldersearch.h"
#include "disk/pdsorigin.h"
#include "mount/cloudmountcache.h"
#include "mount/cloudmountpdsmanager.h"
#include "mountupload.h"
#include "schedule/transfernotices.h"

namespace {

constexpr int LongestPath = 259;

class MountOrigin : public PdsOrigin {
public:
    explicit MountOrigin(Login login) : PdsOrigin(MountedPds, std::move(login)) {}
    bool allowsSlices() const override { return false; }
};

}  // namespace

static CloudMountCache& cache() { return *CloudMountCache::instance(); }

qint64 CloudMountPDSManager::transfer(int id, const Transfer& work) {
    const auto file = cache().getCloudFileById(id);
    if (!file) {
        CLOUD_LOG(level::critical) << " id = " << id << ", CloudFile struct was got failure.";
        return task::Failed;
    }
    const TaskRunPtr run = TaskRun::take(cache(), file->getlsid());
    const bool isOurs = run.use_count() == 1;                         // a host called: nobody else will end it
    if (!run && file->operType == OperDownload) return task::Failed;  // it doesn't wait
    if (!run || !run->begin()) return task::StopRequested;
    const qint64 code = work(run, file);
    if (code != task::Ok && code != task::StopRequested)
        CLOUD_LOG(level::critical) << " id = " << id << ", name = " << file->getname() << ", sid = " << file->getsid()
                                   << ", transfer failed. err = " << code;
    if (isOurs) cache().end(run, code);
    return code;
}

qint64 CloudMountPDSManager::uploadEx(int id) {
    const qint64 code = transfer(id, [this](const auto& run, const auto& file) { return upload(run, file); });
    return code == task::StopRequested && cache().isDeleted(id) ? qint64(task::UploadStopped) : code;
}

qint64 CloudMountPDSManager::upload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) {
    qint64 code = task::Failed;
    const Client client = getCloudNetEx(file, code, file->businessType);
    if (!client) return code;
    code = MountUpload(run, file, client).goAndComplete();
    if (code == task::Ok && isVideoCapture(*file)) m_videoCapUpload = true;
    return code;
}

qint64 CloudMountPDSManager::download(int id, std::function<void(unsigned int, unsigned int)>) {
    return transfer(id, [this](const TaskRunPtr& run, const QSharedPointer<CloudFile>& file) {
        MountOrigin origin([&](qint64& code) { return getCloudNetEx(file, code, file->businessType); });
        const qint64 code = DownloadRun(run, file, origin, DownloadRun::Arrive::Alone, LongestPath).go();
        if (code == task::Ok) tellOfLargeFile("OP_DOWNLOAD", *file, file->size, code);
        return code;
    });
}

qint64 CloudMountPDSManager::deleteUploadTask(int id, bool removeTask, bool deleteRecord) {
    if (!cache().getCloudFileById(id))
        CLOUD_LOG(level::critical) << ", id = " << id << ", parameter inputed is error.";
    else if (removeTask && deleteRecord)
        cache().deleteDB(id);
    return task::Ok;
}

qint64 CloudMountPDSManager::UploadcreateDir(QSharedPointer<CloudFolder> folder) {
    if (!folder || folder->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " psid is empty dir name: " << (folder ? folder->getname() : QString());
        return task::Failed;
    }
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
    return createFolder(cache(), folder, client, lookUp, false);
}
