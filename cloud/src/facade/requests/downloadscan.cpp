#include <QQueue>
#include <QSet>
#include <future>

#include "../pages/messages.h"
#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "base/log.h"
#include "base/mapped.h"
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

// New tasks get their rows together when there are MostInAWrite: this takes hardly longer than for a few. But if at
// most EnoughWork older tasks are left for the workers, the scan writes the rows sooner.
constexpr int MostInAWrite = 1000;
constexpr int EnoughWork = 200;

// Scans a folder task level by level, and with the PDS API page by page. So the first files are downloaded while the
// rest is still being listed.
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
        if (!m_store.rows().flush()) return task::DiskFull;  // write the folder's row before those of its files
        const qint64 code = listAll();
        const bool areStored = storeAdded() && awaitStored();
        // If tasks couldn't be stored, the local disk is probably full. m_refusal may only be a consequence of that:
        // files are refused if the task of their folder is missing.
        return areStored || code != m_refusal ? code : task::DiskFull;
    }

private:
    // Lists all folders once more if one couldn't be opened, or if the service has counted more files than were found.
    // Somebody may have moved files meanwhile into a folder that was listed before. Or some of the service's computers
    // don't know a new folder yet, so this waits a little.
    qint64 listAll() {
        constexpr int MsUntilKnown = 2000;
        m_folders.enqueue(m_root);
        if (const qint64 code = listQueued(); code != task::Ok) return code;
        if (m_denied.isEmpty() && m_root->scanFileCount >= m_root->totalFileCount) return task::Ok;
        NetClient::pause(MsUntilKnown);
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
            if (code == task::Ok) {
                m_done.enqueue(folder);
                continue;
            }
            // The PDS API says ParentMissing, the classic API UnknownToClassic.
            if ((code == task::ParentMissing || code == task::UnknownToClassic) && folder != m_root) {
                const QString sid = folder->getsid();
                if (!m_denied.contains(sid)) {  // probably just deleted. If not, the next list has it again
                    m_denied.insert(sid);
                    m_listed.remove(sid);
                    m_root->scanDirCount.fetchAndSubOrdered(1);
                    continue;
                }
                code = task::FolderNotDownloaded;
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

    // Returns whether the other folders would fail for the same reason.
    static bool endsScan(qint64 code) {
        return code == task::ScanBrokenOff || code == download::ListFull || code == task::DiskFull ||
               task::isUnreachable(code) || task::isOfLogin(code);
    }

    bool isStopped() const {
        if (m_scan) return m_scan->isRevoked();
        // m_scan is null if the host itself calls downloadDir(). Then the gate and the folder's status decide.
        const int status = m_root->status;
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
            if (code != task::Ok) return code == task::ListingStopped ? task::ScanBrokenOff : code;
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

    // Called when the folder is listed completely. If files that an earlier scan has found are gone now, gives up their
    // unfinished downloads, which would fail for ever. This frees their local names for the files in m_putOff.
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
        return m_putOff.isEmpty() ? task::Ok : take(folder, std::exchange(m_putOff, {}));
    }

    void giveUp(const Files& files) {
        const TaskBook::Keys keys = lsidsOf(files);
        if (keys.isEmpty()) return;
        // A worker that is still downloading a file deletes the partial file when it sees that the file is stopped.
        m_store.book().setStatus(keys, STATUS_DOWN_STOP);
        // Until then, removeAll() leaves the file's row. This row has to say "stopped", too. Otherwise the database would
        // refuse the row of a new file with the same name.
        m_store.rows().now(mapped<QVector<TaskRows::Due>>(files, [](const FilePtr& file) {
            return TaskRows::Due{file, {CloudDiskDb::status}};
        }));
        for (const FilePtr& file : files) removePartialFile(*file);
        forgetSlicesLater(files);
        m_store.removeAll(keys);
    }

    qint64 listPages(const QSharedPointer<CloudFolder>& folder) {
        CloudContentReqBase request = firstPage(*folder);
        QDateTime newest;  // change time of the latest file when the listing began
        // Another thread calls take() for one page, while this one requests the next. The destructor of `taken` waits
        // for the other thread.
        std::future<qint64> taken;
        for (bool isFirst = true;; isFirst = false) {
            Files page;
            const qint64 code = nextPage(folder, request, page);
            if (isFirst) newest = m_begun;
            if (const qint64 before = taken.valid() ? taken.get() : task::Ok; before != task::Ok) return before;
            if (code == task::Ok) {
                const qint64 last = take(folder, page);
                return last != task::Ok || isFirst ? last : lookAgain(folder, newest);
            }
            if (code != CloudNetPDSBase::MorePages) return code;
            taken = std::async([this, folder, page] { return take(folder, page); });
        }
    }

    // The service lists the latest changes first. If a file on a later page changes during the listing, it moves to the
    // front and is missed. So this reads the pages again from the first one, until a page has no missed file and ends
    // with a file that hasn't changed since the listing began.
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

    // Call this only on the thread that has begun the scan. The request may call a hook, and if the host logs out in
    // it, the logout waits for the scans of all other threads. On another thread, the logout would wait for this scan,
    // and this scan for the hook.
    qint64 nextPage(const QSharedPointer<CloudFolder>& folder, CloudContentReqBase& request, Files& page) {
        if (isStopped()) return task::ScanBrokenOff;
        Files all;
        const qint64 code = m_rules.disk.refreshGeneralDirPart(folder, request, all);
        if (!all.isEmpty()) {
            m_begun = all.first()->getupdateTime();
            m_reached = all.last()->getupdateTime();
        }
        page = unseen(folder, all);
        for (const FilePtr& child : qAsConst(page)) child->businessType = folder->businessType.loadAcquire();
        return code == task::ListingStopped ? task::ScanBrokenOff : code;
    }

    // Returns the children that this scan hasn't found before. A file that is moved meanwhile may be listed in two
    // folders, and a folder that the service lists within itself would be scanned for ever.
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

    // Makes tasks for files and folders that were listed. If one is refused, the scan goes on, and returns the reason
    // at its end. But if the download list is full, it ends at once.
    qint64 take(const QSharedPointer<CloudFolder>& folder, const Files& children) {
        qint64 code = task::Ok;
        // A file that an earlier scan has found keeps its local name, even if it was renamed at the service.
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
        return canWait || storeAdded() ? code : task::DiskFull;
    }

    bool haveOthersWork() const {
        return m_store.book().sumsBelow(m_root->getlsid()).waiting - m_added.size() > EnoughWork;
    }

    // Stores the tasks in m_added in the background. Returns false if the tasks before them couldn't be stored. Then
    // the tasks in m_added are removed, because their folder's task may be missing.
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

    // Writes the rows of the tasks, then queues the tasks. False: some rows couldn't be written.
    static bool store(const ScanRules& rules, Files added) {
        TaskStore& tasks = rules.tasks;
        // If a stop has removed a task from the book meanwhile, write no row for it: nobody would delete that row.
        // Stopped folders stay in the book and need rows.
        const auto isGone = [&tasks](const FilePtr& task) { return !tasks.at(task->getlsid()); };
        added.erase(std::remove_if(added.begin(), added.end(), isGone), added.end());
        if (added.isEmpty()) return true;
        Files stored = download::store(tasks, added);
        const bool areStored = stored.size() == added.size();
        tasks.rows().removeLater(lsidsOf(takeIf(stored, isGone)));
        if (rules.found) rules.found(stored);
        tasks.book().queueWhenReady(lsidsOf(stored));
        return areStored;
    }

    // Returns whether the user has stopped this folder. Then it isn't scanned, which is no failure.
    static bool isUnwanted(const CloudFolder& folder) { return task::state(folder.status) == task::State::Stopped; }

    int takeOne(const QSharedPointer<CloudFolder>& folder, const FilePtr& child, Files& added) {
        FilePtr task = m_known.value(child->getsid());
        if (task) {
            // Don't renew a file that the user has stopped. A finished download that was cleared from the list is in
            // the state Stopped, too, but is renewed.
            const bool isWanted = task::state(task->status) != task::State::Stopped || task::hasArrived(task->status2);
            if (isWanted && !download::renew(m_store, task, *child, [this] { return isStopped(); }))
                return task::ScanBrokenOff;
            m_store.book().foundAgain(task->getlsid());
            // If an exception has ended an earlier scan, the task may still lack its row.
            if (task->id == -1) added.append(task);
        } else if (m_olderNames.contains(safeLocalName(child->getname()))) {
            m_putOff.append(child);
            return download::Admitted;
        } else {
            task = child;
            chooseName(*task);
            inherit(*folder, *task);
            bool isNew = false;
            // Don't call allowReplacing(). The local folder was created for this download: if it has a file of this
            // name, somebody has saved that there since, and it has to stay.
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

    // Two names at the service may become the same local name. Then the later one gets a number.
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
        // Requests for a family's file have to name its kind, such as music or photo. After a restart only
        // netCatalogType tells the kind, because a task's row has no `type`.
        if (isSharedSpace(m_store.spaceOf(child)) && child.netCatalogType == 0)
            child.netCatalogType = child.type.loadAcquire();
        child.id = -1;
        // Keep the hash from the listing: the answer with the download address may lack it.
        if (auto* const file = dynamic_cast<CloudFile*>(&child)) file->setcontentHash(file->getHASH());
    }

    const ScanRules& m_rules;
    TaskStore& m_store;
    const QSharedPointer<CloudFolder> m_root;
    const TaskScanPtr m_scan;
    const Era m_era;
    QQueue<QSharedPointer<CloudFolder>> m_folders, m_done;  // folders to be listed; listed folders
    Files m_added;                                          // new tasks without a row
    std::future<bool> m_stored;                             // result of the latest store(): whether it wrote all rows
    QSet<QString> m_denied;                                 // sids of listed folders that the service said don't exist
    QSet<QString> m_listed;                                 // sids of everything found, and of m_root
    // Change times of the first and the last file of the latest page, for lookAgain().
    QDateTime m_begun, m_reached;
    QHash<QString, FilePtr> m_known;  // by sid: the tasks that the current folder had before
    QSet<QString> m_names;            // local names that are taken in the current folder
    QSet<QString> m_olderNames;       // local names from an earlier scan whose files this one hasn't found yet
    Files m_putOff;                   // files that want a name in m_olderNames; see takePutOff()
    qint64 m_refusal = task::Ok;      // why the first refused task was refused; Ok: none was
};

}  // namespace

qint64 scanDownload(const ScanRules& rules, const QSharedPointer<CloudFolder>& folder, const TaskScanPtr& scan) {
    return DownloadScan(rules, folder, scan).run();
}
