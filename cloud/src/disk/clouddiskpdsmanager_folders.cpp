#include <chrono>

#include "base/async/guarded.h"
#include "base/refused.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/foldercreation.h"
#include "disk/foldersearch.h"
#include "folderrepair.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"
#include "platform/directory.h"
#include "platform/lasting.h"
#include "schedule/taskqueuemanager.h"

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
    // With a session, the service would look for the name in the safe box.
    if (folder->businessType != SafeBoxSpace) client->setSessionid({});
    // isRepaired: an existing folder with this name may be used. But not for a top folder: it could hold other files.
    const bool isRepaired = refuseOnConflict && !folder->getplsid().isEmpty();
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
    return code == task::ParentMissing ? task::ParentNotRepaired : code;
}

// ---- folders that were moved at the service ----

// Ids of folders that were in their place when the service was last asked, with the time until which this is trusted.
using Clock = std::chrono::steady_clock;
static Guarded<QHash<QString, Clock::time_point>>& dirsInPlace() { return lasting<dirsInPlace>(); }

void CloudDiskPDSManager::lookForDirsAgain() { dirsInPlace()->clear(); }

qint64 CloudDiskPDSManager::queueMovedDirs(QSharedPointer<CloudFileBase> folder) {
    constexpr std::chrono::seconds ForAllInIt{5};
    for (; folder && folder->operType == OperUpload; folder = store().at(folder->getplsid())) {
        const QString sid = folder->getsid(), lsid = folder->getlsid();
        const auto now = Clock::now();
        if (sid.isEmpty() || folder->getpsid().isEmpty() || dirsInPlace()->value(sid) > now) continue;
        bool isThere = false;
        if (const qint64 code = findDir(folder, isThere)) return code;
        if (isThere) {
            dirsInPlace()->insert(sid, now + ForAllInIt);
            continue;
        }
        CLOUD_LOG(level::warning) << " upload folder was moved or renamed, make it anew |lsid=" << lsid
                                  << " |name=" << folder->getname() << " |sid=" << sid;
        // Files that are deleted on this computer can't be uploaded again. So they stay where they are at the service,
        // and their tasks are removed.
        store().removeAll(lsidsOf(filtered(store().book().below(lsid, false), [](const CloudFileBasePtr& file) {
            return task::isOver(file->status) && isGone(file->getlocalPath());
        })));
        store().book().folderIsGone(lsid, sid, true);
        TaskQueueManager::instance()->enqueueNonUpDownFront(lsid);
    }
    return task::Ok;
}

// Looks whether the folder is still where the upload has created it, with its name or a numbered one. In families and
// groups only the id counts, because their lists may show other names. Their albums and music folders always count as
// in place: lists show them only if a request names their type.
qint64 CloudDiskPDSManager::findDir(const QSharedPointer<CloudFileBase>& folder, bool& isThere) {
    const QString sid = folder->getsid(), name = folder->getname();
    const int space = folder->businessType;
    const bool isShared = isSharedSpace(space);
    const auto isIt = [&](const CloudFileBase& node) {
        return node.getsid() == sid && (isShared || same::isNameOrNumbered(node.getname(), name));
    };
    isThere = isShared && (space == FamilyAlbumSpace || folder->h5CatalogType != 0);
    if (isThere) return task::Ok;
    CloudFileBasePtr found;
    qint64 code = task::Failed;
    if (isShared) {
        code = CloudDiskManager::instance()->findBeside(*folder, isIt, found);
    } else {
        const auto client = getCloudNetEx(folder, code, space);
        if (!client) return code;
        if (space != SafeBoxSpace) client->setSessionid({});  // with a session, the safe box would be searched
        NameOwner owner;
        code = lookUpBy(client.staticCast<CloudPDSNet>())(folder->getpsid(), name, owner);
        isThere = code == task::Ok && owner.folderId == sid;
        if (isThere) return code;
        if (code == task::Ok) code = findInFolder(*client, space, folder->getpsid(), 0, isIt, found);
    }
    // If the folder above is gone (ParentMissing), this one isn't in its place. After any other refusal it counts as in
    // place: the caller's next request is refused, too, and tells why.
    const bool isRefused = code != task::ParentMissing && (task::isOfService(code) || task::isLasting(code));
    isThere = found || isRefused;
    return isRefused || code == task::ParentMissing ? task::Ok : code;
}
