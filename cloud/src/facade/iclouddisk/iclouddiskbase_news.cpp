/*
 * Tells the pages what has changed: transfer counts, scan progress, transfer errors and folder
 * listings. News goes out in two ways: directly through the functions of pages, or through m_news,
 * which merges calls that follow each other quickly. Count and listing messages carry
 * m_h5currentUserId, where -1 stands for no user. For a changed task, pushH5LoadCurrentPage() goes
 * from the row id to the lsid and on to the folder above, whose listing the page has to load
 * again.
 */
#include "../pages/messages.h"
#include "../pages/pagenews.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"

int ICloudDiskBase::h5PushMessage(int messageType) { return pages::sendMessage(m_h5currentUserId, messageType); }
void ICloudDiskBase::noticeH5PushListModify(int userId, int type, QStringList lsids) {
    pages::sendListingsChanged(m_h5currentUserId, userId, type, lsids);
}
void ICloudDiskBase::listingsChange(int userId, const QStringList& sids) {
    for (const QString& sid : sids) m_news->listingWillChange(userId, sid);
}
int ICloudDiskBase::pushTransferListError(int err, int uploadIngCnt, int newAddCnt) {
    return pages::sendTransferListError(pages::Dialect::Disk, err, uploadIngCnt, newAddCnt);
}

// Tells the page that the number of transfers has changed. Calls that follow quickly are merged.
int ICloudDiskBase::h5PushTransferCount() {
    if (m_h5currentUserId == -1) return h5PushMessage(pages::CountsChanged);  // sends nothing, but logs the reason
    m_news->countsChanged();
    return 0;
}

int ICloudDiskBase::h5PushTransferScanProgress(const QSharedPointer<CloudFolder>& folder) {
    if (!folder || m_h5currentUserId == -1) return 1;
    // Each counter is read once, so that taskCount is the sum of the fileCount and dirCount sent
    // with it, even if the scan goes on meanwhile: 3 files and 2 folders give 5.
    const int files = folder->scanFileCount, folders = folder->scanDirCount;
    pages::sendText(EventPageMessage, {{"userId", m_h5currentUserId.loadAcquire()},
                                       {"messageType", pages::CountsChanged},
                                       {"lsid", folder->getlsid()},
                                       {"taskCount", files + folders},
                                       {"fileCount", files},
                                       {"dirCount", folders},
                                       {"totalFileCount", folder->totalFileCount.loadAcquire()},
                                       {"totalDirCount", folder->totalDirCount.loadAcquire()},
                                       {"scanFinished", folder->scanFinished.loadAcquire()}});
    return 0;
}

int ICloudDiskBase::onH5GetTransferCountEx(int userId, int type, QJsonValue& result, int tag, QString text) {
    const TaskBook &own = cache().book(), &mounted = CloudMountCache::instance()->book();
    const int owner = ownerOf(userId);
    // Nothing is counted until countsOf() calls these functions. Each adds up the disk's book and
    // the mounted drive's: 2 uploads in one and 3 in the other are shown as 5.
    const auto shown = [&](Direction direction) {
        return own.topSums(owner, direction).tasks + mounted.topSums(owner, direction).tasks;
    };
    const auto ended = [&] {
        int ownTotal = 0, mountedTotal = 0;
        // Only the totals written to the last argument are used.
        own.endedPage(owner, 0, 0, ownTotal);
        mounted.endedPage(owner, 0, 0, mountedTotal);
        return ownTotal + mountedTotal;
    };
    const QJsonObject counts =
        userId == -1
            ? QJsonObject()
            : pages::countsOf(userId, type,
                              {[&] { return shown(Direction::Up); }, [&] { return shown(Direction::Down); }, ended,
                               [&] { return newSyncdiskListCount(); }, [&] { return BackupdiskListCount(); }});
    // An empty object covers both errors, a userId of -1 and a type for which countsOf() has no
    // counts. In either case result stays as it was and the page gets no answer.
    if (counts.isEmpty()) return REFUSED(1) << " parameter is error.  userId = " << userId << " type = " << type;
    result = counts;
    pages::answer(text, tag, counts);
    return 0;
}

// ---- folders whose listing has changed ----

int ICloudDiskBase::pushH5LoadCurrentPage(int id) {
    if (id == -1) return 0;
    const QString lsid = CloudDiskCache::instance()->lsidById(id);
    // A failed lookup is reported here, because the overload for lsids takes an empty lsid as
    // nothing to do and returns 0.
    return lsid.isEmpty() ? 1 : pushH5LoadCurrentPage(lsid);
}

int ICloudDiskBase::pushH5LoadCurrentPage(QString lsid) {
    if (lsid.isEmpty()) return 0;
    const FilePtr task = CloudDiskCache::instance()->at(lsid);
    // The page is told about a folder, not about the task, so without a psid there is no listing
    // to name.
    if (!task || task->getpsid().isEmpty()) return 1;
    // The user is waiting to see the folder that they upload, so this news is sent at once and not merged with others.
    if (task.dynamicCast<CloudFolder>() && task->getsourceLsid().isEmpty()) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload")
            << "pushH5LoadCurrentPage force push top-level upload folder |lsid=" << lsid << " |psid=" << task->getpsid()
            << " |sid=" << task->getsid();
        noticeH5PushListModify(task->accountId, -1, {task->getpsid()});
        return 0;
    }
    // Files, and folders that belong to a larger upload, take the merged way, since many of them
    // can lie in the same folder.
    m_news->listingChanged(task->accountId, task->getpsid());
    return 0;
}
