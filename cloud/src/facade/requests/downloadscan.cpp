#include <QQueue>
#include <QSet>
#include <future>

#include "../pages/messages.h"
#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "disk/partialfiles.h"
#include "disk/pdsdisk.h"
#include "downloadtasks.h"
#include "folderscan.h"
#include "schedule/transfernotices.h"

namespace {

using FilePtr = CloudFileBasePtr;
using Files = QVector<FilePtr>;

// A write of many rows costs little more than one of few, as long as the pools have something to do meanwhile.
constexpr int MostInAWrite = 1000;
constexpr int EnoughWork = 200;

// One scan of a folder task: level by level, page by page, so that files come down while the rest is still listed.
class DownloadScan {
public:
    DownloadScan(const ScanRules& rules, const QSharedPointer<CloudFolder>& root, const TaskScanPtr& scan)
        : m_rules(rules),
          m_store(rules.tasks),
          m_root(root),
          m_scan(scan),
          m_era(scan ? scan->era() : m_store.book().era(Direction::Down)),
          m_listed{root->getsid()} {}

    qint64 run() {
        m_root->scanFileCount = 0;
        m_root->scanDirCount = 0;
        if (!m_store.rows().flush()) return task::DiskFull;  // its own row comes before those of what is in it
        const qint64 code = listAll();
        const bool areStored = storeAdded() && awaitStored();
        // What was refused may have lacked only its folder, which has found no room.
        return areStored || code != m_refusal ? code : qint64(task::DiskFull);
    }

private:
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
            qint64 code = list(folder);
            if (code == task::Ok) code = takePutOff(folder);
            pages::resetLists();
            const bool isGone = code == task::ParentMissing && folder != m_root;  // since it was found
            if (code == task::Ok || isGone) {
                m_done.enqueue(folder);
                continue;
            }
            CLOUD_LOG(level::critical) << " psid = " << folder->getsid() << ", parentName = " << folder->getname()
                                       << ", err = " << code << ", directory refresh failure.";
            if (!m_rules.failsApart || folder == m_root || endsScan(code)) return code;
            if (isStopped()) return task::ScanBrokenOff;
            m_store.book().failListing(folder->getlsid(), code);
            tellFailedFolder(folder, code);
        }
        return m_refusal;
    }

    // The others would fail for the same reason.
    static bool endsScan(qint64 code) {
        return code == task::ScanBrokenOff || code == download::ListFull || code == task::DiskFull ||
               task::isUnreachable(code) || task::isOfLogin(code);
    }

    bool isStopped() const {
        if (m_scan) return m_scan->isRevoked();
        const int status = m_root->status;  // a host scans by itself
        return m_store.book().isShut(Gate::StopDownloads) || task::isPaused(status) ||
               task::state(status) == task::State::Stopped;
    }

    qint64 list(const QSharedPointer<CloudFolder>& folder) {
        recall(*folder);
        const int space = m_store.spaceOf(*folder);
        const bool isShared = isSharedSpace(space);
        if (isShared || (folder->pdsListing == 0 && space != MountedPds)) {
            CloudDiskManager& classic = *CloudDiskManager::instance();
            Files children;
            const qint64 code = isShared ? classic.refreshDirGroupOrFamily(folder, children)
                                         : classic.refreshGeneralDir(folder, children);
            if (code != task::Ok) return code == task::ListingStopped ? qint64(task::ScanBrokenOff) : code;
            return take(folder, unseen(folder, children));
        }
        return listPages(folder);
    }

    void recall(const CloudFolder& folder) {
        m_names.clear();
        m_olderNames.clear();
        m_putOff.clear();
        m_known.clear();
        for (const FilePtr& task : m_store.book().children(folder.getlsid())) {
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
            for (const FilePtr& file : isFile ? Files{task} : m_store.book().below(task->getlsid(), false))
                if (!task::isOver(file->status)) gone.append(file);
            if (isFile && gone.contains(task)) m_olderNames.remove(safeLocalName(task->getname()));
        }
        giveUp(gone);
        m_names += std::exchange(m_olderNames, {});
        return m_putOff.isEmpty() ? qint64(task::Ok) : take(folder, std::exchange(m_putOff, {}));
    }

    void giveUp(const Files& files) {
        const TaskBook::Keys keys = lsidsOf(files);
        if (keys.isEmpty()) return;
        m_store.book().setStatus(keys, STATUS_DOWN_STOP);  // whoever works on one leaves nothing of it
        for (const FilePtr& file : files) removePartialFile(*file);
        forgetSlicesLater(files);
        m_store.removeAll(keys);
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

    CloudContentReqBase firstPage(const CloudFolder& folder) const {
        CloudContentReqBase request;
        request.catalogID = folder.getsid();
        request.businessType = m_store.spaceOf(folder);
        return request;
    }

    // On the scan's own thread: a host that hears here of an ended login may log out, which waits for every scan but that
    // of its thread.
    qint64 nextPage(const QSharedPointer<CloudFolder>& folder, CloudContentReqBase& request, Files& page) {
        if (isStopped()) return task::ScanBrokenOff;
        Files all;
        const qint64 code = m_rules.disk.refreshGeneralDirPart(folder, request, all);
        if (!all.isEmpty()) {  // also when all of them are known
            m_begun = all.first()->getupdateTime();
            m_reached = all.last()->getupdateTime();
        }
        page = unseen(folder, all);
        for (const FilePtr& child : qAsConst(page)) child->businessType = folder->businessType.loadAcquire();
        return code == task::ListingStopped ? qint64(task::ScanBrokenOff) : code;
    }

    // What moves while others are listed may be in two lists. A folder within itself would have no end.
    Files unseen(const FilePtr& folder, const Files& children) {
        Files found;
        for (const FilePtr& child : children) {
            if (m_listed.contains(child->getsid())) {
                if (isAbove(*child, folder))
                    CLOUD_LOG(level::critical) << " sid = " << child->getsid() << ", name = " << child->getname()
                                               << ", this folder is said to lie within itself.";
                continue;
            }
            m_listed.insert(child->getsid());
            found.append(child);
        }
        return found;
    }

    bool isAbove(const CloudFileBase& child, FilePtr folder) const {
        if (child.nodeType != NodeFolder) return false;
        while (folder && folder != m_root && folder->getsid() != child.getsid())
            folder = m_store.at(folder->getplsid());
        return folder && folder->getsid() == child.getsid();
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
        const bool hasTime = isStoring() || haveOthersWork();
        const bool canWait = code == task::Ok && m_added.size() < MostInAWrite && hasTime;
        return canWait || storeAdded() ? code : qint64(task::DiskFull);
    }

    bool haveOthersWork() const {
        return m_store.book().sumsBelow(m_root->getlsid()).waiting - m_added.size() > EnoughWork;
    }

    // The scan goes on meanwhile. False: some of those before them have no rows. These get none either, as the folder
    // that they lie in may be among those.
    bool storeAdded() {
        const Files added = std::exchange(m_added, {});
        if (!awaitStored()) {
            m_store.book().remove(lsidsOf(added));
            return false;
        }
        if (!added.isEmpty()) m_stored = std::async(store, std::cref(m_rules), added);
        return true;
    }
    bool isStoring() const {
        return m_stored.valid() && m_stored.wait_for(std::chrono::seconds(0)) == std::future_status::timeout;
    }
    bool awaitStored() { return !m_stored.valid() || m_stored.get(); }

    // Their rows first: whoever works on a task has to find it. False: some have none.
    static bool store(const ScanRules& rules, Files added) {
        TaskStore& tasks = rules.tasks;
        // A stop removes its files with their rows, but not rows that come after it. Its folders stay, and need theirs.
        const auto isGone = [&tasks](const FilePtr& task) { return !tasks.at(task->getlsid()); };
        added.erase(std::remove_if(added.begin(), added.end(), isGone), added.end());
        if (added.isEmpty()) return true;
        Files stored = download::store(tasks, added);
        const bool areStored = stored.size() == added.size();
        const auto gone = std::stable_partition(stored.begin(), stored.end(), std::not_fn(isGone));
        tasks.rows().removeLater(lsidsOf(Files(gone, stored.end())));
        stored.erase(gone, stored.end());
        if (rules.found) rules.found(stored);
        tasks.book().queueWhenReady(lsidsOf(stored));
        return areStored;
    }

    // A person has stopped it: nothing more of it is wanted, and it is no failure of what it belongs to.
    static bool isUnwanted(const CloudFolder& folder) { return task::state(folder.status) == task::State::Stopped; }

    int takeOne(const QSharedPointer<CloudFolder>& folder, const FilePtr& child, Files& added) {
        FilePtr task = m_known.value(child->getsid());
        if (task) {
            // A file that has arrived may have been cleared from the list.
            const bool isWanted = task::state(task->status) != task::State::Stopped || task::hasArrived(task->status2);
            if (isWanted && !download::renew(m_store, task, *child, [this] { return isStopped(); }))
                return task::ScanBrokenOff;
            m_store.book().foundAgain(task->getlsid());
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
            const int code = download::admit(m_store, task, m_era, isNew);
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

    void inherit(const CloudFolder& folder, CloudFileBase& child) const {
        child.setlsid(newTaskLsid());
        child.setplsid(folder.getlsid());
        child.accountId = folder.accountId.loadAcquire();
        child.pdsListing = folder.pdsListing.loadAcquire();
        child.notifyFlag = folder.notifyFlag.loadAcquire();
        child.setSessionId(folder.getSessionId());
        child.setseqNo(folder.getseqNo());
        child.settaskStartTime(folder.gettaskStartTime());
        child.setdownRootDir(folder.getdownRootDir());
        child.operType = OperDownload;
        // A family's music and photos are found by their kind only, and a row keeps no other than this.
        if (isSharedSpace(m_store.spaceOf(child)) && child.netCatalogType == 0)
            child.netCatalogType = child.type.loadAcquire();
        child.id = -1;
        // Its address may come with many others, which don't say what the bytes have to be.
        if (auto* const file = dynamic_cast<CloudFile*>(&child)) file->setcontentHash(file->getHASH());
    }

    const ScanRules& m_rules;
    TaskStore& m_store;
    const QSharedPointer<CloudFolder> m_root;
    const TaskScanPtr m_scan;
    const Era m_era;
    QQueue<QSharedPointer<CloudFolder>> m_folders, m_done;  // to be listed, and listed
    Files m_added;                                          // that have no rows yet
    std::future<bool> m_stored;                             // whether those before them have theirs
    QSet<QString> m_listed;                                 // ids of all that was found, and of the root
    QDateTime m_begun, m_reached;     // changes of a page's first and last one; a list begins with the latest
    QHash<QString, FilePtr> m_known;  // by theirs, the tasks that the folder being listed has already
    QSet<QString> m_names;            // that it has on this disk
    QSet<QString> m_olderNames;       // of tasks that weren't listed yet: perhaps they are gone
    Files m_putOff;                   // until that is known, as they would get one of these
    qint64 m_refusal = task::Ok;      // the first one
};

}  // namespace

qint64 scanDownload(const ScanRules& rules, const QSharedPointer<CloudFolder>& folder, const TaskScanPtr& scan) {
    return DownloadScan(rules, folder, scan).run();
}
