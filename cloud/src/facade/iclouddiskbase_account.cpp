#include <atomic>
#include <mutex>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/bell.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "base/settings.h"
#include "bulkcommands.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "cache/taskkeys.h"
#include "commandtasks.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/partialfiles.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "pages/messages.h"
#include "pages/pagenews.h"
#include "platform/keepawake.h"
#include "platform/lasting.h"
#include "schedule/queues.h"
#include "stoppedfolders.h"
#include "transfer/cfileuploadprehandler.h"
#include "transferbatch.h"

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

static constexpr milliseconds LongestLogout = std::chrono::seconds(10);
static constexpr int Nobody = -1;  // as the page's user

QAtomicInt ICloudDiskBase::m_h5currentUserId{-1};
QAtomicInt ICloudDiskBase::m_h5currenttype{0};
QString ICloudDiskBase::m_h5currentDirId;
QAtomicInt ICloudDiskBase::m_cutoverStatus{0};
QAtomicInt ICloudDiskBase::m_asyncTransferOpInProgress{0};
QAtomicInt ICloudDiskBase::m_isHaveNewAccountLogin{0};

ICloudDiskBase::ICloudDiskBase()
    : m_uploadingTask(std::make_unique<TransferBatch>()),
      m_downloadBatchTasks(std::make_unique<TransferBatch>()),
      m_bulk(std::make_unique<BulkCommands>([this](int type, int operation) {
          awaitTasks();
          operation == BulkCommands::PauseAll ? pauseAll(type) : startAll(type);
      })) {
    const AccountManager& accounts = *AccountManager::instance();
    m_account = accounts.getCurrentAccount();
    m_userId = accounts.getCurrentUserID();
    m_lastUserId = m_userId.load();
    m_cutoverStatus = accounts.getCurrentUserCutoverStatus();
    m_h5currentUserId = m_userId.load();

    const SettingsSingleton& settings = *SettingsSingleton::instance();
    m_uploadTaskThreads = settings.getValue("UploadTaskThreads", false, 0).toInt();
    m_downloadTaskThreads = settings.getValue("DownloadTaskThreads", false, 0).toInt();
    m_dormancy = settings.getValue("bDormancy", false, "1").toInt();

    m_news = std::make_unique<PageNews>(m_h5currentUserId);
    init();
    setUploadTaskLimit(m_uploadTaskThreads);
    setDownloadTaskLimit(m_downloadTaskThreads);
    CLOUD_LOG(level::info) << "deviceInfo:" << AccountNetConfig::instance()->values().deviceInfo;
    queues().clearStopUploadKeys();
}

// ---- who is logged in ----

QString ICloudDiskBase::getCurrentAccount() const {
    QMutexLocker lock(&m_textLock);
    return m_account;
}
void ICloudDiskBase::h5SetCurrentUserId(int id) {
    showPageOf(id);
    AccountManager::instance()->setCurrentUserID(id);
}
QString ICloudDiskBase::getCurrentDirSid() const {
    QMutexLocker lock(&m_textLock);
    return m_currentDirSid;
}
void ICloudDiskBase::setCurrentDirSid(const QString& sid) {
    QMutexLocker lock(&m_textLock);
    m_currentDirSid = sid;
}

static QBasicMutex pageFolderLock;  // guards the folder that the page shows
QString ICloudDiskBase::h5CurrentDirId() {
    QMutexLocker lock(&pageFolderLock);
    return m_h5currentDirId;
}
void ICloudDiskBase::setH5CurrentDirId(const QString& sid) {
    QMutexLocker lock(&pageFolderLock);
    if (!sid.isEmpty()) m_h5currentDirId = sid;
}
void ICloudDiskBase::showPageOf(int userId) {
    if (m_h5currentUserId.fetchAndStoreOrdered(userId) == userId) return;
    QMutexLocker lock(&pageFolderLock);
    m_h5currentDirId.clear();
}

// ---- its tasks come ----

// A login may begin while the logout before it still waits. From then on tasks, queues and the gate are the login's.
static std::mutex takeOverLock;  // guards the change of hands
static std::atomic<int> takeOvers{0};

// Logins that haven't got their account's tasks yet. Until then those of the former one are there, and whatever somebody asks
// for would be among them.
static std::atomic<int> handovers{0};
static Bell& handoverBell() { return lasting<handoverBell>(); }

bool ICloudDiskBase::hasTasksOf(int userId, const TaskStore& tasks) const {
    const auto isHere = [&] {
        return userId != Nobody && !pages::isOfAnother(userId, m_userId) && !getCurrentAccount().isEmpty();
    };
    const auto areHis = [&] { return tasks.accountId() == m_userId; };
    return isHere() && handoverBell().await([&] { return areHis() || !handovers; }, 3 * LongestLogout) && areHis() &&
           isHere();
}

// While they are read from their tables, a click would find none of the tasks that it means.
void ICloudDiskBase::awaitTasks() {
    const auto areRead = [] { return !cache().isRestoring() && !CloudMountCache::instance()->isLoading(); };
    handoverBell().await([&] { return !handovers || areRead(); }, LongestLogout);
}

void ICloudDiskBase::loadListData() {
    const QString account = AccountManager::instance()->getCurrentAccount();
    refreshAccount(account);
}

// Until the gate is opened again nothing runs, so no transfer of the account before this one meets the new login.
// One that doesn't end in time keeps only its own task from being worked on.
std::shared_ptr<const int> ICloudDiskBase::takeOverAccount(const QString& account) {
    TaskBook& book = cache().book();
    std::shared_ptr<const int> handover;
    int user;
    m_bulk->settle();  // they mean the tasks that are here now
    {
        std::lock_guard<std::mutex> hands(takeOverLock);
        {
            QMutexLocker lock(&m_textLock);
            m_account = account;
        }
        if (account.isEmpty()) return {};
        ++handovers;
        handover.reset(new int(++takeOvers), [](const int* number) {
            delete number;
            --handovers;
            handoverBell().ring();
        });
        user = AccountManager::instance()->getCurrentUserID();
        const int former = m_lastUserId.exchange(user);
        m_userId = user;
        const int shown = m_h5currentUserId;
        if (shown == former || shown == Nobody) showPageOf(user);  // else the page has been told of another one already
        if (user != former) setCurrentDirSid({});
        book.shut(Gate::Loading);
    }
    const Clock::time_point end = Clock::now() + LongestLogout;
    for (const Direction direction : {Direction::Up, Direction::Down})
        book.awaitRuns(direction,
                       std::max(milliseconds(0), std::chrono::duration_cast<milliseconds>(end - Clock::now())));
    // Of several logins at the same time the last one counts.
    handoverBell().await([&] { return handovers == 1 || takeOvers != *handover; }, LongestLogout);
    if (takeOvers != *handover) return {};
    cache().refreshAccount(user, account);
    handoverBell().ring();  // the mounted drive may still wait for a transfer
    m_isHaveNewAccountLogin = 0;
    return handover;
}

// Unless another login has shut it since, whose tasks may still have to come.
static void openAfter(int takeOver) {
    std::lock_guard<std::mutex> hands(takeOverLock);
    if (takeOvers == takeOver) cache().book().open(Gate::Loading);
}

void ICloudDiskBase::refreshAccountId(QString account) {
    const std::shared_ptr<const int> handover = takeOverAccount(account);
    if (!handover) return;
    forgetTransferLists();
    openAfter(*handover);
    CloudMountCache& drive = *CloudMountCache::instance();  // a logout that makes way for this login has shut it, too
    const int user = cache().accountId();
    if (drive.book().isShut(Gate::Loading) || drive.accountId() != user) drive.refreshAccount(user, account);
}

void ICloudDiskBase::refreshAccount(QString account) {
    std::shared_ptr<const int> handover = takeOverAccount(account);
    if (!handover) return;
    CloudMountCache::instance()->refreshAccount(cache().accountId(), account);
    const int takeOver = *handover;
    handover.reset();  // before the host hears of anything: it may ask for more there and then
    loadTask();
    openAfter(takeOver);
    queues().setClearUp(false);
    queues().setClearDown(false);
    goOnWithMountedDrive();
}

void ICloudDiskBase::refreshMountedDrive(const QString& account) {
    CloudMountCache::instance()->refreshAccount(m_userId, account);
    goOnWithMountedDrive();
}

// What was under way there goes on by itself once its loops run.
void ICloudDiskBase::goOnWithMountedDrive() {
    CloudMountCache& drive = *CloudMountCache::instance();
    drive.goOn();
    MountTaskQueueManager::instance()->setUploadStopped(false);
    MountTaskQueueManager::instance()->setDownloadStopped(false);
    const auto tasksOf = [&drive](const QVector<int>& ids) {
        return gathered<QVector<FilePtr>>(ids, [&drive](int id) { return drive.at(id); });
    };
    // A folder that has been made is over, but what lies in it may be on its way.
    rememberUploads(filtered(drive.book().roots(Direction::Up), [](const FilePtr& task) {
        return task->nodeType == NodeFolder || !task::isOver(task->status);
    }));
    rememberDownloads(tasksOf(drive.downloadList(m_userId)));
    goThroughMountedFolders();
    // Maybe of an empty folder alone, which no list shows.
    const bool isAnyLeft = drive.book().hasUnfinished(Direction::Up) || drive.book().hasUnfinished(Direction::Down);
    if (isAnyLeft) ensureMountTaskProcessStarted();
}

QVector<FilePtr> ICloudDiskBase::unfinishedRoots(Direction direction) {
    return filtered(cache().book().roots(direction), [](const FilePtr& task) { return !task::isOver(task->status); });
}

// A kill came when the row of its folder had gone, and its own was held by somebody who worked on it.
static bool isForsaken(const FilePtr& task) {
    const QString root = task->getsourceLsid();
    return task::isOver(task->status) && !root.isEmpty() && !cache().at(root);
}

void ICloudDiskBase::loadTask() {
    forgetTransferLists();
    const QVector<FilePtr> all = cache().book().all();
    removeForgottenPartialFiles(all);
    const QVector<FilePtr> unlisted = unlistedTasks() + filtered(all, isForsaken);
    forgetSlicesLater(unlisted);
    cache().delTransferList(lsidsOf(unlisted));
    const QVector<FilePtr> uploads = unfinishedRoots(Direction::Up);
    for (const FilePtr& task : uploads)
        if (task->status == STATUS_UP_PAUSE && task->error >= task::TooLargeForLowestVip &&
            task->error <= task::TooLargeForHighestVip)
            UploadLimitFailTaskCache::instance()->add(task->getlsid());
    rememberUploads(uploads);
    QVector<QString> lsids = lsidsOf(uploads);
    filterPauseTask(lsids);
    queues().setPauseUploadAll(false);
    commands::goOn(commands::tasksOf(lsids));

    const QVector<FilePtr> downloads = unfinishedRoots(Direction::Down);
    rememberDownloads(downloads);
    lsids = lsidsOf(downloads);
    filterPauseTask(lsids);
    commands::goOn(commands::tasksOf(lsids));
}

void ICloudDiskBase::filterPauseTask(QVector<QString>& lsids) {
    const auto isHeld = [](const QString& lsid) {
        const FilePtr task = cache().at(lsid);
        const task::State state = task ? task::state(task->status) : task::State::Waiting;
        return state == task::State::Held || state == task::State::Pausing;
    };
    lsids.erase(std::remove_if(lsids.begin(), lsids.end(), isHeld), lsids.end());
}

void ICloudDiskBase::rememberUploads(const QVector<FilePtr>& tasks) {
    std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
    m_uploadingTask->add(tasks);
}
void ICloudDiskBase::rememberDownloads(const QVector<FilePtr>& tasks) {
    std::lock_guard<std::mutex> lock(m_downloadBatchLock);
    m_downloadBatchTasks->add(tasks);
}
void ICloudDiskBase::forgetUploads(const QVector<FilePtr>& tasks) {
    std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
    m_uploadingTask->forget(tasks);
}
void ICloudDiskBase::forgetDownloads(const QVector<FilePtr>& tasks) {
    std::lock_guard<std::mutex> lock(m_downloadBatchLock);
    m_downloadBatchTasks->forget(tasks);
}
void ICloudDiskBase::forgetTransferLists() {
    {
        std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
        m_uploadingTask->clear();
    }
    std::lock_guard<std::mutex> lock(m_downloadBatchLock);
    m_downloadBatchTasks->clear();
}

// ---- and go ----

// False once a login has come: nobody would open again what that has opened.
static bool shutEverything(int takeOver) {
    MountTaskQueueManager& mounted = *MountTaskQueueManager::instance();
    std::lock_guard<std::mutex> hands(takeOverLock);
    if (takeOvers != takeOver) return false;
    for (TaskBook* const each : {&cache().book(), &CloudMountCache::instance()->book()})
        each->shut(Gate::Loading);  // a request that comes now can open the others, not this one
    queues().setClearUp(true);
    queues().setClearDown(true);
    mounted.setUploadStopped(true);
    mounted.setDownloadStopped(true);
    mounted.clearUploadQueue();
    mounted.clearDownloadQueue();
    queues().clearBlockRepairRequests();
    mounted.clearBlockRepairRequests();
    CFileUploadPreHandler::abortAllWaits();
    queues().clearUploadPools();
    queues().clearDownloadPools();
    queues().clearFolderQueues();
    return true;
}

// True when nothing of the account is in work any more. A loop may put a key back while it lets go, and a login that was
// under way already opens the gates at its end, so all is shut and emptied until they have done so.
static bool emptyEverything(Clock::time_point end, int takeOver) {
    while (!ICloudDiskBase::m_isHaveNewAccountLogin && shutEverything(takeOver)) {
        // In short turns, because a new login ends the wait as well.
        const auto turn = std::min(milliseconds(200), std::chrono::duration_cast<milliseconds>(end - Clock::now()));
        if (turn <= milliseconds(0)) return false;
        const auto areIdle = [turn](const TaskBook& tasks) {
            return tasks.awaitRuns(Direction::Up, turn) && tasks.awaitRuns(Direction::Down, turn);
        };
        const bool isLoaded = handoverBell().await([] { return !handovers; }, turn);  // or they would come after all
        if (isLoaded && areIdle(cache().book()) && areIdle(CloudMountCache::instance()->book())) return true;
        if (ProcessEnd::hasBegun()) return false;  // what is left doesn't end any more
    }
    return false;
}

int ICloudDiskBase::accountLoginOut() {
    const Clock::time_point begin = Clock::now();
    const int takeOver = takeOvers;
    m_isHaveNewAccountLogin = 0;
    m_bulk->settle();
    m_news->forget();
    const auto areShut = [] {
        return cache().book().isShut(Gate::Loading) && CloudMountCache::instance()->book().isShut(Gate::Loading);
    };
    bool isIdle;
    std::unique_lock<std::mutex> hands(takeOverLock, std::defer_lock);
    for (;; hands.unlock()) {  // again, if a login that was under way has opened the gates since
        isIdle = emptyEverything(begin + LongestLogout, takeOver);
        if (isIdle) cache().rows().flush();
        hands.lock();
        if (!isIdle || takeOvers != takeOver || areShut()) break;
    }
    const bool isOurs = takeOvers == takeOver;
    isIdle = isIdle && isOurs && !m_isHaveNewAccountLogin;
    if (isIdle) {
        CloudDiskPDSManager::instance()->closeSafeBox();
        cache().clearAll();
        CloudMountCache::instance()->refreshAccount(Nobody, {});
        forgetTransferLists();
        if (m_h5currentUserId == m_userId) showPageOf(Nobody);
        m_userId = 0;
        QMutexLocker lock(&m_textLock);
        m_account.clear();
        m_currentDirSid.clear();
    }
    if (isOurs)
        for (TaskBook* const each : {&cache().book(), &CloudMountCache::instance()->book()}) each->open(Gate::Loading);
    hands.unlock();
    const qint64 elapsed = std::chrono::duration_cast<milliseconds>(Clock::now() - begin).count();
    if (isIdle) {
        CLOUD_LOG(level::critical) << "end clear all disk cache Compare elapsed:" << elapsed << "ms";
        return 0;
    }
    CLOUD_LOG(level::critical) << " loginOut failure can't clear cache. , maxWait = " << qint64(LongestLogout.count())
                               << ", m_isHaveNewAccountLogin = " << m_isHaveNewAccountLogin << ", time = " << elapsed;
    return -1;
}

// ---- the programs beside the host ----

void ICloudDiskBase::callBackupDiskExe() { CloudDiskManager::instance()->callBackupDiskExe(); }
void ICloudDiskBase::closeBackupDiskExe() { CloudDiskManager::instance()->closeBackupDiskExe(); }
void ICloudDiskBase::callCloudSyncDiskExe() { CloudDiskManager::instance()->callCloudSyncDiskExe(); }
void ICloudDiskBase::closeCloudSyncDiskExe() { CloudDiskManager::instance()->closeCloudSyncDiskExe(); }
int ICloudDiskBase::newSyncdiskListCount() { return CloudDiskManager::instance()->getTransListCount(); }
int ICloudDiskBase::BackupdiskListCount() { return CloudDiskManager::instance()->getBackupTransListCount(); }
int ICloudDiskBase::setSyncDiskConfig(SyncDiskConfig& config) {
    return CloudDiskManager::instance()->setSyncDiskConfig(config);
}
