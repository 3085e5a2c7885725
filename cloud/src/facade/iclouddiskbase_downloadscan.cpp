#include <QQueue>
#include <QSet>
#include <future>

#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/partialfiles.h"
#include "downloadtasks.h"
#include "facade/iclouddiskbase.h"
#include "pages/messages.h"
#include "schedule/queues.h"

namespace {

using Files = QVector<FilePtr>;

void refreshLists() { pages::resetLists(); }

// A write of many rows costs little more than one of few, as long as the pools have something to do meanwhile.
constexpr int MostInAWrite = 1000;
constexpr int EnoughWork = 200;

// One scan of a folder task: level by level, page by page, so that files come down while the rest is still listed.
class FolderScan {
public:
    explicit FolderScan(const QSharedPointer<CloudFolder>& root)
        : m_root(root), m_scan(cache().book().scanOf(root->getlsid())), m_era(eraOf(m_scan)) {}

    qint64 run() {
        m_root->scanFileCount = 0;
        m_root->scanDirCount = 0;
        if (!cache().rows().flush()) return task::DiskFull;  // its own row comes before those of what is in it
        const qint64 code = listAll();
        const bool areStored = storeAdded() && awaitStored();
        // What was refused may have lacked only its folder, which has found no room.
        return areStored || code != m_refusal ? code : qint64(task::DiskFull);
    }
    bool isListFull() const { return m_refusal == download::ListFull; }

private:
    static Era eraOf(const TaskScanPtr& scan) { return scan ? scan->era() : cache().book().era(Direction::Down); }

    // What is moved meanwhile, into a folder that was listed before, is found when all are listed once more.
    qint64 listAll() {
        m_folders.enqueue(m_root);
        if (const qint64 code = listQueued(); code != task::Ok) return code;
        if (m_root->scanFileCount >= m_root->totalFileCount) return task::Ok;
        m_folders.swap(m_done);
        return listQueued();
    }

    qint64 listQueued() {
        while (!m_folders.isEmpty()) {
            if (isStopped()) return task::ScanBrokenOff;
            const auto folder = m_folders.dequeue();
            if (isUnwanted(*folder)) continue;
            m_done.enqueue(folder);
            qint64 code = list(folder);
            if (code == task::Ok) code = takePutOff(folder);
            refreshLists();
            const bool isGone = code == task::ParentMissing && folder != m_root;  // since it was found
            if (code == task::Ok || isGone) continue;
            CLOUD_LOG(level::critical) << " psid = " << folder->getsid() << ", parentName = " << folder->getname()
                                       << ", err = " << code << ", directory refresh failure.";
            return code;
        }
        return m_refusal;
    }

    bool isStopped() const {
        if (m_scan) return m_scan->isRevoked();
        const task::State state = task::state(m_root->status);  // a host scans by itself
        return queues().isClearDown() || state == task::State::Held || state == task::State::Pausing ||
               state == task::State::Stopped;
    }

    qint64 list(const QSharedPointer<CloudFolder>& folder) {
        recall(*folder);
        const bool isShared = isSharedSpace(folder->businessType);
        if (isShared || folder->pdsListing == 0) {
            CloudDiskManager& classic = *CloudDiskManager::instance();
            Files children;
            const qint64 code = isShared ? classic.refreshDirGroupOrFamily(folder, children)
                                         : classic.refreshGeneralDir(folder, children);
            if (code != task::Ok) return code == task::ListingStopped ? qint64(task::ScanBrokenOff) : code;
            return take(folder, unseen(children));
        }
        return listPages(folder);
    }

    void recall(const CloudFolder& folder) {
        m_names.clear();
        m_olderNames.clear();
        m_putOff.clear();
        m_known.clear();
        for (const FilePtr& task : cache().book().children(folder.getlsid())) {
            m_known[task->getsid()] = task;
            (m_listed.contains(task->getsid()) ? m_names : m_olderNames).insert(safeLocalName(task->getname()));
        }
    }

    // Whoever hasn't been listed by now is gone. What has come of it keeps its name: a folder has room for one of it. The rest
    // would fail for ever.
    qint64 takePutOff(const QSharedPointer<CloudFolder>& folder) {
        Files gone;
        for (const FilePtr& task : qAsConst(m_known)) {
            if (m_listed.contains(task->getsid())) continue;
            const bool isFile = task->nodeType == NodeFile;
            for (const FilePtr& file : isFile ? Files{task} : cache().book().below(task->getlsid(), false))
                if (!task::isOver(file->status)) gone.append(file);
            if (isFile && gone.contains(task)) m_olderNames.remove(safeLocalName(task->getname()));
        }
        giveUp(gone);
        m_names += std::exchange(m_olderNames, {});
        return m_putOff.isEmpty() ? qint64(task::Ok) : take(folder, std::exchange(m_putOff, {}));
    }

    static void giveUp(const Files& files) {
        const TaskBook::Keys keys = lsidsOf(files);
        if (keys.isEmpty()) return;
        cache().book().setStatus(keys, STATUS_DOWN_STOP);  // whoever works on one leaves nothing of it
        for (const FilePtr& file : files) removePartialFile(*file);
        forgetSlicesLater(files);
        cache().delTransferList(keys);
    }

    qint64 listPages(const QSharedPointer<CloudFolder>& folder) {
        CloudContentReqBase request = firstPage(*folder);
        QDateTime newest;           // change when the list began
        std::future<qint64> taken;  // of the page before, while this one is on its way; never outlives this call
        for (bool isFirst = true;; isFirst = false) {
            Files page;
            const qint64 code = nextPage(folder, request, page);
            if (isFirst) newest = m_begun;
            if (const qint64 before = taken.valid() ? taken.get() : qint64(task::Ok); before != task::Ok) return before;
            if (code == task::Ok) {
                const qint64 last = take(folder, page);
                return last != task::Ok || isFirst ? last : lookAgain(folder, newest);
            }
            if (code != CloudNetPDSBase::MorePages) return code;
            taken = std::async([this, folder, page] { return take(folder, page); });
        }
    }

    // What changes while its folder is listed moves to the front, perhaps from a page that hadn't been read yet. It may
    // stand behind many that are known and have changed after it.
    qint64 lookAgain(const QSharedPointer<CloudFolder>& folder, const QDateTime& newest) {
        CloudContentReqBase request = firstPage(*folder);
        for (;;) {
            Files page;
            const qint64 code = nextPage(folder, request, page);
            if (code != task::Ok && code != CloudNetPDSBase::MorePages) return code;
            if (page.isEmpty() && m_reached <= newest) return task::Ok;
            if (const qint64 taken = take(folder, page); taken != task::Ok || code == task::Ok) return taken;
        }
    }

    static CloudContentReqBase firstPage(const CloudFolder& folder) {
        CloudContentReqBase request;
        request.catalogID = folder.getsid();
        request.businessType = folder.businessType;
        return request;
    }

    // On the scan's own thread: a host that hears here of an ended login may log out, which waits for every scan but that
    // of its thread.
    qint64 nextPage(const QSharedPointer<CloudFolder>& folder, CloudContentReqBase& request, Files& page) {
        if (isStopped()) return task::ScanBrokenOff;
        Files all;
        const qint64 code = CloudDiskPDSManager::instance()->refreshGeneralDirPart(folder, request, all);
        if (!all.isEmpty()) {  // also when all of them are known
            m_begun = all.first()->getupdateTime();
            m_reached = all.last()->getupdateTime();
        }
        page = unseen(all);
        for (const FilePtr& child : qAsConst(page)) child->businessType = request.businessType;
        return code == task::ListingStopped ? qint64(task::ScanBrokenOff) : code;
    }

    // What moves while others are listed may be in two lists.
    Files unseen(const Files& children) {
        Files found;
        for (const FilePtr& child : children) {
            if (m_listed.contains(child->getsid())) continue;
            m_listed.insert(child->getsid());
            found.append(child);
        }
        return found;
    }

    // Only a full list ends the scan. Another refusal is its result, but keeps nothing else from coming down.
    qint64 take(const QSharedPointer<CloudFolder>& folder, const Files& children) {
        qint64 code = task::Ok;
        // What an earlier scan has found keeps its name on this disk, whatever the service calls it by now.
        for (const FilePtr& child : children)
            if (const FilePtr known = m_known.value(child->getsid())) {
                m_names.insert(safeLocalName(known->getname()));
                m_olderNames.remove(safeLocalName(known->getname()));
            }
        for (const FilePtr& child : children) {
            const int taken = isStopped() ? int(task::ScanBrokenOff) : takeOne(folder, child, m_added);
            if (taken == task::ScanBrokenOff || taken == download::ListFull) code = taken;
            if (code != task::Ok) break;
        }
        const bool hasTime = isStoring() || queues().waitingDownloads() > EnoughWork;
        const bool canWait = code == task::Ok && m_added.size() < MostInAWrite && hasTime;
        return canWait || storeAdded() ? code : qint64(task::DiskFull);
    }

    // The scan goes on meanwhile. False: some of those before them have no rows. These get none either, as the folder
    // that they lie in may be among those.
    bool storeAdded() {
        const Files added = std::exchange(m_added, {});
        if (!awaitStored()) {
            for (const FilePtr& task : added) cache().deleteCache(task->getlsid());
            return false;
        }
        if (!added.isEmpty()) m_stored = std::async(store, added);
        return true;
    }
    bool isStoring() const {
        return m_stored.valid() && m_stored.wait_for(std::chrono::seconds(0)) == std::future_status::timeout;
    }
    bool awaitStored() { return !m_stored.valid() || m_stored.get(); }

    // Their rows first: whoever works on a task has to find it. False: some have none.
    static bool store(Files added) {
        // A stop removes its files with their rows, but not rows that come after it. Its folders stay, and need theirs.
        const auto isGone = [](const FilePtr& task) { return !cache().at(task->getlsid()); };
        added.erase(std::remove_if(added.begin(), added.end(), isGone), added.end());
        if (added.isEmpty()) return true;
        const Files stored = download::store(added);
        TaskBook::Keys keys, gone;
        for (const FilePtr& task : stored) (isGone(task) ? gone : keys).append(task->getlsid());
        cache().rows().removeLater(gone);
        cache().book().call(keys);
        return stored.size() == added.size();
    }

    // A person has stopped it: nothing more of it is wanted, and it is no failure of what it belongs to.
    static bool isUnwanted(const CloudFolder& folder) { return task::state(folder.status) == task::State::Stopped; }

    int takeOne(const QSharedPointer<CloudFolder>& folder, const FilePtr& child, Files& added) {
        FilePtr task = m_known.value(child->getsid());
        if (task) {
            const bool isWanted = task::state(task->status) != task::State::Stopped;
            if (isWanted && !download::renew(cache(), task, *child, [this] { return isStopped(); }))
                return task::ScanBrokenOff;
            cache().book().wake(task->getlsid());
            if (task->id == -1) added.append(task);  // left without a row by a scan that threw: it would never begin
        } else if (m_olderNames.contains(safeLocalName(child->getname()))) {
            m_putOff.append(child);
            return download::Admitted;
        } else {
            task = child;
            chooseName(*task);
            inherit(*folder, *task);
            bool isNew = false;
            // It replaces nothing: the folder came into being for this download, so somebody has saved it since.
            const int code = download::admit(task, m_era, isNew);
            if (code != download::Admitted && isUnwanted(*folder)) return download::Admitted;
            if (code != download::Admitted && m_refusal == task::Ok) m_refusal = code;
            if (code != download::Admitted) return code;
            if (isNew) added.append(task);
        }
        if (const auto below = task.dynamicCast<CloudFolder>()) {
            m_root->scanDirCount.fetchAndAddOrdered(1);
            m_folders.enqueue(below);
        } else {
            m_root->scanFileCount.fetchAndAddOrdered(1);
        }
        return download::Admitted;
    }

    // Two names at the service may be one on this disk, where the later file would replace the other.
    void chooseName(CloudFileBase& child) {
        const auto isTaken = [this](const QString& local) {
            return m_names.contains(local) || m_olderNames.contains(local);
        };
        child.setname(freeLocalName(child.getname(), child.nodeType, isTaken));
        m_names.insert(safeLocalName(child.getname()));
    }

    static void inherit(const CloudFolder& folder, CloudFileBase& child) {
        child.setlsid(newTaskLsid());
        child.setplsid(folder.getlsid());
        child.accountId = folder.accountId.loadAcquire();
        child.pdsListing = folder.pdsListing.loadAcquire();
        child.notifyFlag = folder.notifyFlag.loadAcquire();
        child.setSessionId(folder.getSessionId());
        child.setdownRootDir(folder.getdownRootDir());
        child.operType = OperDownload;
        // A family's music and photos are found by their kind only, and a row keeps no other than this.
        if (isSharedSpace(child.businessType) && child.netCatalogType == 0)
            child.netCatalogType = child.type.loadAcquire();
        child.id = -1;
        // Its address may come with many others, which don't say what the bytes have to be.
        if (auto* const file = dynamic_cast<CloudFile*>(&child)) file->setcontentHash(file->getHASH());
    }

    const QSharedPointer<CloudFolder> m_root;
    const TaskScanPtr m_scan;
    const Era m_era;
    QQueue<QSharedPointer<CloudFolder>> m_folders, m_done;  // to be listed, and listed
    Files m_added;                                          // that have no rows yet
    std::future<bool> m_stored;                             // whether those before them have theirs
    QSet<QString> m_listed;                                 // ids of all that was found
    QDateTime m_begun, m_reached;     // changes of a page's first and last one; a list begins with the latest
    QHash<QString, FilePtr> m_known;  // by theirs, the tasks that the folder being listed has already
    QSet<QString> m_names;            // that it has on this disk
    QSet<QString> m_olderNames;       // of tasks that weren't listed yet: perhaps they are gone
    Files m_putOff;                   // until that is known, as they would get one of these
    qint64 m_refusal = task::Ok;      // the first one
};

}  // namespace

int ICloudDiskBase::downloadDir(QSharedPointer<CloudFileBase> node) {
    const auto folder = node.dynamicCast<CloudFolder>();
    if (!folder) return REFUSED(task::Failed) << " parameter inputed is error.";
    if (folder->totalFileCount == 0 && folder->totalDirCount == 0) download::askTotals(*folder, {});
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=begin for file list";
    FolderScan scan(folder);
    const qint64 code = scan.run();
    // What it held when it was asked for may be gone by now, and nobody waits for that.
    if (code == task::Ok && folder->scanFileCount == 0 && folder->fixedTotalSize > 0) download::askTotals(*folder, {});
    if (scan.isListFull()) pushTransferListError(download::ListFull, 0, 0);
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=end for file list";
    return code == int(code) ? int(code) : int(task::Failed);
}
