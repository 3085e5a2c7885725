#include <QElapsedTimer>
#include <algorithm>
#include <atomic>
#include <thread>

#include "base/async/guarded.h"
#include "base/http/transportresult.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/uploadrecord.h"
#include "folderscan.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "platform/filetruth.h"
#include "schedule/diskmanager.h"
#include "schedule/transfernotices.h"
#include "transfer/paralleldirscanner.h"
#include "uploadadmission.h"

namespace {

// Scans a local folder and makes a task for each file and folder in it. Many threads call its members at the same time.
class UploadScan {
public:
    UploadScan(const ScanRules& rules, const FilePtr& root, const upload::Origin& origin, const TaskScanPtr& scan)
        : m_rules(rules),
          m_tasks(rules.tasks),
          m_root(root),
          m_origin(origin),
          m_scan(scan),
          m_era(scan ? scan->era() : m_tasks.book().era(Direction::Up)),
          m_pool(std::make_shared<ThreadPool>(
              1, std::clamp(std::thread::hardware_concurrency(), FewestThreads, MostThreads), 1000, "scanDir")) {}

    qint64 run(const FilePtr& folder) {
        list(folder);
        m_pool->waitForIdle();
        for (int looks = 1; lookAgain(looks < upload::MostLooks); ++looks) m_pool->waitForIdle();
        m_pool->stop();
        // The user may have taken out the memory card before all files were found. As the scan has failed then, the next
        // start looks for the others. The path ends in "/." because the folder may be a link to the card.
        if (m_code == task::Ok && upload::hasGone(m_root->getlocalPath() + "/.")) m_code = task::LocalFileMissing;
        // Call the host's hook on the thread that has begun the scan. If the host logs out in the hook, the logout
        // waits for the scans of all other threads. On a thread of the pool, it would wait for this scan, and this scan
        // for the hook.
        for (const FilePtr& failed : m_failed.get()) tellFailedFolder(failed, failed->error);
        return mustStop() ? task::ScanBrokenOff : m_code.load();
    }

private:
    static constexpr unsigned FewestThreads = 10, MostThreads = 30;

    enum class Look { First, Again };

    bool mustStop() const {
        if (m_scan) return m_scan->isRevoked();
        // m_scan is null if a host scans by itself. Then the top folder's status and the gate tell whether to stop.
        const int status = m_root->status;
        return status == STATUS_UP_PAUSE || status == STATUS_UP_STOP || status == STATUS_UP_PAUSING ||
               m_tasks.book().isShut(Gate::StopUploads);
    }

    void list(const FilePtr& folder, Look look = Look::First) {
        const qint64 changed = changeOf(*folder);
        m_changed->insert(folder, changed);
        if (same::hasOtherCard(*folder)) return failListing(folder, upload::Code(task::LocalFileMissing));
        const auto wanted = [this, folder, look](const QStringList& paths) {
            return look == Look::First ? paths : newIn(*folder, paths);
        };
        ScanOptions options;
        options.pool = m_pool;
        options.visit = [this, folder, wanted](const CXFileInfo& entry) {
            const QString path = entry.absoluteFilePath();
            if (!hasGone(folder, path)) take(folder, wanted({path}), m_root->notifyFlag.loadAcquire());
        };
        options.visitFiles = [this, folder, wanted](const QStringList& paths) { addFiles(folder, wanted(paths)); };
        options.stop = [this](const CXFileInfo&) { return mustStop(); };
        options.unreadable = [this, folder](const QString&) {
            failListing(folder, upload::whyUnlisted(folder->getlocalPath()));
        };
        options.links = m_rules.links;
        ParallelDirScanner::scan(QFileInfo(folder->getlocalPath()).absoluteFilePath(), options);
    }

    void failListing(const FilePtr& folder, upload::Code reason) {
        if (folder == m_root) {
            m_code = reason;
        } else {
            upload::fail(m_tasks, folder, reason);
            leaveOut(folder);
        }
    }

    static qint64 changeOf(const CloudFileBase& folder) { return modifiedMs(folder.getlocalPath()).value_or(Unknown); }

    bool hasGone(const FilePtr& folder, const QString& path) {
        if (!upload::hasGone(path)) return false;
        m_changed->insert(folder, Unknown);
        return true;
    }

    // Returns whether the folder was on a memory card that is mounted below the top folder. If such a folder vanishes,
    // the card may have lost its contact. Other folders were deleted, as build tools do all the time.
    bool wasOnOwnCard(const CloudFileBase& folder) const {
        return !same::isFolderKnown(folder) && same::isOtherFolder(folder, *m_root);
    }

    // Lists the folders again that have changed since they were listed: a file that was renamed meanwhile may have been
    // missed under both names. Returns false if it has listed none. Then folders that were on a lost memory card are
    // marked as failed, so that the next start looks for their other files.
    bool lookAgain(bool mayList) {
        QVector<FilePtr> changed, gone;
        const auto known = m_changed.get();
        for (auto folder = known.cbegin(); folder != known.cend() && !mustStop(); ++folder) {
            const qint64 now = changeOf(*folder.key());
            if (now != Unknown && now != folder.value() && mayList) changed.append(folder.key());
            if (now == Unknown && now == folder.value() && wasOnOwnCard(*folder.key())) gone.append(folder.key());
        }
        if (mustStop()) return false;
        if (changed.isEmpty()) {
            for (const FilePtr& folder : qAsConst(gone))
                if (folder->scanFinished != SCAN_INCOMPLETE) failListing(folder, upload::Code(task::LocalFileMissing));
            return false;
        }
        NetClient::pause(upload::PauseBetweenLooksMs);
        for (const FilePtr& folder : qAsConst(changed)) list(folder, Look::Again);
        return true;
    }

    // Returns the paths that need a new task.
    QStringList newIn(const CloudFileBase& folder, const QStringList& paths) const {
        const auto known = m_tasks.book().byPaths(m_tasks.accountId(), paths, m_root->getseqNo(), folder.getlsid());
        QStringList found;
        for (int i = 0; i < paths.size(); ++i)
            if (!known[i] || !fitsLocalPath(*known[i])) found.append(paths[i]);
        return found;
    }

    // Checks the new tasks before their rows are written: on the mounted drive, a worker may begin with a task as soon
    // as it has its row.
    void take(const FilePtr& folder, const QStringList& paths, int notifyFlag) {
        // The user may have exchanged the memory card since the folder was listed. Then lookAgain() lists the folder
        // again, which marks it as failed.
        if (same::hasOtherCard(*folder)) {
            m_changed->insert(folder, Unknown);
            return;
        }
        const TaskStore::Uploads uploads = make(folder, paths, notifyFlag);
        QVector<FilePtr> folders;
        for (const FilePtr& task : uploads.all)
            if (!isRefused(task) && task->nodeType == NodeFolder) folders.append(task);
        m_tasks.rows().addLater(uploads.all);
        if (m_rules.found && !uploads.made.isEmpty()) m_rules.found(uploads.made);
        for (const FilePtr& next : qAsConst(folders)) list(next);
    }

    // Marks the task as failed if its file or folder can't be uploaded. Looks at the type in the task, because the
    // listing may be out of date: a folder may have replaced a file since, or a file a folder.
    bool isRefused(const FilePtr& task) {
        const bool isFolder = task->nodeType == NodeFolder;
        if (!isFolder && task::isOver(task->status)) return false;  // finished, or stopped by the user
        const upload::Code reason =
            upload::refuse(m_tasks, task, isFolder ? upload::FolderNameTooLong : upload::NoCode);
        if (reason) leaveOut(task);
        // An earlier scan couldn't read this folder. Now it can be read, so it is no longer marked as incomplete.
        if (!reason && task->scanFinished == SCAN_INCOMPLETE)
            m_tasks.modify(task->getlsid(), CloudDiskDb::scanFinished, SCAN_COMPLETE, true, false);
        return reason != upload::NoCode;
    }

    void leaveOut(const FilePtr& task) {
        if (m_rules.failsApart && task->nodeType == NodeFolder) m_failed->append(task);
    }

    // Makes the tasks of many files at once, because each step of the task book may have to wait for other threads. If
    // the local disk is slow, makes them after 20 ms, even if they are few.
    void addFiles(const FilePtr& folder, const QStringList& paths) {
        constexpr int MostAtOnce = 250, MostMs = 20;
        QStringList found;
        QElapsedTimer clock;
        const auto addFound = [&] {
            found.removeDuplicates();  // some file systems list a file twice if others are added meanwhile
            take(folder, found, 0);
            found.clear();
        };
        for (const QString& path : paths) {
            if (mustStop()) return;
            if (found.isEmpty()) clock.start();
            if (!hasGone(folder, path)) found.append(path);
            if (found.size() == MostAtOnce || clock.hasExpired(MostMs)) addFound();
        }
        addFound();
    }

    TaskStore::Uploads make(const FilePtr& folder, const QStringList& paths, int notifyFlag) {
        const bool namesRoot = &m_tasks == &cache();  // rows of the mounted drive don't name the top folder
        TaskStore::Uploads uploads = m_tasks.makeUploads(paths,
                                                         {folder->getlsid(),
                                                          {},
                                                          m_root->businessType,
                                                          m_root->getseqNo(),
                                                          m_root->getserverParentPath(),
                                                          m_root->getbusinessRootSid(),
                                                          m_root->getupSrvFilePath(),
                                                          namesRoot ? m_root->getlsid() : QString(),
                                                          notifyFlag,
                                                          m_root->getDynamicId()},
                                                         m_era);
        for (int i = 0; i < paths.size(); ++i) {
            if (uploads.all[i]) {
                upload::setOrigin(*uploads.all[i], m_origin);
            } else if (!mustStop()) {  // after a stop, all tasks are refused: no need to log each
                CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
                    << " plsid = " << folder->getlsid() << "| path = " << paths[i]
                    << "| makeUploadNode return failure. ";
            }
        }
        uploads.all.removeAll(nullptr);
        return uploads;
    }

    const ScanRules& m_rules;
    TaskStore& m_tasks;
    const FilePtr m_root;
    const upload::Origin m_origin;
    const TaskScanPtr m_scan;
    const Era m_era;
    const std::shared_ptr<ThreadPool> m_pool;
    std::atomic<qint64> m_code{task::Ok};
    Guarded<QVector<FilePtr>> m_failed;  // folders that have failed; the host is told at the end
    static constexpr qint64 Unknown = -1;
    Guarded<QHash<FilePtr, qint64>> m_changed;  // each folder, with its change time when it was listed
};

}  // namespace

qint64 scanUpload(const ScanRules& rules, const FilePtr& folder, const TaskScanPtr& scan) {
    return scanUpload(rules, folder, folder, {folder->h5CatalogType, folder->getSessionId(), folder->isOfficeFile},
                      scan);
}

// If somebody has moved the upload's folder at the service, has it made again. If the service can't be asked, the whole
// upload may stop until the user starts it. So after most errors this asks again, for up to 20 seconds. A time-out ends
// the loop, because other folders are waiting for this thread.
static qint64 queueMovedDirs(const FilePtr& root, const TaskScan& scan) {
    constexpr int Rounds = 6, MostMs = 20000;
    QElapsedTimer clock;
    clock.start();
    const Patience patience([&scan] { return scan.isRevoked(); });
    for (int round = 1;; ++round) {
        const qint64 code = PdsDiskManager::current().queueMovedDirs(root);
        const bool isUseless = code == task::Ok || code == transport::TimedOut || task::isOfLogin(code);
        if (isUseless || round == Rounds || clock.hasExpired(MostMs) || patience.isOver()) return code;
        NetClient::pause(Patience::PauseMs);
    }
}

// Returns whether any upload has got an address from the service. This shows that the service can be reached.
static bool isAnythingSent() {
    const auto hasAddress = [](const FilePtr& task) {
        const auto file = task.dynamicCast<CloudFile>();
        return file && (file->gettransferStartTime().isValid() || file->isTransferUrlFromBatchCreateItf());
    };
    const auto inWork = cache().book().inWork(Direction::Up);
    return std::any_of(inWork.begin(), inWork.end(), hasAddress);
}

// Returns whether the scan has to end because queueMovedDirs() has failed. If other uploads are being sent, the
// service can be reached, and the scan goes on. That is safe even if the folder was moved: before an upload replaces a
// file in it, queueMovedDirs() is called again.
static bool endsScan(qint64 code, const TaskScan& scan) {
    if (code == task::Ok || task::isOfLogin(code)) return code != task::Ok;
    // Look for three seconds whether anything is being sent: there are pauses between two batches of small files.
    constexpr int Looks = 30, PauseMs = 100;
    for (int look = 1; look <= Looks && !scan.isRevoked(); ++look) {
        if (isAnythingSent()) return false;
        NetClient::pause(PauseMs);
    }
    return true;
}

qint64 scanUpload(const ScanRules& rules, const FilePtr& root, const FilePtr& folder, const upload::Origin& origin,
                  const TaskScanPtr& scan) {
    if (same::hasOtherFolder(*root)) return task::LocalFileMissing;
    // On the disk, first look for a folder that somebody has moved: uploads mustn't replace files in it.
    if (scan && root == folder && &rules.tasks == &cache())
        if (const qint64 code = queueMovedDirs(root, *scan); endsScan(code, *scan)) return code;
    return UploadScan(rules, root, origin, scan).run(folder);
}
