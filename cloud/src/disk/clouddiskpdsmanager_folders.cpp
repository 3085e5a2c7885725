#include "base/refused.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/foldercreation.h"
#include "folderrepair.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"

static NameLookup lookUpBy(const QSharedPointer<CloudPDSNet>& drive) {
    return [drive](const QString& folder, const QString& name, NameOwner& owner) {
        QString type, id;
        const qint64 code = drive->checkExits(pds::parentId(folder), name, {}, owner.exists, &type, &id);
        owner.folderId = type == "folder" ? id : QString();
        return code;
    };
}

qint64 CloudDiskPDSManager::UploadcreateDir(QSharedPointer<CloudFolder> folder, bool refuseOnConflict) {
    if (!folder || folder->getpsid().isEmpty())
        return REFUSED(task::Failed) << " psid is empty dir name: " << (folder ? folder->getname() : QString());
    qint64 code = task::Failed;
    const auto client = getCloudNetEx(folder, code, folder->businessType);
    if (!client) return REFUSED(code) << " getCloudNetEx return failure,, parentName = " << folder->getname();
    if (folder->businessType != SafeBoxSpace) client->setSessionid({});  // names would be looked for in the safe box
    const bool isRepaired = refuseOnConflict && !folder->getplsid().isEmpty();  // at the top others may have its name
    return createFolder(store(), folder, client, lookUpBy(client.staticCast<CloudPDSNet>()), isRepaired);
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
