#include "host/transfers.h"

#include <QDir>
#include <QElapsedTimer>
#include <QThread>
#include <optional>

#include "base/files/cxfileinfo.h"
#include "db/clouddiskdb.h"
#include "disk/clouddiskpdsmanager.h"
#include "host/classictasks.h"
#include "host/interruption.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/slicetiming.h"

namespace {
using Task = QSharedPointer<CloudFileBase>;

constexpr int TickMs = 250;
constexpr int CheckpointMs = 1000;  // what a kill may cost of a large file
constexpr int LineEveryMs = 10000;  // where the list can't change in its place
constexpr int MostReasons = 10;     // of one folder

using State = task::State;
bool is(State state, const Task& task) { return task::state(task->status) == state; }

struct Standing {
    bool isMoving = false, isHeld = false, hasFailed = false;  // something of it
    bool isDone() const { return !isMoving && !isHeld; }
    bool hasEnded() const { return !isMoving && (hasFailed || !isHeld); }
};
Standing standingOf(const Task& task) {
    Standing standing;
    const TaskKeeper& keeper = TaskKeeper::of(task);
    for (const Task& part : keeper.partsOf(task)) {
        const bool isHeld = is(State::Held, part);
        standing.isHeld |= isHeld;
        standing.isMoving |=
            !isHeld && (!task::isOver(part->status) || (!keeper.isRead(part) && !is(State::Stopped, part)));
        standing.hasFailed |= TaskKeeper::hasFailed(part);
    }
    return standing;
}

QVector<Task> allTasks() {
    QVector<Task> tasks;
    for (const TaskKeeper* keeper : TaskKeeper::all()) tasks += keeper->askedFor();
    return tasks;
}
template <class Test>
Task findUnfinished(Test test) {
    for (const Task& task : allTasks())
        if (!standingOf(task).isDone() && test(task)) return task;
    return {};
}
}  // namespace

static void order(const QString& verb, const QVector<Task>& tasks);

Transfers::Transfers() {
    catchInterruptions();
    SliceTiming timing = SliceTiming::current();
    timing.speedMs = TickMs;
    timing.checkpointMs = CheckpointMs;
    SliceTiming::set(timing);
    // Until they go on, or somebody starts something: else a task could end while it is compared with what is asked for.
    TaskQueueManager::instance()->setClearUp(true);
    TaskQueueManager::instance()->setClearDown(true);
    for (TaskKeeper* keeper : TaskKeeper::all()) keeper->load();
}

void Transfers::goOn(const std::function<void()>& atFirst) {
    for (TaskKeeper* keeper : TaskKeeper::all()) keeper->goOn();
    for (const Task& task : allTasks())  // some may have come as other records
        if (watched.contains(task->getlsid())) watched[task->getlsid()] = task;
    atFirst();
    TaskQueueManager::instance()->setClearUp(false);
    TaskQueueManager::instance()->setClearDown(false);
}

void Transfers::watch(const Task& task) {
    asked.insert(task->getlsid());
    watched[task->getlsid()] = task;
    if (standingOf(task).isHeld) order("start", {task});
}

// What the drive had left before it went on.
void Transfers::watchAgain(const RemoteDrive& drive, const QVector<Task>& tasks) {
    const TaskKeeper& keeper = *TaskKeeper::all()[drive.keeper()];
    for (const Task& task : tasks) watch(keeper.recordOf(task));
}

// The safe box's session that earlier tasks were begun with may be over.
static void renewSession(const RemoteDrive& drive) {
    if (!drive.session.isEmpty()) CloudDiskPDSManager::instance()->setLatestSboxSession(drive.session);
}

// ---- Handing over

// The classic façade finds its own ones by itself.
static bool isOf(const RemoteDrive& drive, const Task& task) {
    return drive.keeper() != TaskKeeper::Classic && TaskKeeper::of(task).kind() == drive.keeper() &&
           task->businessType == drive.businessType;
}

// The library refuses what can't go and takes the rest, which is worth waiting for.
template <class Ask>
void Transfers::takeRest(const Ask& ask, const std::function<bool()>& watchIt) {
    std::optional<Failure> refusal;
    try {
        ask();
    } catch (const Failure& failure) {
        refusal = failure;
    }
    const bool isAnyTaken = watchIt();
    if (!refusal) return;
    if (!isAnyTaken) throw *refusal;
    terminal::warn(refusal->message);
    missing[{}] = refusal->code;
}

// The classic façade makes a task for each file of a folder.
template <class Ask>
void Transfers::watchClassic(const QStringList& paths, const Ask& ask) {
    classictasks::holdBack();
    takeRest(ask, [&] {
        bool isAny = false;
        for (const QString& path : paths)
            for (const Task& task : classictasks::at(path))
                if (!task::isOver(task->status)) isAny = true, watch(task);
        return isAny;
    });
    classictasks::goOn();
}

// Those that a request makes, which is asked for so many.
template <class Ask>
void Transfers::watchNew(int count, const Ask& ask) {
    if (count == 0) return;
    const QVector<Task> before = allTasks();
    takeRest(ask, [&] {
        const int asked = count;
        for (const Task& task : allTasks())
            if (!before.contains(task)) --count, watch(task);
        return count < asked;
    });
    if (count == 0 || missing.contains({})) return;
    terminal::warn("Not everything could be taken; the log says why.");
    missing[{}] = Failure::General;
}

void Transfers::put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder) {
    renewSession(drive);
    targetDrive = &drive;
    targetFolder = folder;
    QVector<QString> wanted, again;
    QVector<Task> known;
    for (const QString& path : paths) {
        const QFileInfo local(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
        if (!local.isFile() && !local.isDir()) throw Failure{Failure::General, "There is no file or folder " + path};
        const Task left = findUnfinished([&](const Task& task) {
            return tasklist::kindOf(task) == tasklist::Uploads && task->getlocalPath() == local.filePath() &&
                   task->getpsid() == folder->getsid() && isOf(drive, task);
        });
        if (left)
            known << left;
        else if (!wanted.contains(local.filePath()))  // one that is named twice goes up once
            wanted << local.filePath();
        if (left && local.isDir()) again << local.filePath();
    }
    const auto upload = [&](QVector<QString> chosen) {
        const EndsWhenInterrupted meanwhile;
        if (!chosen.isEmpty()) require(drive.upload(chosen, folder), paths.join(", "));
    };
    goOn([&] { upload(again); });  // the library looks for what has come into them since
    watchAgain(drive, known);
    const auto ask = [&] { upload(wanted); };
    if (drive.keeper() == TaskKeeper::Classic) return watchClassic(wanted.toList(), ask);
    watchNew(wanted.size(), ask);
}

void Transfers::get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder) {
    const QString target = QDir(folder).absolutePath();
    renewSession(drive);
    QVector<CloudH5DownloadRequest> wanted, again;
    QVector<Task> known;
    QSet<QString> names;
    for (const RemoteDrive::Item& item : items) {
        if (names.contains(item->getname()))
            throw Failure{Failure::General,
                          "Two of these are called " + item->getname() + "; get them into two folders."};
        names.insert(item->getname());
        const Task left = findUnfinished([&](const Task& task) {
            return tasklist::kindOf(task) == tasklist::Downloads && task->getsid() == item->getsid() &&
                   QFileInfo(task->getlocalPath()).path() == target && isOf(drive, task);
        });
        if (left) known << left;
        if (left && !RemoteDrive::isFolder(item)) continue;
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item->getsid();
        request.name = item->getname();
        request.size = item->size;
        request.type = RemoteDrive::isFolder(item) ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.businessType = drive.businessType;
        request.businessRootSid = drive.spaceId();
        request.serverFilePath = item->getserverFilePath();
        request.sessionId = drive.session;
        (left ? again : wanted) << request;
    }
    const auto download = [&](const QVector<CloudH5DownloadRequest>& chosen) {
        const EndsWhenInterrupted meanwhile;
        if (!chosen.isEmpty()) require(drive.download(chosen, target), folder);
    };
    goOn([&] { download(again); });  // as for uploads
    watchAgain(drive, known);
    const auto ask = [&] { download(wanted); };
    if (drive.keeper() == TaskKeeper::Classic) {
        QStringList paths;
        for (const QString& name : names) paths << target + '/' + name;
        return watchClassic(paths, ask);
    }
    watchNew(wanted.size(), ask);
}

// ---- Commands

// A word is a task's number, else the name of one or more; the word "all" and no words at all mean every
// task.
static QVector<Task> choose(const QStringList& words, QStringList& unknown) {
    QVector<Task> all;
    for (const Task& task : allTasks()) all += TaskKeeper::of(task).partsOf(task);
    if (words.isEmpty()) return all;
    QSet<Task> chosen;
    for (const QString& word : words) {
        const auto add = [&](auto isMeant) {
            bool isAny = false;
            for (const Task& task : qAsConst(all))
                if (isMeant(task)) isAny = true, chosen.insert(task);
            return isAny;
        };
        if (add([&](const Task& task) { return tasklist::numberText(task->id, TaskKeeper::of(task).kind()) == word; }))
            continue;
        if (add([&](const Task& task) { return task->getname() == word; })) continue;
        if (word == "all") return all;
        unknown << word;
    }
    const auto isLeftOut = [&](const Task& task) { return !chosen.contains(task); };
    all.erase(std::remove_if(all.begin(), all.end(), isLeftOut), all.end());
    return all;
}

static void order(const QString& verb, const QVector<Task>& tasks) {
    for (TaskKeeper* keeper : TaskKeeper::all()) {
        QVector<Task> own;
        for (const Task& task : tasks)
            if (&TaskKeeper::of(task) == keeper) own << task;
        if (!own.isEmpty()) keeper->order(verb, own);
    }
}

// What is started may fail before anybody looks. A folder of the mounted drive forgets what is stopped in it, and would
// count as whole.
void Transfers::note(const QString& verb, const QVector<Task>& chosen) {
    if (verb == "pause") return;
    QSet<Task> meant;
    for (const Task& task : chosen)
        for (const Task& part : TaskKeeper::of(task).partsOf(task))
            if (verb == "clear" ? TaskKeeper::hasFailed(part) : !task::isOver(part->status)) meant.insert(part);
    for (const Task& task : allTasks()) {
        const QVector<Task> parts = TaskKeeper::of(task).partsOf(task);
        if (std::none_of(parts.begin(), parts.end(), [&](const Task& part) { return meant.contains(part); })) continue;
        if (verb == "start")
            watched[task->getlsid()] = task;
        else if (watched.contains(task->getlsid()))
            givenUp.insert(task->getlsid());
    }
}

QJsonObject Transfers::command(const QStringList& words) {
    const QString verb = words.value(0);
    const QStringList names = words.mid(1);
    if (!QStringList{"pause", "start", "stop", "clear"}.contains(verb)) return answer();
    QStringList unknown;
    const QVector<Task> chosen = choose(names, unknown);
    note(verb, chosen);
    order(verb, chosen);
    if (names.isEmpty() || names == QStringList("all")) classictasks::orderAll(verb);
    const auto isPausing = [](const Task& task) { return is(State::Pausing, task); };
    for (int waits = 0; waits < 100 && !findUnfinished(isPausing).isNull(); ++waits) QThread::msleep(30);
    QJsonObject answer = this->answer();
    if (!unknown.isEmpty()) answer["problem"] = "There is no transfer " + unknown.join(", ");
    return answer;
}

QJsonObject Transfers::answer() const {
    const auto isAny = [](const Task&) { return true; };
    QJsonObject answer = tasklist::read();
    const bool hasFoundAll = classictasks::hasFoundAll();  // before the lists are looked through
    answer[HasAllArrived] = missing.isEmpty() && givenUp.isEmpty() && hasFoundAll && findUnfinished(isAny).isNull();
    return answer;
}

// ---- Watching

// What of it has failed by itself.
static QVector<Task> reasonsOf(const Task& task) {
    QVector<Task> reasons = TaskKeeper::of(task).reasonsOf(task);
    const auto isNone = [](const Task& part) { return part->error == 0 || !is(State::Held, part); };
    reasons.erase(std::remove_if(reasons.begin(), reasons.end(), isNone), reasons.end());
    return reasons.isEmpty() ? QVector<Task>{task} : reasons;
}

void Transfers::report(const Task& task) {
    const QString name = task->getname();
    const auto tell = [&](const char* outcome, const QString& what) {
        terminal::print(
            QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(what, sizeText(TaskKeeper::of(task).sizeOf(task))));
    };
    if (is(State::Stopped, task) || givenUp.contains(task->getlsid())) {
        missing[task->getlsid()] = Failure::General;
        return tell("stopped", name);
    }
    if (!standingOf(task).hasFailed) {
        missing.remove(task->getlsid());
        const bool isUpload = task->operType == OperUpload, isAsked = asked.contains(task->getlsid());
        const QString arrived = !isUpload ? QFileInfo(task->getlocalPath()).fileName()
                                : isAsked ? targetDrive->nameAtService(*task, targetFolder)
                                          : name;
        return tell(isUpload ? "uploaded" : "downloaded",
                    arrived == (isUpload ? name : safeLocalName(name)) ? name : name + " as " + arrived);
    }
    const QVector<Task> reasons = reasonsOf(task);
    for (const Task& failed : reasons.mid(0, MostReasons)) {
        const Failure failure = Failure::of(failed->error, failed == task ? name : name + ": " + failed->getname(),
                                            task->operType == OperUpload ? ErrOpUpload : ErrOpDownload);
        terminal::warn("failed     " + failure.message);
        missing[task->getlsid()] = failure.code;
    }
    if (reasons.size() > MostReasons)
        terminal::warn(QStringLiteral("           and %1 more in %2").arg(reasons.size() - MostReasons).arg(name));
}

// True when all have ended.
bool Transfers::reportEnded() {
    bool isMoreToCome = classictasks::isSearching();
    for (const Task& task : allTasks())
        if (standingOf(task).isMoving) watched[task->getlsid()] = task;
    for (auto entry = watched.begin(); entry != watched.end();) {
        const Task task = entry.value();
        if (classictasks::hasGivenWay(task)) {
            isMoreToCome = true;
            entry = watched.erase(entry);
            continue;
        }
        const Standing standing = standingOf(task);
        if (standing.hasEnded()) report(task);
        const bool isPaused = !standing.isMoving && standing.isHeld && !asked.contains(entry.key());
        entry = standing.hasEnded() || isPaused ? watched.erase(entry) : ++entry;
    }
    return watched.isEmpty() && !isMoreToCome;
}

void Transfers::follow() {
    const auto obey = [this](const QStringList& words) { return command(words); };
    QElapsedTimer sinceLines;
    sinceLines.start();
    while (!reportEnded()) {
        if (isInterrupted()) {
            terminal::showStatus({});
            throw stoppedTransfers();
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
