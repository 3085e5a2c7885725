#include <algorithm>
#include <atomic>
#include <thread>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "facade/iclouddiskbase.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/paralleldirscanner.h"
#include "uploadadmission.h"

namespace {

// One walk through a local folder, in which every entry becomes a task. Its members are called from many threads.
class UploadScan {
public:
    UploadScan(const FilePtr& root, const upload::Origin& origin)
        : m_root(root),
          m_rootLsid(root->getlsid()),
          m_origin(origin),
          m_scan(cache().book().scanOf(m_rootLsid)),
          m_era(m_scan ? m_scan->era() : cache().book().era(Direction::Up)),
          m_pool(std::make_shared<ThreadPool>(
              1, std::clamp(std::thread::hardware_concurrency(), FewestThreads, MostThreads), 1000, "scanDir")) {}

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
        m_pool->stop();
        return !mustStop();
    }
    bool isRootUnreadable() const { return m_isRootUnreadable; }

private:
    static constexpr unsigned FewestThreads = 10, MostThreads = 30;

    void list(const FilePtr& folder) {
        ScanOptions options;
        options.pool = m_pool;
        options.visit = [this, folder](const CXFileInfo& entry) { add(folder, entry); };
        options.stop = [this](const CXFileInfo&) { return mustStop(); };
        options.unreadable = [this, folder](const QString&) {
            if (folder == m_root)
                m_isRootUnreadable = true;
            else
                upload::fail(folder, upload::Unreadable);
        };
        ParallelDirScanner::scan(folder->getlocalPath(), options);
    }

    void add(const FilePtr& folder, const CXFileInfo& entry) {
        const bool isFolder = entry.isDir();
        const QString path = entry.absoluteFilePath();
        if (!entry.exists() && upload::hasGone(path)) return;
        const FilePtr task = cache().makeUploadNode(
            folder->getlsid(), path, {}, m_root->businessType, m_root->getseqNo(), m_root->getserverParentPath(),
            m_root->getbusinessRootSid(), m_root->getupSrvFilePath(), m_rootLsid, true,
            isFolder ? m_root->notifyFlag.loadAcquire() : 0, m_root->getDynamicId(), m_era);
        if (!task) {
            if (mustStop()) return;  // refused together with all that comes after it
            CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
                << " plsid = " << folder->getlsid() << "| path = " << path
                << (isFolder ? "| createDir return failure. " : "| id = nullptr| makeUploadNode return failure. ");
            return;
        }
        upload::setOrigin(*task, m_origin);
        if (!upload::refuse(task, isFolder ? upload::FolderNameTooLong : upload::NoCode) && isFolder) list(task);
    }

    const FilePtr m_root;
    const QString m_rootLsid;
    const upload::Origin m_origin;
    const TaskScanPtr m_scan;  // of the loop that asks; null for a caller of its own
    const Era m_era;
    const std::shared_ptr<ThreadPool> m_pool;
    std::atomic<bool> m_isRootUnreadable{false};
};

}  // namespace

int ICloudDiskBase::uploadCreateDirEx(FilePtr folderTask, int h5CatalogType, int uploadFlag, const QString& sessionId,
                                      QSharedPointer<CloudFolder> parentFolder) {
    if (!folderTask || folderTask->getlocalPath().isEmpty()) return 1;
    const bool isLoops = cache().book().scanOf(folderTask->getlsid()) != nullptr;
    UploadScan scan(folderTask, {h5CatalogType, sessionId, uploadFlag});
    if (!scan.walk(parentFolder ? FilePtr(parentFolder) : folderTask)) return task::ScanBrokenOff;
    if (scan.isRootUnreadable()) return upload::Unreadable;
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
