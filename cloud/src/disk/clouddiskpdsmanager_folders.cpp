#include <limits>

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/text/errorcodemanagement.h"
#include "base/text/redact.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "folderrepair.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"
#include "taskfacts.h"

namespace {

constexpr int MostAttempts = 3;

// Whether its name was found free and then asked for, see claimName(). A time that was never set comes back from its row
// as the last second that fits into it.
bool hasClaimedName(const CloudFolder& folder) {
    const uint claimed = folder.getlocalupdateTime().toTime_t();
    return claimed != 0 && claimed != std::numeric_limits<uint>::max();
}

// Makes one folder so that a lost answer can't make a second one, "name (1)". When the name was free before it was first
// asked for, a folder that has it now is ours: an earlier request made it, and only its answer got lost.
class FolderCreation {
public:
    FolderCreation(const CloudFolder& folder, const QSharedPointer<CloudNetPDSBase>& client, bool mustBeFree)
        : m_client(client), m_drive(client.dynamicCast<CloudPDSNet>()), m_lsid(folder.getlsid()),
          m_isNameOurs(mustBeFree || hasClaimedName(folder)), m_isNameKnown(m_isNameOurs || !m_drive) {
        m_request.folderID = folder.getpsid();
        m_request.renamePolicy = CloudNetUploadRequestPDSParam::RenameAutomatically;
        m_request.localPath = folder.getlocalPath();
        m_request.serverParentPath = folder.getserverParentPath();
        m_request.seqNo = folder.getseqNo();
        m_request.localModifyTime = CXFileInfo(folder.getlocalPath()).lastModified();
        m_request.netCatalogType = folder.netCatalogType;
        m_request.type = "folder";
        m_request.businessType = folder.businessType;
    }

    qint64 run(QString& sid) {
        if (!m_isNameKnown)
            if (const qint64 code = claimName()) return code;
        CloudNetUploadPDSResponse response;
        const qint64 code = m_client->createCatalog(m_request, response, m_isNameOurs);
        sid = response.m_strFileId;
        const bool isRefused = m_isNameOurs && code != task::Ok && code != task::ParentMissing;
        const bool isNameless = code == task::Ok && sid.isEmpty();
        if (!isRefused && !isNameless) return code;
        bool isTaken = false;
        QString found;
        if (ask(isTaken, &found) != task::Ok || !isTaken) return code;
        if (!found.isEmpty()) {
            sid = found;
            return task::Ok;
        }
        m_isNameOurs = false;  // a file has it: any other name will do
        return m_client->createCatalog(m_request, response, false) == task::Ok
                   ? (sid = response.m_strFileId, qint64(task::Ok))
                   : code;
    }

private:
    // Without an answer nothing is made yet: a request for any free name can't be repeated safely. The claim is kept
    // before the request goes out, as the process may end before its answer is here.
    qint64 claimName() {
        bool isTaken = false;
        const qint64 code = ask(isTaken, nullptr);
        if (code != task::Ok && !task::isOfService(code)) return code;
        m_isNameKnown = true;
        m_isNameOurs = code == task::Ok && !isTaken;
        if (m_isNameOurs)
            CloudDiskCache::instance()->modify(m_lsid, CloudDiskDb::localUpdateTime, QDateTime::currentDateTime(), true,
                                                true);
        return task::Ok;
    }
    // The id is that of a folder, empty for a file.
    qint64 ask(bool& isTaken, QString* folderId) const {
        if (!m_drive) return task::Failed;
        const QString name = CXFileInfo(m_request.localPath).fileName();
        QString type, id;
        const qint64 code = m_drive->checkExits(pds::parentId(m_request.folderID), name, {}, isTaken, &type, &id);
        if (folderId && type == "folder") *folderId = id;
        return code;
    }

    const QSharedPointer<CloudNetPDSBase> m_client;
    const QSharedPointer<CloudPDSNet> m_drive;
    const QString m_lsid;
    CloudNetUploadRequestPDSParam m_request;
    bool m_isNameOurs, m_isNameKnown;
};

// The folder above was made by the same upload, so nothing is in it that this upload hasn't put there.
bool isBelowOwnFolder(const CloudFolder& folder) {
    const auto parent = CloudDiskCache::instance()->getCloudFolderByLsid(folder.getplsid());
    return parent && parent->operType == OperUpload && parent->getsid() == folder.getpsid();
}

}  // namespace

qint64 CloudDiskPDSManager::UploadcreateDir(QSharedPointer<CloudFolder> folder, bool refuseOnConflict) {
    if (!folder || folder->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " psid is empty dir name: " << (folder ? folder->getname() : QString());
        return task::Failed;
    }
    qint64 code = task::Failed;
    const auto client = getCloudNetEx(folder, code, folder->businessType);
    if (!client) {
        CLOUD_LOG(level::critical) << " getCloudNetEx return failure,, parentName = " << folder->getname();
        return code;
    }
    if (folder->businessType != SafeBoxSpace) client->setSessionid({});  // names would be looked for in the safe box
    FolderCreation creation(*folder, client, refuseOnConflict || isBelowOwnFolder(*folder));
    QString sid;
    for (int tries = 1; tries <= MostAttempts; ++tries) {
        code = creation.run(sid);
        if (code == task::Ok || ErrorCodeManagement::isNoRetryErrorCode(code)) break;
        CLOUD_LOG(level::critical) << " createCatalog return failure,, parentName = " << folder->getname()
                                   << ", err = " << code << ", businessType = " << folder->businessType
                                   << ", cloudNet name = " << getCloudNetClassName(client)
                                   << ", continue times = " << tries;
        if (tries < MostAttempts) NetClient::pause(1000);
    }
    if (code != task::Ok) return code;
    if (sid.isEmpty()) {
        CLOUD_LOG(level::critical) << "createCatalog success but sid is empty| lsid=" << folder->getlsid()
                                   << "| name=" << folder->getname() << "| psid=" << folder->getpsid();
        return task::Failed;
    }
    CloudDiskCache& cache = *CloudDiskCache::instance();
    cache.rows().now({{folder, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}}});
    cache.book().folderExists(folder->getlsid(), sid);  // calls what waits below it
    if (folder->getsid() != sid) folder->setsid(sid);   // a record that the book doesn't have
    return task::Ok;
}

qint64 CloudDiskPDSManager::recreateUploadFolderForMissingParent(QSharedPointer<CloudFolder> folder) {
    if (!folder) return task::ParentNotRepaired;
    const QString lsid = folder->getlsid();
    CLOUD_LOG(level::critical) << " recreate upload folder after parent missing |lsid=" << lsid
                               << " |name=" << folder->getname() << " |sid=" << folder->getsid()
                               << " |psid=" << folder->getpsid() << " |plsid=" << folder->getplsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    const qint64 code = FolderRepair::makeWithParents(folder, [&run] { return run && run->isRevoked(); });
    if (code == task::Ok) return code;
    CLOUD_LOG(level::critical) << " recreate upload folder failed |lsid=" << lsid << " |name=" << folder->getname()
                               << " |err=" << code;
    return code == task::ParentMissing ? qint64(task::ParentNotRepaired) : code;
}

// ---- the folder for video captures ----

qint64 CloudDiskPDSManager::createVideoCapDir(QString account, QString& folderId) {
    const auto client = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!client) {
        CLOUD_LOG(level::critical) << "  CloudNetFactory::pdsCreate return failure,, name = "
                                   << AccountDesensitization(account);
        return task::Failed;
    }
    const qint64 code = client->createVideoCaptureCatalog(folderId);
    QMutexLocker lock(&m_videoCapDirLock);
    m_videoCapDirId = folderId;
    return code;
}

bool CloudDiskPDSManager::getVideoCapUpload() { return m_videoCapUpload; }
void CloudDiskPDSManager::resetVideoCapUpload() { m_videoCapUpload = false; }
bool CloudDiskPDSManager::getVideoCapUploadErr() { return m_videoCapUploadErr; }
void CloudDiskPDSManager::resetVideoCapUploadErr() { m_videoCapUploadErr = false; }
