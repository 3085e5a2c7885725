#include "../pages/listrows.h"
#include "../pages/messages.h"
#include "../pages/pagenews.h"
#include "../requests/commandtasks.h"
#include "../requests/session.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/log.h"
#include "base/settings.h"
#include "bulkcommands.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/partialfiles.h"
#include "facade/icloud.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "net/netclient.h"
#include "platform/keepawake.h"
#include "schedule/queues.h"
#include "stoppedfolders.h"
#include "transfer/cfileuploadprehandler.h"
#include "transferbatch.h"

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

static constexpr milliseconds LongestLogout = std::chrono::seconds(10);
// Each time a login or logout checks whether the workers have ended, it first carries out new clicks on "pause all" and
// "start all". It waits no longer than this for them.
static constexpr milliseconds LateClicks{50};
static constexpr int Nobody = -1;

QAtomicInt ICloudDiskBase::m_h5currentUserId{-1};
QAtomicInt ICloudDiskBase::m_h5currenttype{0};
QString ICloudDiskBase::m_h5currentDirId;
QAtomicInt ICloudDiskBase::m_cutoverStatus{0};
QAtomicInt ICloudDiskBase::m_asyncTransferOpInProgress{0};
QAtomicInt ICloudDiskBase::m_isHaveNewAccountLogin{0};

ICloudDiskBase::ICloudDiskBase()
    : m_uploadingTask(std::make_unique<TransferBatch>()),
      m_downloadBatchTasks(std::make_unique<TransferBatch>()),
      m_bulk(std::make_unique<BulkCommands>(
          [this](int type, int operation) { operation == PauseAll ? pauseAll(type) : startAll(type); },
          [] { return diskSessions().holdForClick(); })) {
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

static QBasicMutex pageFolderLock;  // guards m_h5currentDirId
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

// ---- login: the account's tasks are loaded ----

Sessions& diskSessions() {
    static auto& only = *new Sessions([] {
        return Sessions::Books{&cache().book(), &CloudMountCache::instance()->book()};
    });
    return only;
}

// Returns the current session, or null if it isn't the one that is meant. Carries out waiting clicks on "pause all" and
// "start all" first. A thread that already holds the session skips that: a click may wait for a login or logout, which
// waits for this thread.
std::shared_ptr<const DiskSession> ICloudDiskBase::sessionFor(const TaskStore& tasks,
                                                              const std::function<bool(const DiskSession&)>& isMeant) {
    if (!diskSessions().isHeldByMe()) {
        // If the host has loaded the lists before the user's first login, only now their number is known.
        const QString account = m_userId == Nobody ? getCurrentAccount() : QString();
        if (!account.isEmpty() && AccountManager::instance()->userIdOf(account) != Nobody) refreshAccount(account);
        m_bulk->carryOutWaiting();
    }
    const Sessions::Held session = diskSessions().hold();
    const bool isHere = session && !session->isOver && session->userId != Nobody && !getCurrentAccount().isEmpty() &&
                        isMeant(*session) && tasks.accountId() == session->userId;
    return isHere ? session : nullptr;
}
int ICloudDiskBase::ownerOf(int userId) const {
    const int here = m_userId;
    return userId == Nobody || here == Nobody || pages::isOfAnother(userId, here) ? userId : here;
}

std::shared_ptr<const DiskSession> ICloudDiskBase::sessionOf(int userId, const TaskStore& tasks) {
    // Hosts can use numbers of their own. So an id that MailAccount doesn't know stands for the current user. But ids
    // below -1 are made by the library: each belongs to one user.
    const bool isOfHost = userId > Nobody && MailAccount::find(userId).id == -1;
    const QString current = AccountManager::instance()->getCurrentAccount();
    return sessionFor(tasks, [&](const DiskSession& session) {
        return isOfHost ? current.isEmpty() || session.account == current : session.userId == userId;
    });
}

std::shared_ptr<const DiskSession> ICloudDiskBase::sessionOf(const QString& account, const TaskStore& tasks) {
    return sessionFor(tasks, [&account](const DiskSession& session) { return session.account == account; });
}

void ICloudDiskBase::loadListData() {
    const QString account = AccountManager::instance()->getCurrentAccount();
    refreshAccount(account);
    // Hosts call this after each login. The classic façade loads its transfers by itself only when it is created.
    if (!account.isEmpty() && ICloud::isInstanceExist()) ICloud::instance()->refreshAccount(account);
}

// Returns whether these are the tasks of the session's account. A host may have loaded another account's tasks.
static bool areOf(const DiskSession& session, const TaskStore& tasks) {
    return tasks.accountId() == session.userId && tasks.accountName() == session.account;
}

std::shared_ptr<const DiskSession> ICloudDiskBase::logIn(const QString& name) {
    // The host may have a name of its own for the current account, but only the real one is good for requests.
    const AccountManager& accounts = *AccountManager::instance();
    const QString current = accounts.getCurrentAccount();
    const bool isCurrent =
        accounts.checkAccountNotChanged(name) || accounts.userIdOf(name) == accounts.getCurrentUserID();
    const bool isOwnName = !name.isEmpty() && !current.isEmpty() && isCurrent;
    const QString account = isOwnName ? current : name;
    if (account.isEmpty()) {
        QMutexLocker lock(&m_textLock);
        m_account.clear();
        return {};
    }
    const Sessions::Turn turn = diskSessions().turn(Sessions::Login);
    // Waiting clicks on "pause all" and "start all" are meant for the tasks before this login.
    m_bulk->carryOutWaiting();
    {
        QMutexLocker lock(&m_textLock);
        if (!diskSessions().isOutdated(turn)) m_account = account;
    }
    Sessions::Change change(diskSessions(), turn, LongestLogout);
    Sessions::Held session = change.isWanted() ? change.stay() : nullptr;
    const auto userId = [&account] { return AccountManager::instance()->userIdOf(account); };
    const bool isHere = session && session->account == account && session->userId == userId() &&
                        areOf(*session, cache()) && areOf(*session, *CloudMountCache::instance());
    if (!isHere) {
        session.reset();
        // The login goes on even if a worker doesn't end in time. Then only this worker's task can't go on yet.
        change.awaitRest([this] { m_bulk->carryOutWaiting(LateClicks); });
        if (!change.isWanted()) return {};
        change.end();
        const int user = userId();
        loadTasksOf(account, user);
        session = change.begin(account, user);
    }
    m_isHaveNewAccountLogin = 0;
    m_cutoverStatus = AccountManager::instance()->getCurrentUserCutoverStatus();
    return session;
}

// Returns whether the task has ended, but its top folder's task is gone. Such tasks are left if the process is killed
// while it deletes a folder: rows of tasks that still had a run are deleted last.
static bool isWithoutTopFolder(const FilePtr& task) {
    const QString root = task->getsourceLsid();
    return task::isOver(task->status) && !root.isEmpty() && !cache().at(root);
}

static void removeLeftovers() {
    const QVector<FilePtr> all = cache().book().all();
    removeForgottenPartialFiles(all);
    const QVector<FilePtr> unlisted = unlistedTasks() + filtered(all, isWithoutTopFolder);
    forgetSlicesLater(unlisted);
    cache().delTransferList(lsidsOf(unlisted));
}

void ICloudDiskBase::loadTasksOf(const QString& account, int userId) {
    const int former = m_lastUserId.exchange(userId);
    m_userId = userId;
    const int shown = m_h5currentUserId;
    if (shown == former || shown == Nobody) showPageOf(userId);  // else the host has already set the page's user
    if (userId != former) setCurrentDirSid({});
    if (userId != Nobody) NetClient::noteOwner(account);
    cache().refreshAccount(userId, account);
    CloudMountCache::instance()->refreshAccount(userId, account);
    forgetBatches();
    removeLeftovers();
}

void ICloudDiskBase::refreshAccountId(QString account) { logIn(account); }

void ICloudDiskBase::refreshAccount(QString account) {
    const auto session = logIn(account);
    if (!session) return;
    loadTask();
    queues().setClearUp(false);
    queues().setClearDown(false);
    goOnWithMountedDrive();
}

void ICloudDiskBase::refreshMountedDrive(const QString& account) {
    const auto session = logIn(account);
    if (session) goOnWithMountedDrive();
}

// Lets the mounted drive's unfinished tasks go on, except paused ones and those that another try can't help.
void ICloudDiskBase::goOnWithMountedDrive() {
    CloudMountCache& drive = *CloudMountCache::instance();
    drive.goOn();
    MountTaskQueueManager::instance()->setUploadStopped(false);
    MountTaskQueueManager::instance()->setDownloadStopped(false);
    const auto tasksOf = [&drive](const QVector<int>& ids) {
        return gathered<QVector<FilePtr>>(ids, [&drive](int id) { return drive.at(id); });
    };
    rememberUploads(tasksOf(drive.uploadList(m_userId, true, false)));
    rememberDownloads(tasksOf(drive.downloadList(m_userId)));
    // An empty folder may be all that is left to download. downloadList() has no folders, so this asks the book.
    const bool isAnyLeft = drive.book().hasUnfinished(Direction::Up) || drive.book().hasUnfinished(Direction::Down);
    if (isAnyLeft) ensureMountTaskProcessStarted();
}

QVector<FilePtr> ICloudDiskBase::unfinishedRoots(Direction direction) {
    return filtered(cache().book().listed(direction), [](const FilePtr& task) { return !task::isOver(task->status); });
}

void ICloudDiskBase::loadTask() {
    forgetBatches();
    cache().book().hasLoggedIn();
    const QVector<FilePtr> uploads = unfinishedRoots(Direction::Up);
    for (const FilePtr& task : uploads)
        if (task->status == STATUS_UP_PAUSE && task->error >= task::TooLargeForLowestVip &&
            task->error <= task::TooLargeForHighestVip)
            UploadLimitFailTaskCache::instance()->add(task->getlsid());
    const QVector<FilePtr> downloads = unfinishedRoots(Direction::Down);
    rememberUploads(uploads);
    rememberDownloads(downloads);
    QVector<QString> lsids = lsidsOf(uploads + downloads);
    filterPauseTask(lsids);
    queues().setPauseUploadAll(false);
    commands::goOn(commands::tasksOf(lsids));
}

void ICloudDiskBase::filterPauseTask(QVector<QString>& lsids) {
    const auto isHeld = [](const QString& lsid) {
        const FilePtr task = cache().at(lsid);
        return task && task::isPaused(task->status);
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
void ICloudDiskBase::forgetBatches() {
    {
        std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
        m_uploadingTask->clear();
    }
    std::lock_guard<std::mutex> lock(m_downloadBatchLock);
    m_downloadBatchTasks->clear();
}

// ---- logout: the tasks are removed from memory ----

static void emptyQueues() {
    MountTaskQueueManager& mounted = *MountTaskQueueManager::instance();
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
}

// Waits for running requests, so that the tasks that they add are stored and go on after the user's next login.
bool ICloudDiskBase::logOut() {
    const Sessions::Turn turn = diskSessions().turn(Sessions::Logout);
    m_isHaveNewAccountLogin = 0;
    m_bulk->carryOutWaiting();
    m_news->forget();
    Sessions::Change change(diskSessions(), turn, LongestLogout, [] { return m_isHaveNewAccountLogin != 0; });
    const auto calm = [this] {
        m_bulk->carryOutWaiting(LateClicks);
        emptyQueues();
    };
    if (!change.awaitRest(calm)) return false;
    change.end();
    CloudDiskPDSManager::instance()->closeSafeBox();
    cache().rows().flush();
    cache().clearAll();
    CloudMountCache::instance()->refreshAccount(Nobody, {});
    forgetBatches();
    if (m_h5currentUserId == m_userId) showPageOf(Nobody);
    m_userId = 0;
    QMutexLocker lock(&m_textLock);
    if (!diskSessions().isOutdated(turn)) m_account.clear();  // else a newer login has already set its account
    m_currentDirSid.clear();
    return true;
}

int ICloudDiskBase::accountLoginOut() {
    const Clock::time_point begin = Clock::now();
    const bool isOut = logOut();
    const qint64 elapsed = std::chrono::duration_cast<milliseconds>(Clock::now() - begin).count();
    if (isOut) {
        CLOUD_LOG(level::critical) << "end clear all disk cache Compare elapsed:" << elapsed << "ms";
        return 0;
    }
    CLOUD_LOG(level::critical) << " loginOut failure can't clear cache. , maxWait = " << qint64(LongestLogout.count())
                               << ", m_isHaveNewAccountLogin = " << m_isHaveNewAccountLogin << ", time = " << elapsed;
    return -1;
}

// ---- companions ----

void ICloudDiskBase::callBackupDiskExe() { CloudDiskManager::instance()->callBackupDiskExe(); }
void ICloudDiskBase::closeBackupDiskExe() { CloudDiskManager::instance()->closeBackupDiskExe(); }
void ICloudDiskBase::callCloudSyncDiskExe() { CloudDiskManager::instance()->callCloudSyncDiskExe(); }
void ICloudDiskBase::closeCloudSyncDiskExe() { CloudDiskManager::instance()->closeCloudSyncDiskExe(); }
int ICloudDiskBase::newSyncdiskListCount() { return CloudDiskManager::instance()->getTransListCount(); }
int ICloudDiskBase::BackupdiskListCount() { return CloudDiskManager::instance()->getBackupTransListCount(); }
int ICloudDiskBase::setSyncDiskConfig(SyncDiskConfig& config) {
    return CloudDiskManager::instance()->setSyncDiskConfig(config);
}
