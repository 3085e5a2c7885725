#include "host/transfers.h"

#include <QDir>
#include <QElapsedTimer>
#include <QThread>
#include <QUuid>

#include "account/accountmanager.h"
#include "cache/cache.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddisk.h"
#include "host/interruption.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "net/businesstype.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/slicetiming.h"

namespace {
using Task = QSharedPointer<CloudFileBase>;

constexpr int TickMs = 250;
constexpr int CheckpointMs = 1000;  // what a kill may cost of a large file
constexpr int LineEveryMs = 10000;  // where the list can't change in its place
constexpr int MostReasons = 10;     // of one folder

ICloudDisk& disk() {
    return *ICloudDisk::instance();
}
int user() {
    return AccountManager::instance()->getCurrentUserID();
}

using State = task::State;
bool is(State state, const Task& task) {
    return task::state(task->status) == state;
}
bool isHeld(const Task& task) {
    return is(State::Held, task);
}
bool isOver(const Task& task) {
    return task::isOver(task->status);
}
bool hasFailed(const Task& task) {
    return isHeld(task) &&
           (task->error != 0 || task->status2 == STAGE_PARTLY || task->status2 == STAGE_FAILED);
}
tasklist::Kind kindOf(const Task& task) {
    return task->operType == OperUpload ? tasklist::Uploads : tasklist::Downloads;
}

QVector<Task> allTasks() {
    return cache().book().roots(Direction::Up) + cache().book().roots(Direction::Down);
}
template <class Test>
Task findUnfinished(Test test) {
    for (const Task& task : allTasks())
        if (!isOver(task) && test(task)) return task;
    return {};
}
}  // namespace

Transfers::Transfers() {
    catchInterruptions();
    SliceTiming timing = SliceTiming::current();
    timing.speedMs = TickMs;
    timing.checkpointMs = CheckpointMs;
    SliceTiming::set(timing);
    // Until somebody starts something: else a task could end while it is compared with what is asked for.
    TaskQueueManager::instance()->setClearUp(true);
    TaskQueueManager::instance()->setClearDown(true);
    disk().refreshAccountId(AccountManager::instance()->getCurrentAccount());
}

void Transfers::goOn() {
    disk().loadTask();
}

void Transfers::watch(const Task& task) {
    asked.insert(task->getlsid());
    watched[task->getlsid()] = task;
    if (isHeld(task)) disk().start(QVector<QString>{task->getlsid()}, kindOf(task), false);
}

// The safe box's session that earlier tasks were begun with may be over.
static void renewSession(const RemoteDrive& drive) {
    if (!drive.session.isEmpty()) CloudDiskPDSManager::instance()->setLatestSboxSession(drive.session);
}

// ---- Handing over

// The family or group; the account's own places have none.
static QString rootOf(const RemoteDrive& drive) {
    return isSharedSpace(drive.businessType) ? drive.root()->getsid() : QString();
}

// Those that a request makes, which is asked for so many.
template <class Ask>
void Transfers::watchNew(Direction direction, int count, const Ask& ask) {
    goOn();
    if (count == 0) return;
    const QVector<Task> before = cache().book().roots(direction);
    ask();
    for (const Task& task : cache().book().roots(direction)) {
        if (before.contains(task)) continue;
        watch(task);
        --count;
    }
    if (count == 0) return;
    terminal::warn("Not everything could be taken; the log says why.");
    missing[{}] = Failure::General;
}

void Transfers::put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder) {
    renewSession(drive);
    targetDrive = &drive;
    targetFolder = folder;
    QVector<QString> wanted;
    for (const QString& path : paths) {
        const QFileInfo local(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
        if (!local.isFile() && !local.isDir())
            throw Failure{Failure::General, "There is no file or folder " + path};
        const Task known = findUnfinished([&](const Task& task) {
            return kindOf(task) == tasklist::Uploads && task->getlocalPath() == local.filePath() &&
                   task->getpsid() == folder->getsid() && task->businessType == drive.businessType;
        });
        if (known)
            watch(known);
        else
            wanted << local.filePath();
    }
    watchNew(Direction::Up, wanted.size(), [&] {
        QVector<QString> results;
        const int code = disk().h5UploadEx(folder->getsid(), user(), wanted, results, drive.businessType, 0,
                                           {}, rootOf(drive), 0, QUuid::createUuid().toString(QUuid::Id128),
                                           {}, drive.session, 0, {}, {}, 0, folder->getserverFilePath());
        require(code, paths.join(", "));
    });
}

void Transfers::get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items,
                    const QString& folder) {
    const QString target = QDir(folder).absolutePath();
    renewSession(drive);
    QVector<CloudH5DownloadRequest> requests;
    QSet<QString> names;
    for (const RemoteDrive::Item& item : items) {
        if (names.contains(item->getname()))
            throw Failure{Failure::General,
                          "Two of these are called " + item->getname() + "; get them into two folders."};
        names.insert(item->getname());
        const Task known = findUnfinished([&](const Task& task) {
            return kindOf(task) == tasklist::Downloads && task->getsid() == item->getsid() &&
                   QFileInfo(task->getlocalPath()).path() == target;
        });
        if (known) {
            watch(known);
            continue;
        }
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item->getsid();
        request.name = item->getname();
        request.size = item->size;
        request.type =
            RemoteDrive::isFolder(item) ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.businessType = drive.businessType;
        request.businessRootSid = rootOf(drive);
        request.serverFilePath = item->getserverFilePath();
        request.sessionId = drive.session;
        requests << request;
    }
    watchNew(Direction::Down, requests.size(),
             [&] { require(disk().downloadEx(requests, user(), target, drive.session), folder); });
}

// ---- Commands

// A word is a task's number, else the name of one or more; the word "all" and no words at all mean every
// task.
static QVector<Task> choose(const QStringList& words, QStringList& unknown) {
    QVector<Task> all = allTasks();
    if (words.isEmpty()) return all;
    QSet<Task> chosen;
    for (const QString& word : words) {
        const auto add = [&](auto isMeant) {
            bool isAny = false;
            for (const Task& task : qAsConst(all))
                if (isMeant(task)) isAny = true, chosen.insert(task);
            return isAny;
        };
        if (add([&](const Task& task) { return QString::number(task->id) == word; })) continue;
        if (add([&](const Task& task) { return task->getname() == word; })) continue;
        if (word == "all") return all;
        unknown << word;
    }
    const auto isLeftOut = [&](const Task& task) { return !chosen.contains(task); };
    all.erase(std::remove_if(all.begin(), all.end(), isLeftOut), all.end());
    return all;
}

QJsonObject Transfers::command(const QStringList& words) {
    const QString verb = words.value(0);
    const QStringList names = words.mid(1);
    const bool isClear = verb == "clear";
    if (!isClear && verb != "pause" && verb != "start" && verb != "stop") return answer();

    QMap<int, QVector<QString>> chosen;
    QStringList unknown;
    for (const Task& task : choose(names, unknown)) {
        if (isClear) chosen[tasklist::Finished] << task->getlsid();
        if (isClear ? hasFailed(task) : !isOver(task)) chosen[kindOf(task)] << task->getlsid();
    }
    for (auto list = chosen.cbegin(); list != chosen.cend(); ++list) {
        if (verb == "pause") disk().pause(list.value(), list.key(), false);
        if (verb == "start") disk().start(list.value(), list.key(), false);
        if (verb == "stop" || isClear) disk().stop(list.value(), list.key(), false);
    }
    const auto isPausing = [](const Task& task) { return is(State::Pausing, task); };
    for (int waits = 0; waits < 100 && !findUnfinished(isPausing).isNull(); ++waits) QThread::msleep(30);
    QJsonObject answer = this->answer();
    if (!unknown.isEmpty()) answer["problem"] = "There is no transfer " + unknown.join(", ");
    return answer;
}

QJsonObject Transfers::answer() const {
    const auto isAny = [](const Task&) { return true; };
    QJsonObject answer = tasklist::read();
    answer[HasAllArrived] = missing.isEmpty() && findUnfinished(isAny).isNull();
    return answer;
}

// ---- Watching

void Transfers::report(const Task& task) {
    const QString name = task->getname();
    const auto tell = [&](const char* outcome, const QString& what) {
        terminal::print(QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(what, sizeText(task->size)));
    };
    if (is(State::Stopped, task)) {
        missing[task->getlsid()] = Failure::General;
        return tell("stopped", name);
    }
    if (!hasFailed(task)) {
        missing.remove(task->getlsid());
        if (task->operType != OperUpload) return tell("downloaded", name);
        const bool isAsked = asked.contains(task->getlsid());
        const QString arrived = isAsked ? targetDrive->nameAtService(*task, targetFolder) : name;
        return tell("uploaded", arrived == name ? name : name + " as " + arrived);
    }
    const auto isReason = [](const Task& below) { return below->error != 0 && isHeld(below); };
    QList<QString> reasons = cache().getChildsByLsid(task->getlsid(), true, isReason);
    if (reasons.isEmpty()) reasons << task->getlsid();
    for (const QString& lsid : reasons.mid(0, MostReasons)) {
        const Task failed = cache().at(lsid);
        if (!failed) continue;
        const Failure failure =
            Failure::of(failed->error, failed == task ? name : name + ": " + failed->getname(),
                        task->operType == OperUpload ? ErrOpUpload : ErrOpDownload);
        terminal::warn("failed     " + failure.message);
        missing[task->getlsid()] = failure.code;
    }
    if (reasons.size() > MostReasons)
        terminal::warn(
            QStringLiteral("           and %1 more in %2").arg(reasons.size() - MostReasons).arg(name));
}

// True when all have ended.
bool Transfers::reportEnded() {
    for (const Task& task : allTasks())
        if (!isOver(task) && !isHeld(task)) watched[task->getlsid()] = task;
    for (auto entry = watched.begin(); entry != watched.end();) {
        const Task task = entry.value();
        const bool hasEnded = isOver(task) || hasFailed(task);
        if (hasEnded) report(task);
        const bool isPaused = isHeld(task) && !asked.contains(entry.key());
        entry = hasEnded || isPaused ? watched.erase(entry) : ++entry;
    }
    return watched.isEmpty();
}

void Transfers::follow() {
    const auto obey = [this](const QStringList& words) { return command(words); };
    QElapsedTimer sinceLines;
    sinceLines.start();
    while (!reportEnded()) {
        if (isInterrupted()) {
            terminal::showStatus({});
            throw Failure{Failure::Interrupted,
                          "Stopped. The next transfer goes on from here, and so does \"cloud-host tasks\"."};
        }
        CloudDiskDb::instance()->excTask();
        const QStringList lines = tasklist::unfinished(tasklist::read());
        terminal::showStatus(lines);
        if (!terminal::isInteractive() && sinceLines.elapsed() >= LineEveryMs) {
            terminal::print(lines);
            sinceLines.start();
        }
        place.serve(TickMs, obey);
    }
    place.part(obey);
    terminal::showStatus({});
    for (auto entry = missing.cbegin(); entry != missing.cend(); ++entry)
        if (asked.isEmpty() || entry.key().isEmpty() || asked.contains(entry.key()))
            throw Failure{*entry, "Not everything could be transferred."};
}
