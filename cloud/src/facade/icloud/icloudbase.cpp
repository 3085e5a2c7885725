// The threads of the classic façade, and what happens at a login and a logout.
#include "facade/icloudbase.h"

#include <chrono>

#include "../pages/pagenews.h"
#include "../pages/sleepcontrol.h"
#include "../requests/session.h"
#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "base/async/bell.h"
#include "base/async/processend.h"
#include "base/async/threadpool.h"
#include "base/async/threadretries.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "classictree.h"
#include "facade/icloudfolder.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "openrequest.h"
#include "platform/freefiles.h"
#include "platform/keepawake.h"

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

namespace {

constexpr milliseconds FlushInterval = std::chrono::seconds(3);
constexpr milliseconds LongestLogout = std::chrono::seconds(50);
constexpr Direction BothWays[] = {Direction::Up, Direction::Down};

// The façade that has the worker threads, or null. If a host creates more façades, these threads work for them, too.
std::atomic<const ICloudBase*> working{nullptr};
std::atomic<bool> isEnding{false};   // the worker threads have to end
std::atomic<bool> isLoading{false};  // init() is loading the account's transfer lists
thread_local bool isLoader = false;  // this thread does that

WorkersEnd workersEnd;  // limits how long the threads go on when the façade ends

TreeEntries& entries() { return CloudCache::instance()->entries(); }

// Makes a login wait until an earlier logout has ended. A logout doesn't wait for requests: the account's next login
// continues those that were interrupted (OpenRequest).
Sessions& sessions() {
    static auto& only = *new Sessions([] { return Sessions::Books{&entries().book()}; });
    return only;
}

void setGates(bool areShut) {
    TaskBook& book = entries().book();
    for (const Gate gate : {Gate::StopUploads, Gate::StopDownloads}) areShut ? book.shut(gate) : book.open(gate);
}

// Rings when isEnding is set, when isLoading is cleared, and when the last copy of m_use is gone. At the end of the
// process, the gates are shut, so that transfers end, and the bell rings, too.
Bell& bell() {
    static auto* const only = [] {
        auto* const made = new Bell;
        ProcessEnd::atEnd(ProcessEnd::StopWork, [made] {
            if (CloudCache::isInstanceExist()) setGates(true);
            made->ring();
        });
        return made;
    }();
    return *only;
}

// Runs the façade's background jobs. endWork() waits for them.
ThreadPool& jobs() {
    static ThreadPool& only = ThreadPool::ofProcess(0, 12, 1000, "classicTree");
    return only;
}

void makeConsumers(const Producer& ids, QVector<Consumer*>& consumers, const std::function<void(int)>& work) {
    const auto workPatiently = [work](int id) {
        const Patience patience = workersEnd.patience();
        work(id);
    };
    for (int i = 0; i < ids.queue()->places(); ++i) consumers << new Consumer(ids.queue(), workPatiently);
}

}  // namespace

Producer ICloudBase::m_uploadProducer(TreeEntries::queueOf(Direction::Up));
Producer ICloudBase::m_downProducer(TreeEntries::queueOf(Direction::Down));
QVector<Consumer*> ICloudBase::m_uploadConsumers;
QVector<Consumer*> ICloudBase::m_downConsumers;
QString ICloudBase::m_h5currentDirId;
QAtomicInt ICloudBase::m_h5currentUserId{-1};
QAtomicInt ICloudBase::m_h5currenttype{-1};
QAtomicInt ICloudBase::m_isHaveNewAccountLogin{0};

static QBasicMutex pageFolderLock;  // guards m_h5currentDirId
QString ICloudBase::h5CurrentDirId() {
    QMutexLocker lock(&pageFolderLock);
    return m_h5currentDirId;
}
void ICloudBase::setH5CurrentDirId(const QString& sid) {
    QMutexLocker lock(&pageFolderLock);
    m_h5currentDirId = sid;
}
void ICloudBase::showPageOf(int userId) {
    if (m_h5currentUserId.fetchAndStoreOrdered(userId) != userId) setH5CurrentDirId({});
}

void ICloudBase::leavePageOf(const QString& account) {
    if (!account.isEmpty() && MailAccount::find(m_h5currentUserId).account == account) setH5CurrentDirId({});
}

// ---- beginning and end ----

ICloudBase::ICloudBase() : ICloudBase(Workers::BeginLater) { init(); }

ICloudBase::ICloudBase(Workers)
    : Tree(CloudCache::instance()->rootId()), m_news(std::make_unique<PageNews>(m_h5currentUserId)) {
    ICloudFolder::instance();
    m_account = AccountManager::instance()->getCurrentAccount();
    const SettingsSingleton& settings = *SettingsSingleton::instance();
    m_uploadTaskLimit = settings.getValue("UploadTaskThreads", false, 0).toInt();
    m_downloadTaskLimit = settings.getValue("DownloadTaskThreads", false, 0).toInt();
    m_dormancy = settings.getValue("bDormancy", false, "1").toInt();
}

void ICloudBase::init() {
    const ICloudBase* nobody = nullptr;
    if (!working.compare_exchange_strong(nobody, this)) return;
    isEnding = false;
    workersEnd.forget();
    isLoading = true;
    m_use.reset(this, [](void*) { bell().ring(); });
    makeConsumers(m_uploadProducer, m_uploadConsumers, [this](int id) { doUpload(id); });
    makeConsumers(m_downProducer, m_downConsumers, [this](int id) { doDownload(id); });
    m_workers = m_uploadConsumers + m_downConsumers;
    for (const QVector<Consumer*>& consumers : {m_uploadConsumers, m_downConsumers})
        inBackground([consumers] { startConsumers(consumers); });
    inBackground([this] {
        // codeOf() catches exceptions. Without hasLoaded(), all requests would wait for ever.
        isLoader = true;
        task::codeOf([this] { return loadListData(), task::Ok; });
        isLoader = false;
        hasLoaded();
        refreshCacheThread();
    });
}

// Each of these threads keeps a file open. While the process can open only a few more files, just the first thread is
// started, so that its transfers can still open some.
void ICloudBase::startConsumers(const QVector<Consumer*>& consumers) {
    constexpr milliseconds Pause{500};
    for (Consumer* consumer : consumers) {
        const int needed = consumer == consumers.first() ? FewestFreeFiles : SomeFreeFiles;
        while (!useFreeFiles(needed, [] {}))
            if (!sleep(Pause)) return;
        startThread(*consumer);
    }
}

// The threads use this object, so the destructor waits for them as long as it takes.
ICloudBase::~ICloudBase() {
    endWork(std::chrono::hours(24));
    pages::controlSleep(pages::AllowSleep, m_powerRequest, m_powerRequestMutex);
}

// Ends the threads and waits for them, at most for `limit`. The transfers that this interrupts go on when the next
// ICloudBase has started its threads.
bool ICloudBase::endWork(milliseconds limit) {
    if (working != this) return true;
    workersEnd.begin(limit);
    isEnding = true;
    bell().ring();
    setGates(true);
    const QVector<Consumer*> consumers = std::exchange(m_workers, {});
    for (Consumer* consumer : consumers) consumer->stop();
    const auto timeLeft = [] { return workersEnd.timeLeft(); };
    bool haveEnded = true;
    for (Consumer* consumer : consumers) haveEnded = consumer->wait(ulong(timeLeft().count())) && haveEnded;
    haveEnded = jobs().waitForIdle(timeLeft()) && haveEnded;
    // The threads that could copy m_use have ended. Now wait until the existing copies are gone.
    if (haveEnded) {
        const std::weak_ptr<void> use = std::exchange(m_use, nullptr);
        haveEnded = bell().await([&use] { return use.expired(); }, timeLeft());
    }
    m_uploadConsumers.clear();
    m_downConsumers.clear();
    if (haveEnded) qDeleteAll(consumers);
    working = nullptr;
    setGates(false);
    return haveEnded;
}

void ICloudBase::inBackground(std::function<void()> job) {
    jobs().enqueue([job = std::move(job)] {
        const Patience patience = workersEnd.patience();
        job();
    });
}

bool ICloudBase::sleep(milliseconds time) {
    const auto isOver = [] { return isEnding || ProcessEnd::hasBegun(); };
    return !bell().await(isOver, time);
}

void ICloudBase::refreshCacheThread() {
    constexpr int DeletionMs = 60'000;
    Clock::time_point nextDeletion = Clock::now();
    const auto writeDue = [&] {
        if (Clock::now() >= nextDeletion) {
            deleteSetAside();
            nextDeletion = Clock::now() + NetClient::pauseTime(DeletionMs);
        }
        CloudCache::instance()->refreshModifyCache();
        openscans::writeDue();
        // Starts the queued writes of the task database. Hosts of ICloudDisk do that themselves; a host that uses only
        // this façade doesn't.
        if (CloudDiskDb::isInstanceExist()) CloudDiskDb::instance()->excTask();
        return task::Ok;
    };
    do task::codeOf(writeDue);  // catches exceptions, so that the next round follows
    while (sleep(FlushInterval));
}

// ---- login ----

QString ICloudBase::getCurrentAccount() {
    QMutexLocker lock(&m_textLock);
    return m_account;
}

void ICloudBase::loadListData() {
    const QString account = AccountManager::instance()->getCurrentAccount();
    if (!account.isEmpty()) refreshAccount(account);
}

void ICloudBase::hasLoaded() {
    isLoading = false;
    bell().ring();
}

ICloudBase::Search ICloudBase::searchOf(int accountId) {
    if (isLoading || OpenRequest::isAnySearching()) return Search::GoesOn;
    const bool isAnyLeft = std::any_of(std::begin(BothWays), std::end(BothWays), [accountId](Direction direction) {
        return !OpenRequest::leftOf(accountId, direction).isEmpty();
    });
    return isAnyLeft ? Search::WaitsForLogin : Search::Over;
}

void ICloudBase::awaitLists() {
    bell().await([] { return !isLoading || isEnding || ProcessEnd::hasBegun(); });
}

void ICloudBase::refreshAccount(QString account) {
    // The host may give the current account by what the user typed to log in, but the tree knows only its real name.
    const AccountManager& accounts = *AccountManager::instance();
    if (accounts.checkAccountNotChanged(account)) account = accounts.getCurrentAccount();
    const Sessions::Turn turn = sessions().turn(Sessions::Login);
    sessions().hold();  // waits until an earlier logout has succeeded or failed
    const QString former = getCurrentAccount();
    if (former != account) leavePageOf(former);
    if (sessions().hasLoggedOutSince(turn)) return;
    {
        QMutexLocker lock(&m_textLock);
        if (!sessions().isOutdated(turn)) m_account = account;
    }
    CloudCache& tree = *CloudCache::instance();
    QVector<int> unused;
    tree.refreshAccount(unused);
    if (!account.isEmpty()) localTransferTask(tree.find(tree.rootId(), account, false));
}

// Loads the account's transfers, unless they are loaded already. Tasks that were being stopped when the process ended
// are stopped now.
void ICloudBase::localTransferTask(int accountId) {
    if (accountId == NoNode) return;
    const Era up = entries().book().era(Direction::Up), down = entries().book().era(Direction::Down);
    entries().load(accountId);
    entries().book().hasLoggedIn(accountId);
    const std::shared_ptr<void> search = OpenRequest::search();
    // Call hasLoaded() before the first hook below: in a hook, the host may call a function that uses awaitLists(). But
    // a login by the host may come before the one by init(). Then a logout has to wait for both, or it would give up.
    if (isLoader) hasLoaded();
    QVector<int> stopped;
    const auto tasks = entries().book().all();
    for (const FilePtr& task : tasks)
        if (task::state(task->status) == task::State::Stopped) stopped << task->id;
    stop(stopped);
    if (!tasks.isEmpty()) ResetListUI(41, 7);
    inBackground([this, accountId, up, search] { goOnWithUploads(accountId, up); });
    inBackground([this, accountId, down, search] { goOnWithDownloads(accountId, down); });
}

// ---- logout ----

void ICloudBase::haveAccountLogin() { m_isHaveNewAccountLogin = 1; }

// Pauses the current user's transfers that threads are working on. They stay paused until the user starts them, even if
// the logout fails. All others go on after their user's next login.
static bool logOut() {
    const Sessions::Turn turn = sessions().turn(Sessions::Logout);
    ICloudBase::m_isHaveNewAccountLogin = 0;
    Sessions::Change change(sessions(), turn, LongestLogout, [] { return ICloudBase::m_isHaveNewAccountLogin != 0; });
    TaskBook& book = entries().book();
    // These tasks are to be paused. They can't be found later, because awaitRest() ends their runs.
    TaskBook::Tasks inWork = filtered(book.inWork(Direction::Up) + book.inWork(Direction::Down),
                                      [](const auto& task) { return !classic::isOfOtherAccount(task->accountId); });
    const auto calm = [&] {
        for (const Direction direction : BothWays) TreeEntries::queueOf(direction)->removeAll();
        book.pause(lsidsOf(std::exchange(inWork, {})));
    };
    if (!change.awaitRest(calm)) return false;
    CloudCache::instance()->clearAll();
    return true;
}

int ICloudBase::accountLoginOut() {
    awaitLists();
    const Clock::time_point begin = Clock::now();
    m_news->forget();
    leavePageOf(getCurrentAccount());
    if (logOut()) return 0;
    const qint64 elapsed = std::chrono::duration_cast<milliseconds>(Clock::now() - begin).count();
    CLOUD_LOG(level::critical) << " loginOut failure can't clear cache. , maxWait = "
                               << qint64(std::chrono::duration_cast<std::chrono::seconds>(LongestLogout).count())
                               << ", m_isHaveNewAccountLogin = " << m_isHaveNewAccountLogin << ", time = " << elapsed;
    return -1;
}
