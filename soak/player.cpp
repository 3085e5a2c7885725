#include "player.h"

#include <execinfo.h>
#include <malloc.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QTextCodec>
#include <atomic>
#include <future>
#include <iostream>
#include <thread>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/guarded.h"
#include "base/async/processend.h"
#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/mapped.h"
#include "base/records/notify.h"
#include "base/settings.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "cache/pagerank.h"
#include "disk/clouddiskmanager.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "mount/cloudmountcache.h"
#include "net/netclient.h"
#include "slowdown.h"
#include "spaces.h"

namespace {

constexpr Direction BothWays[] = {Direction::Up, Direction::Down};

ICloudDisk& disk() { return *ICloudDisk::instance(); }
ICloud& classic() { return *ICloud::instance(); }
CloudCache& tree() { return *CloudCache::instance(); }
TaskBook& book() { return CloudDiskCache::instance()->book(); }
TaskBook& mounted() { return CloudMountCache::instance()->book(); }
TaskBook& classicBook() {  // has the tasks of all accounts
    return tree().entries().book();
}
int user() { return AccountManager::instance()->getCurrentUserID(); }
int classicUser() {  // the classic tree has account numbers of its own
    int id = user();
    return classic().onH5MailAccIdToCloudAccId(id) == 0 ? id : -1;
}
// The account whose page has sent the command. Another one may have logged in since.
int userOf(const QJsonObject& command) { return command["user"].toInt(user()); }
int classicUserOf(const QJsonObject& command) { return command["classicUser"].toInt(classicUser()); }

// Asks for lists, counts and speeds all the time, as a host's pages do.
class Page {
public:
    ~Page() {
        m_isClosed = true;
        m_thread.join();
    }

private:
    void look() {
        while (!m_isClosed) {
            QJsonValue answer;
            for (const int list : {UploadList, DownloadList, FinishedList})
                disk().h5transferListNew(user(), list, {}, 1, 50, answer, 0, {}, 0);
            disk().onH5GetTransferCountEx(user(), 0, answer, 0, {});
            qint64 up = 0, down = 0;
            disk().getSpeedAll(up, down);
            for (const int list : {UploadList, DownloadList, FinishedList})
                classic().h5transferListEx(classicUser(), list, 1, 50, answer, 0, {}, 0);
            classic().onH5GetTransferCount(user(), 0, answer);
            classic().getSpeedAll(0, up, down);
            CloudDiskDb::instance()->excTask();
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
    }

    std::atomic<bool> m_isClosed{false};
    std::thread m_thread{[this] { look(); }};
};

QVector<QString> texts(const QJsonValue& list) {
    return mapped<QVector<QString>>(list.toArray(), [](const QJsonValue& text) { return text.toString(); });
}

// Returns where the file lies on the local disk, or will lie after its download.
QString placeOf(const CloudFileBase& task) {
    const QString path = task.getlocalPath();
    return path.left(path.lastIndexOf('/') + 1) + task.getname();
}

// A finished upload of the classic tree may lack its operType. Then its status tells the direction.
bool isUpload(const CloudFileBase& task) { return task.operType == OperUpload || task.status == STATUS_UP_FINISH; }

// Returns the disk's tasks at the clicked local paths. In a folder's list of finished files, only finished ones can be
// clicked, unless the page is out of date (`isOldPage`).
QVector<QString> lsids(const QJsonObject& command) {
    const int list = command["type"].toInt();
    const bool isUpload = list == UploadList || command["isUpload"].toBool();
    QVector<QString> found;
    for (const QString& path : texts(command["paths"])) {
        for (const CloudFileBasePtr& root : book().listed(isUpload ? Direction::Up : Direction::Down)) {
            const QString top = placeOf(*root);
            if (top == path) found.append(root->getlsid());
            if (!path.startsWith(top + '/')) continue;
            int total = 0;
            const TaskBook::Keys finished = book().finishedPage(root->getlsid(), 0, 1'000'000, total);
            for (const CloudFileBasePtr& task : book().below(root->getlsid(), true))
                if (placeOf(*task) == path &&
                    (list != FinishedList || command["isOldPage"].toBool() || finished.contains(task->getlsid())))
                    found.append(task->getlsid());
        }
    }
    return found;
}

// The lists of the mounted drive and the classic tree show files without their folders. So a click on a folder stands
// for clicks on everything in it.
QVector<int> rowsBelow(const QJsonObject& command, const QVector<CloudFileBasePtr>& tasks) {
    const bool isFinished = command["type"] == FinishedList;
    const bool isUp = command["type"] == UploadList || command["isUpload"].toBool();
    QVector<int> found;
    for (const QString& path : texts(command["paths"]))
        for (const CloudFileBasePtr& task : tasks) {
            const QString place = placeOf(*task);
            if (isUpload(*task) == isUp && (place == path || place.startsWith(path + '/')) &&
                (command["isOldPage"].toBool() || (task::state(task->status) == task::State::Finished) == isFinished))
                found.append(task->id);
        }
    return found;
}
QVector<int> mountedRows(const QJsonObject& command) {
    // The user clicks only on what the lists show: files, and folders that have failed. But to give up a transfer, the game
    // also stops its other folders.
    const bool areFoldersMeant = command["isGivenUp"].toBool();
    QVector<CloudFileBasePtr> tasks;
    for (const CloudFileBasePtr& task : mounted().all())
        if (task->id != -1 && (task->nodeType == NodeFile || task->error != 0 || areFoldersMeant)) tasks.append(task);
    return rowsBelow(command, tasks);
}
QVector<int> classicRows(const QJsonObject& command) {
    const bool isFinished = command["type"] == FinishedList;
    return rowsBelow(command,
                     isFinished ? tree().at(tree().finishList(classicUser())).toVector() : classicBook().all());
}

QJsonObject logIn(const QJsonObject& command) {
    const QString account = command["account"].toString();
    AccountLogin::LoginResult result;
    AccountLogin::AccountData record;
    record.password = command["password"].toString();
    if (!AccountInterface::loginAccount(account, result, record, "soak", true))
        return {{"code", qint64(result.getNumCode())}, {"text", result.message}};
    // Until the host loads the new user's transfers, those of the former user go on.
    std::this_thread::sleep_for(std::chrono::milliseconds(command["pauseMs"].toInt()));
    CloudDiskManager::instance()->initAccount(account);
    disk().haveAccountLogin();
    disk().loadListData();
    disk().h5SetSafeBoxSession(account, command["session"].toString(), {}, 0);
    ICloud::h5SetCurrentUserId(user());
    classic().refreshAccount(account);
    return {{"code", 0}};
}

QJsonObject logOut(const QJsonObject&) {
    const QString account = AccountManager::instance()->getCurrentAccount();
    const int code = classic().accountLoginOut() + disk().accountLoginOut();
    AccountManager::instance()->deleteLoginAccount(account, true);
    return {{"code", code}};
}

// Hosts may call this too early, before the user is logged in.
QJsonObject announceLogin(const QJsonObject&) {
    classic().haveAccountLogin();
    disk().haveAccountLogin();
    return {};
}

// Tells the library the safe box's present session, because some requests can't pass it themselves. The session changes
// when the service has closed the box.
void openSafeBox(const QJsonObject& command) {
    if (const QString session = command["session"].toString(); !session.isEmpty())
        disk().h5SetSafeBoxSession(command["account"].toString(), session, {}, 0);
}

QJsonObject upload(const QJsonObject& command) {
    QVector<QString> paths = texts(command["paths"]), results;
    const QString folder = command["folder"].toString(), spaceId = command["spaceId"].toString(),
                  batch = command["batch"].toString(), session = command["session"].toString(),
                  serverPath = command["serverPath"].toString();
    const int space = command["space"].toInt();
    if (command["entry"].toInt() == MountedEntry)
        return {{"code", disk().h5MountUploadEx(folder, userOf(command), paths, results, space, 0, serverPath, spaceId,
                                                0, batch, {}, session)}};
    if (command["entry"].toInt() == ClassicEntry) {
        openSafeBox(command);
        return {{"code",
                 classic().h5UploadEx(folder, classicUserOf(command), paths, space, 0, serverPath, spaceId, 0, batch)}};
    }
    return {{"code", disk().h5UploadEx(folder, userOf(command), paths, results, space, 0, {}, spaceId, 0, batch, {},
                                       session, 1, {}, {}, 0, serverPath)}};
}

QVector<CloudH5DownloadRequest> wantedBy(const QJsonObject& command) {
    QVector<CloudH5DownloadRequest> requests;
    for (const QJsonValue& item : command["items"].toArray()) {
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item["sid"].toString();
        request.name = item["name"].toString();
        request.type = item["isFolder"].toBool() ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.size = qint64(item["size"].toDouble());
        request.MD5 = item["md5"].toString();
        request.businessType = command["space"].toInt();
        request.businessRootSid = command["spaceId"].toString();
        request.serverFilePath = item["path"].toString();
        request.sessionId = command["session"].toString();
        request.notifyFlag = 1;
        requests.append(request);
    }
    return requests;
}

QJsonObject download(const QJsonObject& command) {
    const QString dir = command["dir"].toString(), session = command["session"].toString();
    const QVector<CloudH5DownloadRequest> requests = wantedBy(command);
    if (command["entry"].toInt() == MountedEntry)
        return {{"code", disk().mountDownloadEx(requests, userOf(command), dir, command["batch"].toString())}};
    if (command["entry"].toInt() == ClassicEntry) {
        openSafeBox(command);
        return {{"code", classic().downloadEx(requests, classicUserOf(command), dir)}};
    }
    return {{"code", disk().downloadEx(requests, userOf(command), dir, session)}};
}

Guarded<QJsonArray> opened;  // paths that the host was told to open
Guarded<QJsonArray> lost;    // ids or local paths of failed transfers

QJsonObject open(const QJsonObject& command) {
    CloudH5DownloadRequest request = wantedBy(command).first();
    request.openMode = 1;
    openSafeBox(command);
    const int entry = command["entry"].toInt();
    return {{"code", entry == ClassicEntry ? classic().openFile(classicUserOf(command), request)
                                           : disk().openFile(userOf(command), request, entry == MountedEntry)}};
}
QJsonObject openedPaths(const QJsonObject&) { return {{"paths", opened.take()}}; }

QJsonObject backUp(const QJsonObject&) {
    ICloudDisk::callBackupDiskExe();
    return {};
}

// ---- several calls at the same time ----

using Command = QJsonObject (*)(const QJsonObject&);
std::vector<std::thread> hurried;  // calls that the game doesn't wait for
Guarded<QJsonObject> answers;      // answers to `hurried`, by command

// Passes the command as text. The thread sanitizer doesn't see how Qt counts references, and would report a race.
std::function<void()> later(Command call, const QJsonObject& command) {
    return [call, text = QJsonDocument(command).toJson().toStdString()] {
        const QJsonObject command = QJsonDocument::fromJson(QByteArray::fromStdString(text)).object();
        const QJsonObject answer = call(command);
        answers->insert(command["do"].toString(), answer);
    };
}

// `inHook` calls the library inside a hook, as hosts may do: on the hook's thread, or on another one while the hook
// waits. The hook that brings `hooksBefore` to 0 runs it.
std::atomic<int> hooksBefore{0};
std::packaged_task<void()> inHook;
void meetHook() {
    if (hooksBefore > 0 && --hooksBefore == 0) inHook();
}

// Returns the tasks' numbers in the database, by which older pages name them.
QVector<int> rows(const QVector<QString>& lsids) {
    QVector<int> ids;
    for (const QString& lsid : lsids)
        if (const CloudFileBasePtr task = book().at(lsid); task && task->id != -1) ids.append(task->id);
    return ids;
}

QJsonObject press(const QJsonObject& command) {
    const int user = userOf(command), list = command["type"].toInt(), operation = command["operation"].toInt();
    if (command["entry"].toInt() == ClassicEntry)
        classic().h5OperateTransferEx(user, list, operation, classicRows(command), 0, {});
    else if (command["isByRow"].toBool())
        disk().h5OperateTransferEx(user, list, operation, rows(lsids(command)), mountedRows(command), 0, {});
    else
        disk().h5OperateTransferEx(user, list, operation, lsids(command), mountedRows(command), 0, {});
    return {};
}
QJsonObject click(const QJsonObject& command) {
    const bool isByRow = command["isByRow"].toBool();
    const QVector<QString> tasks = lsids(command);
    const int found =
        (isByRow ? rows(tasks).size() : tasks.size()) + mountedRows(command).size() + classicRows(command).size();
    if (command["isHurried"].toBool())
        hurried.emplace_back(later(press, command));
    else
        press(command);
    return {{"found", found}};
}

// Waits until all calls in `hurried` have ended.
QJsonObject quiet(const QJsonObject&) {
    for (std::thread& call : hurried) call.join();
    hurried.clear();
    if (hooksBefore.exchange(0) > 0) inHook();  // no hook has run this job, so run it here
    if (inHook.valid()) inHook.get_future().wait();
    inHook = {};
    return {{"answers", answers.take()}, {"lost", lost.take()}};
}

QString factOfProcess(const QByteArray& name) {
    QFile file("/proc/self/status");
    if (!file.open(QFile::ReadOnly)) return {};
    for (const QByteArray& line : file.readAll().split('\n'))
        if (line.startsWith(name + ':')) return QString::fromLatin1(line.mid(name.size() + 1)).simplified();
    return {};
}

QJsonObject describe(const CloudFileBasePtr& task, Entry entry = DiskEntry) {
    const auto file = task.dynamicCast<CloudFile>();
    return {{"name", task->getname()},
            {"place", placeOf(*task)},
            {"entry", entry},
            {"type", isUpload(*task) ? UploadList : DownloadList},
            {"lsid", task->getlsid()},
            {"status", task->status.loadAcquire()},
            {"stage", task->status2.loadAcquire()},
            {"error", qint64(task->error)},
            {"size", qint64(task->size)},
            {"done", qint64(task->currentSize)},
            {"hashed", file ? file->calcMd5Progress.loadAcquire() : 0},
            {"path", task->getlocalPath()},
            {"sid", task->getsid()},
            {"psid", task->getpsid()},
            {"isFile", task->nodeType == NodeFile},
            {"isFinished", task::state(task->status) == task::State::Finished},
            {"isHeld", task::state(task->status) == task::State::Held},
            {"hasRun", book().hasRun(task->getlsid()) || mounted().hasRun(task->getlsid()) ||
                           classicBook().hasRun(task->getlsid())}};
}

// Returns the tasks that aren't over: those at the top, or with `withChildren` all.
QJsonObject unfinished(const QJsonObject& command) {
    QJsonArray tasks;
    // Folders that the classic tree still has to scan count as one unfinished task.
    if (const int folders = tree().openScanNumber(classicUser()))
        tasks.append(QJsonObject{{"name", QString("%1 folders to look into").arg(folders)}, {"entry", ClassicEntry}});
    int left = 0;  // number of unfinished tasks in folders: while it changes, something moves
    const bool withChildren = command["withChildren"].toBool();
    for (const Direction direction : BothWays) {
        for (const CloudFileBasePtr& task : mounted().listed(direction))
            if (!task::isOver(task->status)) tasks.append(describe(task, MountedEntry));
        for (const CloudFileBasePtr& task : classicBook().listed(direction))
            if (!task::isOver(task->status) && task->accountId == classicUser())
                tasks.append(describe(task, ClassicEntry));
        for (const CloudFileBasePtr& root : book().listed(direction)) {
            if (task::isOver(root->status)) continue;
            tasks.append(describe(root));
            for (const CloudFileBasePtr& task : book().below(root->getlsid(), true)) {
                if (task::isOver(task->status)) continue;
                ++left;
                if (withChildren) tasks.append(describe(task));
            }
        }
    }
    return {{"tasks", tasks}, {"left", left}};
}

// Returns all tasks except those that no list shows any more. The next login drops these.
QJsonObject tasks(const QJsonObject&) {
    QJsonObject all;
    for (const CloudFileBasePtr& task : book().all()) {
        const CloudFileBasePtr above = book().at(task->getsourceLsid()), root = above ? above : task;
        const pages::Standing standing = pages::standingOf(*root, root.dynamicCast<CloudFolder>().data());
        if (standing.isShown || standing.isEnded) all[task->getlsid()] = describe(task);
    }
    for (const CloudFileBasePtr& task : mounted().all())
        if (task->nodeType == NodeFile && task::state(task->status) != task::State::Stopped)
            all[task->getlsid()] = describe(task, MountedEntry);
    for (const CloudFileBasePtr& task : tree().at(tree().finishList(classicUser())))
        all["classic " + QString::number(task->id)] = describe(task, ClassicEntry);
    return all;
}

// The classic façade answers through a hook of the host, before its function returns. An answer with this tag is for
// listPage().
const char* const Examiner = "examiner";
QJsonValue answerForExaminer;
void takeNews(NotifyType, int event, void* payload) {
    if (event != EventAnswer) meetHook();
    if (event == EventOpenFile || event == EventOpenFileSecondWay) opened->append(*static_cast<QString*>(payload));
    if (event != EventAnswer) return;
    const auto& answer = *static_cast<H5ResponseGeneral*>(payload);
    if (answer.requestTag == Examiner) answerForExaminer = answer.data;
}

void takeResult(const QString& sid, const QString& path, qint64 code, const QString&) {
    if (code != 0) lost->append(sid.isEmpty() ? path : sid);
    meetHook();
}

QJsonValue listPage(Entry entry, int list) {
    QJsonValue page;
    if (entry == DiskEntry) {
        disk().h5transferListNew(user(), list, {}, 1, 1'000'000, page, 0, {}, 0);
        return page;
    }
    classic().h5transferListEx(classicUser(), list, 1, 1'000'000, page, 0, Examiner, 0);
    return std::exchange(answerForExaminer, {});
}

// Checks that lists and counts agree on the number of tasks. No transfer may run meanwhile.
QJsonObject examine(const QJsonObject&) {
    book().check();
    mounted().check();
    classicBook().check();
    QJsonObject lengths;
    QJsonValue counts[2];
    disk().onH5GetTransferCountEx(user(), 0, counts[0], 0, {});
    classic().onH5GetTransferCount(user(), 0, counts[1]);
    const char* const names[] = {"upload", "download", "finish"};
    for (const Entry entry : {DiskEntry, ClassicEntry})
        for (const int list : {UploadList, DownloadList, FinishedList}) {
            const QString name = names[list - 1];
            const QJsonValue page = listPage(entry, list);
            const int rows = page["records"].toArray().size(), said = page["totalRecord"].toInt(),
                      counted = counts[entry == ClassicEntry][name].toInt();
            if (said != counted || rows != counted)
                return {{"problem", QString("%1list %2 has %3 rows, says %4, and is counted as %5")
                                        .arg(entry == ClassicEntry ? "classic " : "", name)
                                        .arg(rows)
                                        .arg(said)
                                        .arg(counted)}};
            lengths[name] = lengths[name].toInt() + counted;
        }
    malloc_trim(0);
    return {{"counts", lengths},
            {"threads", factOfProcess("Threads").toInt()},
            {"kib", factOfProcess("VmRSS").section(' ', 0, 0).toInt()}};
}

QJsonObject useLog(const QJsonObject& command) {
    SpdlogBridge::getInstance().logToFile(command["path"].toString(), level::debug);
    return {};
}
QJsonObject flushLog(const QJsonObject&) {
    SpdlogBridge::getInstance().flush();
    return {};
}

QJsonObject store(const QJsonObject&) { return {{"isStored", CloudDiskCache::instance()->rows().flush()}}; }

// Returns the tasks of this account that the database still has.
QJsonObject rowsLeft(const QJsonObject&) {
    QJsonArray rows;
    const auto keepAll = [](const CloudFileBasePtr&) { return true; };
    for (const CloudFileBasePtr& task : CloudDiskDb::instance()->getDownUpTaskList(user(), keepAll, false))
        rows.append(describe(task));
    for (const CloudFileBasePtr& task : CloudDiskDb::instance()->getMountDownUpTaskList(user())) {
        // The service may store a file although its upload was stopped after the last byte. So this row stays: if the
        // user uploads the file again, there will be no second copy.
        const bool mayHaveArrived = task->status == STATUS_UP_STOP && task->getplsid().isEmpty() &&
                                    task->nodeType == NodeFile && task->currentSize >= task->size;
        if (!mayHaveArrived) rows.append(describe(task, MountedEntry));
    }
    const int id = classicUser();
    for (const int row : tree().uploadList(id) + tree().downloadList(id) + tree().finishList(id))
        if (const CloudFileBasePtr task = tree().at(row)) rows.append(describe(task, ClassicEntry));
    return {{"rows", rows}};
}

QJsonObject begin(const QJsonObject& command);

const QMap<QString, Command> Commands{{"login", logIn},
                                      {"logout", logOut},
                                      {"upload", upload},
                                      {"download", download},
                                      {"click", click},
                                      {"unfinished", unfinished},
                                      {"examine", examine},
                                      {"log", useLog},
                                      {"flush", flushLog},
                                      {"quiet", quiet},
                                      {"store", store},
                                      {"tasks", tasks},
                                      {"rows left", rowsLeft},
                                      {"back up", backUp},
                                      {"open", open},
                                      {"opened", openedPaths},
                                      {"announce login", announceLogin},
                                      {"begin", begin}};

// Begins a command without waiting for its end, at once or inside a later hook.
QJsonObject begin(const QJsonObject& request) {
    QJsonObject command = request["command"].toObject();
    command["user"] = user();
    command["classicUser"] = classicUser();
    const std::function<void()> call = later(Commands[command["do"].toString()], command);
    if (!request.contains("hook")) {
        hurried.emplace_back(call);
        return {};
    }
    const bool isHandedOver = request["isHandedOver"].toBool();
    inHook = std::packaged_task<void()>([=] { isHandedOver ? std::thread(call).join() : call(); });
    hooksBefore = request["hook"].toInt();
    return {};
}

void obey() {
    std::unique_ptr<Page> page;
    for (std::string line; std::getline(std::cin, line);) {
        const QJsonObject command = QJsonDocument::fromJson(QByteArray::fromStdString(line)).object();
        const QJsonObject answer = Commands[command["do"].toString()](command);
        if (!page && command["do"] == "login") page = std::make_unique<Page>();
        std::cout << QJsonDocument(answer).toJson(QJsonDocument::Compact).toStdString() << std::endl;
    }
    quiet({});
}

// Prints the stack of the thread that has crashed. A sanitizer does that by itself.
void tellCrash(int number) {
    void* calls[64];
    backtrace_symbols_fd(calls, backtrace(calls, std::size(calls)), STDERR_FILENO);
    signal(number, SIG_DFL);
    raise(number);
}

}  // namespace

int runPlayer(const QString& folder) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (Slowdown == 1)
        for (const int crash : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE}) signal(crash, tellCrash);
    signal(SIGXFSZ, SIG_IGN);  // a write beyond the size limit then fails, as on a full disk
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QDir().mkpath(folder + "/disk/data");
    DbBase::setDataFolder(folder + "/disk/data");
    SettingsSingleton::instance()->open(folder + "/disk/settings.json");
    QDir().mkpath(folder + "/opened");  // the default folder is beside the program, and all players would share it
    SettingsSingleton::instance()->setValue("cloudDir", folder + "/opened");
    QFile service(folder + "/service.json");
    if (!service.open(QFile::ReadOnly)) return 2;
    AccountNetConfig::instance()->load(QJsonDocument::fromJson(service.readAll()).object());
    NetClient::setPausePercent(10);
    HostHooks hooks;
    hooks.execNotify = takeNews;
    hooks.refreshListUI = [](int, int) { meetHook(); };
    hooks.notifyUploadResult = hooks.notifyDownloadResult = takeResult;
    installHostHooks(hooks);
    obey();
    ProcessEnd::begin();
    return 0;
}
