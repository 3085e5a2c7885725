#include "base/refused.h"
#include "cache/taskcodes.h"
#include "disk/classicmanager.h"
#include "disk/classicorigin.h"
#include "disk/classicupload.h"
#include "net/businesstype.h"
#include "sharedlisting.h"

qint64 ClassicManager::sendFile(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                                const CloudNetUploadRequestParam& target) {
    qint64 code = net::Failed;
    const Net client = getCloudNetEx(file, code, NodesOwnType);
    if (!client) return REFUSED(code) << " getCloudNetEx return failure ";
    const auto drop = [this, &file](const QString& taskId) { dropUpload(accountOf(file), taskId); };
    const auto list = [&](Files& nodes) {
        const qint64 listed = listPlace(*file, target.folderID, target.serverPath, target.fileType, nodes);
        return listed == result::ListingStopped ? task::Failed : listed;
    };
    ClassicUpload way(run, file, {client, target, drop, list});
    code = way.go();
    if (code == task::Ok || code == task::RapidUpload) noteUploaded(*file);
    return code == task::Ok && way.isAtService() ? task::RapidUpload : code;
}

qint64 ClassicManager::dropUpload(const QString& account, const QString& taskId) {
    qint64 code = net::Failed;
    const auto client = personalNet(account, code);
    if (client) code = client->delUploadtask(taskId);
    if (code == result::UnknownToClassic) return net::Success;  // the upload has already ended, maybe just now
    if (code != net::Success)
        CLOUD_LOG(level::critical) << ", taskId = " << taskId << ", err = " << code
                                   << ", task uploaded was deleted failure.";
    return code;
}

std::unique_ptr<DownloadOrigin> ClassicManager::originOf(const QSharedPointer<CloudFile>& file) {
    const auto login = [this, file](qint64& code) { return getCloudNetEx(file, code, NodesOwnType); };
    const auto look = [this](const CloudFile& known, QSharedPointer<CloudFile>& now) { return findAgain(known, now); };
    return std::make_unique<ClassicOrigin>(*file, ClassicOrigin::Drive{login, look, m_facts.isOfDisk});
}

// Asks what the service knows about the file now. In shared spaces and the safe box, it tells this only in the list of
// the file's folder.
qint64 ClassicManager::findAgain(const CloudFile& file, QSharedPointer<CloudFile>& now) {
    const bool isBoxed = file.businessType == SafeBoxSpace;
    if (!isSharedSpace(file.businessType) && !isBoxed)
        return getContentInfo(QSharedPointer<CloudFile>::create(file), now);
    // A page may have requested the file without its folder's id. In the safe box, files can't be found without that.
    if (isBoxed && file.getpsid().isEmpty()) return result::NotInCloud;
    const QString path = file.getserverFilePath(), own = '/' + file.getsid();
    const QString folder = path.endsWith(own) ? path.chopped(own.size()) : path;
    Files nodes;
    const qint64 code =
        listPlace(file, isBoxed ? file.getpsid() : folder.section('/', -1), folder, file.netCatalogType, nodes);
    if (code != net::Success) return code;
    for (const CloudFileBasePtr& node : qAsConst(nodes)) {
        if (node->getsid() != file.getsid()) continue;
        now = node.dynamicCast<CloudFile>();
        return now ? net::Success : net::Failed;
    }
    return result::NotInCloud;
}

// Lists the folder with this id and path in the file's space. kind is the folder's type, without which a family's music
// isn't found.
qint64 ClassicManager::listPlace(const CloudFile& file, const QString& sid, const QString& path, int kind,
                                 Files& nodes) {
    const auto folder = QSharedPointer<CloudFolder>::create();
    // accountOf(folder) needs the id in CloudManager, and the accountId in CloudDiskManager.
    folder->id = file.id.loadAcquire();
    folder->accountId = file.accountId.loadAcquire();
    folder->operType = file.operType.loadAcquire();
    folder->businessType = file.businessType.loadAcquire();
    folder->setbusinessRootSid(file.getbusinessRootSid());
    folder->setserverFilePath(path);
    folder->setsid(sid);
    folder->netCatalogType = kind;
    if (!isSharedSpace(file.businessType)) return listFolder(folder, nodes);
    const auto listPage = [this, account = accountOf(folder)](H5fileListParam request, FileList& page, int& total) {
        QString unused;
        request.account = account;
        return ClassicManager::listPage(request, page, total, unused);
    };
    return listSharedFolder(*folder, listPage, book(), nodes);
}
