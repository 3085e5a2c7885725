/*
 * Turns a local folder into upload tasks for uploadCreateDirEx. The scanner works on a thread
 * pool: a folder found gets its task and is listed in turn, while files are gathered into batches.
 * When the pool is idle, folders whose modification time has moved since their listing are listed
 * again, for entries still without a task. The threads share the pool, the map of those times and
 * the flag for an unreadable root. A stop is asked for throughout, and makes the walk count as
 * broken off.
 */
#include <QElapsedTimer>
#include <algorithm>
#include <atomic>
#include <thread>

#include "base/async/guarded.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/uploadrecord.h"
#include "facade/iclouddiskbase.h"
#include "net/netclient.h"
#include "platform/filetruth.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/paralleldirscanner.h"
#include "uploadadmission.h"

namespace {

// One walk through a local folder, in which every entry becomes a task. Its members are called from many threads.
class UploadScan {
public:
    // Members are initialised in the order they are declared, so m_scan must stay above m_era,
    // which reads it. The clamp also covers a hardware_concurrency of 0, which means unknown: 0
    // gives 10 threads, 16 gives 16 and 64 gives 30.
    UploadScan(const FilePtr& root, const upload::Origin& origin)
        : m_root(root),
          m_rootLsid(root->getlsid()),
          m_origin(origin),
          m_scan(cache().book().scanOf(m_rootLsid)),
          m_era(m_scan ? m_scan->era() : cache().book().era(Direction::Up)),
          m_pool(std::make_shared<ThreadPool>(
              1, std::clamp(std::thread::hardware_concurrency(), FewestThreads, MostThreads), 1000, "scanDir")) {}

    // Where the book has a scan for the root, only its being revoked counts. Without one, the
    // root's status and the clear-up flag decide.
    bool mustStop() const {
        if (m_scan) return m_scan->isRevoked();
        const int status = m_root->status;
        return status == STATUS_UP_PAUSE || status == STATUS_UP_STOP || status == STATUS_UP_PAUSING ||
               TaskQueueManager::instance()->isClearUp();
    }

    // True when all of it has been seen.
    bool walk(const FilePtr& folder) {
        list(folder);
        m_pool->waitForIdle();
        // The first listing counts as a look, so a limit of 3 would allow two more. The limit ends
        // the walk even if a folder keeps changing.
        for (int looks = 1; looks < upload::MostLooks && lookAgain(); ++looks) m_pool->waitForIdle();
        m_pool->stop();
        // Asked once the pool has stopped: after a stop, entries may have been passed over, so the
        // tasks can't be taken for the whole folder.
        return !mustStop();
    }
    bool isRootUnreadable() const { return m_isRootUnreadable; }

private:
    static constexpr unsigned FewestThreads = 10, MostThreads = 30;

    enum class Look { First, Again };

    void list(const FilePtr& folder, Look look = Look::First) {
        // Read before the listing: a change made during it then differs from the noted time and
        // brings another look. Read afterwards, the time would hide that change.
        const qint64 changed = changeOf(*folder);
        m_changed->insert(folder, changed);
        // A first listing takes every path. A repeated one leaves out what has its task, which
        // would otherwise be made twice.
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
        // An unreadable root is only noted, for uploadCreateDirEx to turn into its result. Another
        // folder fails as a task of its own, and the rest of the walk goes on.
        options.unreadable = [this, folder](const QString&) {
            if (folder == m_root)
                m_isRootUnreadable = true;
            else
                upload::fail(folder, upload::whyUnlisted(folder->getlocalPath()));
        };
        ParallelDirScanner::scan(QFileInfo(folder->getlocalPath()).absoluteFilePath(), options);
    }

    static qint64 changeOf(const CloudFileBase& folder) { return modifiedMs(folder.getlocalPath()).value_or(Unknown); }

    bool hasGone(const FilePtr& folder, const QString& path) {
        if (!upload::hasGone(path)) return false;
        // An entry that went after being listed may be there under another name. Unknown is -1,
        // which differs from any time lookAgain accepts, so the folder is listed once more if its
        // time can be read.
        m_changed->insert(folder, Unknown);
        return true;
    }

    // Into the folders that have changed since they were listed: what got another name may have been met by neither.
    bool lookAgain() {
        QVector<FilePtr> changed;
        const auto known = m_changed.get();
        // A folder whose time can't be read now is passed by, as there is nothing to compare.
        for (auto folder = known.cbegin(); folder != known.cend() && !mustStop(); ++folder)
            if (const qint64 now = changeOf(*folder.key()); now != Unknown && now != folder.value())
                changed.append(folder.key());
        if (changed.isEmpty() || mustStop()) return false;
        // The pause comes before list notes the new times, so what changes during it is part of
        // the coming listing and needs no further look.
        NetClient::pause(upload::PauseBetweenLooksMs);
        for (const FilePtr& folder : qAsConst(changed)) list(folder, Look::Again);
        return true;
    }

    // Without what has a task already.
    QStringList newIn(const CloudFileBase& folder, const QStringList& paths) const {
        // The answers stand in the order of the paths, with null where there is no task.
        const auto known = cache().book().byPaths(cache().accountId(), paths, m_root->getseqNo(), folder.getlsid());
        QStringList found;
        for (int i = 0; i < paths.size(); ++i)
            if (!known[i] || !isOfWhatIsThere(*known[i])) found.append(paths[i]);
        return found;
    }

    // Since the listing a folder may have taken the place of a file, or the other way round: the task knows what is there.
    void take(const FilePtr& folder, const QStringList& paths, int notifyFlag) {
        for (const FilePtr& task : add(folder, paths, notifyFlag)) {
            const bool isFolder = task->nodeType == NodeFolder;
            // Whatever is refused ends here. A folder that isn't refused is listed in turn, which
            // is how the walk gets deeper.
            if (!upload::refuse(task, isFolder ? upload::FolderNameTooLong : upload::NoCode) && isFolder) list(task);
        }
    }

    // Many at a time: each hold of the book may mean a wait for others. Fewer where each look at the disk takes long.
    void addFiles(const FilePtr& folder, const QStringList& paths) {
        // With 600 paths and a quick disk the batches are 250, 250 and a last 100. Where one look
        // takes 30 ms, each path goes alone.
        constexpr int MostAtOnce = 250, MostMs = 20;
        QStringList found;
        QElapsedTimer clock;
        const auto addFound = [&] {
            found.removeDuplicates();  // some file systems list an entry twice when others come meanwhile
            take(folder, found, 0);
            found.clear();
        };
        for (const QString& path : paths) {
            // Drops what has been gathered and not yet added. That is no loss unnoticed, since
            // walk gives false after a stop.
            if (mustStop()) return;
            if (found.isEmpty()) clock.start();
            if (!hasGone(folder, path)) found.append(path);
            if (found.size() == MostAtOnce || clock.hasExpired(MostMs)) addFound();
        }
        addFound();
    }

    QVector<FilePtr> add(const FilePtr& folder, const QStringList& paths, int notifyFlag) {
        // Gives one answer for each path, in the same order, and null where no task was made. The
        // batch and server fields come from the root, only the parent from the folder.
        const QVector<FilePtr> tasks = cache().makeUploadNodes(paths,
                                                               {folder->getlsid(),
                                                                {},
                                                                m_root->businessType,
                                                                m_root->getseqNo(),
                                                                m_root->getserverParentPath(),
                                                                m_root->getbusinessRootSid(),
                                                                m_root->getupSrvFilePath(),
                                                                m_rootLsid,
                                                                notifyFlag,
                                                                m_root->getDynamicId()},
                                                               m_era);
        QVector<FilePtr> added;
        for (int i = 0; i < tasks.size(); ++i) {
            if (tasks[i]) {
                // Set before addLater gets the tasks, so that their rows can't be written without
                // it.
                upload::setOrigin(*tasks[i], m_origin);
                added.append(tasks[i]);
            } else if (!mustStop()) {  // else refused together with all that comes after it
                CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
                    << " plsid = " << folder->getlsid() << "| path = " << paths[i]
                    << "| makeUploadNode return failure. ";
            }
        }
        cache().rows().addLater(added);
        return added;
    }

    const FilePtr m_root;
    const QString m_rootLsid;
    const upload::Origin m_origin;
    const TaskScanPtr m_scan;  // of the loop that asks; null for a caller of its own
    const Era m_era;
    const std::shared_ptr<ThreadPool> m_pool;
    std::atomic<bool> m_isRootUnreadable{false};
    static constexpr qint64 Unknown = -1;
    Guarded<QHash<FilePtr, qint64>> m_changed;  // the folders, and when that was as they were listed
};

}  // namespace

// Gives 0 when the whole folder was seen, 1 without a folder or path, and a task code otherwise.
// With a parentFolder the walk begins there, but batch, origin and stopping still go by
// folderTask, which isn't queued by this call.
int ICloudDiskBase::uploadCreateDirEx(FilePtr folderTask, int h5CatalogType, int uploadFlag, const QString& sessionId,
                                      QSharedPointer<CloudFolder> parentFolder) {
    if (!folderTask || folderTask->getlocalPath().isEmpty()) return 1;
    if (same::hasOtherFolder(*folderTask)) return task::LocalFileMissing;
    // Asked before the walk, whose end decides by it who queues the folder.
    const bool isLoops = cache().book().scanOf(folderTask->getlsid()) != nullptr;
    UploadScan scan(folderTask, {h5CatalogType, sessionId, uploadFlag});
    if (!scan.walk(parentFolder ? FilePtr(parentFolder) : folderTask)) return task::ScanBrokenOff;
    if (scan.isRootUnreadable()) return upload::whyUnlisted(folderTask->getlocalPath());
    if (parentFolder) {
        CLOUD_LOG(level::info) << " uploadCreateEx() from folder:" << parentFolder->getlocalPath();
        return 0;
    }
    if (isLoops)
        rememberUploads({folderTask});  // the end of the scan puts it on its queue
    else
        scheduleToUploadQueue(folderTask);
    return 0;
}
