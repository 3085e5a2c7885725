#include "player.h"

#include <execinfo.h>
#include <malloc.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QTextCodec>
#include <atomic>
#include <iostream>
#include <thread>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/clouddiskcache.h"
#include "cache/pagerank.h"
#include "facade/iclouddisk.h"
#include "net/netclient.h"
#include "patience.h"

namespace {

enum { Uploads = 1, Downloads = 2, Finished = 3 };

ICloudDisk& disk() {
    return *ICloudDisk::instance();
}
TaskBook& book() {
    return CloudDiskCache::instance()->book();
}
int user() {
    return AccountManager::instance()->getCurrentUserID();
}

// What a host's pages ask for all the time, whatever else goes on.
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
            for (const int list : {Uploads, Downloads, Finished})
                disk().h5transferListNew(user(), list, {}, 1, 50, answer, 0, {}, 0);
            disk().onH5GetTransferCountEx(user(), 0, answer, 0, {});
            qint64 up = 0, down = 0;
            disk().getSpeedAll(up, down);
            CloudDiskDb::instance()->excTask();
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
    }

    std::atomic<bool> m_isClosed{false};
    std::thread m_thread{[this] { look(); }};
};

QVector<QString> texts(const QJsonValue& list) {
    QVector<QString> all;
    for (const QJsonValue& text : list.toArray()) all.append(text.toString());
    return all;
}

// Tasks are named by what was asked for, a folder's children by their place in it: "folder/a/b". Of those to
// be cleared the folder's page of finished ones has to show them.
QVector<QString> lsids(const QJsonObject& command) {
    const int list = command["type"].toInt();
    const bool isUpload = list == Uploads || command["isUpload"].toBool();
    const Direction direction = isUpload ? Direction::Up : Direction::Down;
    QVector<QString> found;
    for (const QString& name : texts(command["names"])) {
        const QString top = name.section('/', 0, 0);
        for (const CloudFileBasePtr& root : book().roots(direction)) {
            if (root->getname() != top) continue;
            if (top == name) {
                found.append(root->getlsid());
                continue;
            }
            int total = 0;
            const TaskBook::Keys finished = book().finishedPage(root->getlsid(), 0, 1'000'000, total);
            for (const CloudFileBasePtr& task : book().below(root->getlsid(), true))
                if (task->getlocalPath() == root->getlocalPath() + name.mid(top.size()) &&
                    (list != Finished || finished.contains(task->getlsid())))
                    found.append(task->getlsid());
        }
    }
    return found;
}

QJsonObject logIn(const QJsonObject& command) {
    const QString account = command["account"].toString();
    AccountLogin::LoginResult result;
    AccountLogin::AccountData record;
    record.password = command["password"].toString();
    if (!AccountInterface::loginAccount(account, result, record, "soak", true))
        return {{"code", qint64(result.getNumCode())}, {"text", result.message}};
    disk().haveAccountLogin();
    disk().loadListData();
    return {{"code", 0}};
}

QJsonObject logOut(const QJsonObject&) {
    const QString account = AccountManager::instance()->getCurrentAccount();
    const int code = disk().accountLoginOut();
    AccountManager::instance()->deleteLoginAccount(account, true);
    return {{"code", code}};
}

QJsonObject upload(const QJsonObject& command) {
    QVector<QString> paths = texts(command["paths"]), results;
    return {{"code", disk().h5UploadEx(command["folder"].toString(), user(), paths, results,
                                       command["space"].toInt(), 0, {}, command["spaceId"].toString(), 0,
                                       command["batch"].toString(), {}, {}, 1, {}, {}, 0, "/")}};
}

QJsonObject download(const QJsonObject& command) {
    QVector<CloudH5DownloadRequest> requests;
    for (const QJsonValue& item : command["items"].toArray()) {
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item["sid"].toString();
        request.name = item["name"].toString();
        request.type =
            item["isFolder"].toBool() ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.size = qint64(item["size"].toDouble());
        requests.append(request);
    }
    return {{"code", disk().downloadEx(requests, user(), command["dir"].toString(), {})}};
}

std::vector<std::thread> hurried;  // clicks that the person didn't wait for

// A click on a button of the transfer list.
// Older pages name tasks by their rows.
QVector<int> rows(const QVector<QString>& lsids) {
    QVector<int> ids;
    for (const QString& lsid : lsids)
        if (const CloudFileBasePtr task = book().at(lsid); task && task->id != -1) ids.append(task->id);
    return ids;
}

QJsonObject click(const QJsonObject& command) {
    const bool isByRow = command["isByRow"].toBool();
    const int found = isByRow ? rows(lsids(command)).size() : lsids(command).size();
    // A text of its own: the thread sanitizer doesn't see how Qt counts who shares an object.
    const auto press = [isByRow, text = QJsonDocument(command).toJson().toStdString()] {
        const QJsonObject command = QJsonDocument::fromJson(QByteArray::fromStdString(text)).object();
        const int list = command["type"].toInt(), operation = command["operation"].toInt();
        if (isByRow)
            disk().h5OperateTransferEx(user(), list, operation, rows(lsids(command)), {}, 0, {});
        else
            disk().h5OperateTransferEx(user(), list, operation, lsids(command), {}, 0, {});
    };
    if (command["isHurried"].toBool())
        hurried.emplace_back(press);
    else
        press();
    return {{"found", found}};
}

QJsonObject quiet(const QJsonObject&) {
    for (std::thread& click : hurried) click.join();
    hurried.clear();
    return {};
}

QString factOfProcess(const QByteArray& name) {
    QFile file("/proc/self/status");
    if (!file.open(QFile::ReadOnly)) return {};
    for (const QByteArray& line : file.readAll().split('\n'))
        if (line.startsWith(name + ':')) return QString::fromLatin1(line.mid(name.size() + 1)).simplified();
    return {};
}

QJsonObject describe(const CloudFileBasePtr& task) {
    return {{"name", task->getname()},
            {"type", task->operType.loadAcquire()},
            {"lsid", task->getlsid()},
            {"status", task->status.loadAcquire()},
            {"stage", task->status2.loadAcquire()},
            {"error", qint64(task->error)},
            {"size", qint64(task->size)},
            {"done", qint64(task->currentSize)},
            {"path", task->getlocalPath()},
            {"sid", task->getsid()},
            {"psid", task->getpsid()},
            {"isCalledOff", task::state(task->status) == task::State::Held},
            {"hasRun", book().hasRun(task->getlsid())}};
}

// The tasks that aren't over: those at the top, or all.
QJsonObject unfinished(const QJsonObject& command) {
    QJsonArray tasks;
    int left = 0;  // shows that something moves
    const bool withChildren = command["withChildren"].toBool();
    for (const Direction direction : {Direction::Up, Direction::Down})
        for (const CloudFileBasePtr& root : book().roots(direction)) {
            if (task::isOver(root->status)) continue;
            tasks.append(describe(root));
            for (const CloudFileBasePtr& task : book().below(root->getlsid(), true)) {
                if (task::isOver(task->status)) continue;
                ++left;
                if (withChildren) tasks.append(describe(task));
            }
        }
    return {{"tasks", tasks}, {"left", left}};
}

// Without those that no list shows any more: they go with the next login.
QJsonObject tasks(const QJsonObject&) {
    QJsonObject all;
    for (const CloudFileBasePtr& task : book().all()) {
        const CloudFileBasePtr above = book().at(task->getsourceLsid()), root = above ? above : task;
        const pages::Standing standing = pages::standingOf(*root, root.dynamicCast<CloudFolder>().data());
        if (standing.isShown || standing.isEnded) all[task->getlsid()] = describe(task);
    }
    return all;
}

// When nothing moves: everything that says how many tasks there are must say the same.
QJsonObject examine(const QJsonObject&) {
    book().check();
    QJsonObject lengths;
    QJsonValue counts;
    disk().onH5GetTransferCountEx(user(), 0, counts, 0, {});
    const char* const names[] = {"upload", "download", "finish"};
    for (const int list : {Uploads, Downloads, Finished}) {
        QJsonValue page;
        disk().h5transferListNew(user(), list, {}, 1, 1'000'000, page, 0, {}, 0);
        const QString name = names[list - 1];
        if (page["totalRecord"] != counts[name] || page["records"].toArray().size() != counts[name].toInt())
            return {{"problem", QString("list %1 has %2 rows, says %3, and is counted as %4")
                                    .arg(name)
                                    .arg(page["records"].toArray().size())
                                    .arg(page["totalRecord"].toInt())
                                    .arg(counts[name].toInt())}};
        lengths[name] = counts[name];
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

QJsonObject store(const QJsonObject&) {
    return {{"isStored", CloudDiskCache::instance()->rows().flush()}};
}

using Command = QJsonObject (*)(const QJsonObject&);
const QMap<QString, Command> Commands{{"login", logIn},       {"logout", logOut}, {"upload", upload},
                                      {"download", download}, {"click", click},   {"unfinished", unfinished},
                                      {"examine", examine},   {"log", useLog},    {"flush", flushLog},
                                      {"quiet", quiet},       {"store", store},   {"tasks", tasks}};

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

// The thread's calls, for whoever reads of the crash. A sanitizer tells them by itself.
void tellCrash(int number) {
    void* calls[64];
    backtrace_symbols_fd(calls, backtrace(calls, std::size(calls)), STDERR_FILENO);
    signal(number, SIG_DFL);
    raise(number);
}

}  // namespace

int runPlayer(const QString& folder) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (Patience == 1)
        for (const int crash : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE}) signal(crash, tellCrash);
    signal(SIGXFSZ, SIG_IGN);  // a write beyond the limit fails instead, as on a full disk
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QDir().mkpath(folder + "/disk/data");
    DbBase::setDataFolder(folder + "/disk/data");
    SettingsSingleton::instance()->open(folder + "/disk/settings.json");
    QFile service(folder + "/service.json");
    if (!service.open(QFile::ReadOnly)) return 2;
    AccountNetConfig::instance()->load(QJsonDocument::fromJson(service.readAll()).object());
    NetClient::setPausePercent(10);
    installHostHooks({});
    obey();
    ProcessEnd::begin();
    return 0;
}
