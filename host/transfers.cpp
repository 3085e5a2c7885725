#include "host/transfers.h"

#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QThread>
#include <atomic>
#include <optional>

#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "base/files/cxfileinfo.h"
#include "db/clouddiskdb.h"
#include "disk/clouddiskpdsmanager.h"
#include "host/classictasks.h"
#include "host/disktasks.h"
#include "host/interruption.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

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
        standing.isMoving |= !isHeld && TaskKeeper::isLeft(part);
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
    atFirst();
    for (TaskKeeper* keeper : TaskKeeper::all()) keeper->goOn();
    for (const Task& task : allTasks())  // some may have come as other records
        if (watched.contains(task->getlsid())) watched[task->getlsid()] = task;
    TaskQueueManager::instance()->setClearUp(false);
    TaskQueueManager::instance()->setClearDown(false);
}

void Transfers::watch(const Tasks& tasks) {
    for (const Task& task : tasks) {
        asked.insert(task->getlsid());
        watched[task->getlsid()] = task;
    }
}

// What somebody has paused since it was asked for; a folder with all that is found in it later.
Transfers::Tasks Transfers::pausedPartsOf(const Task& task) const {
    const QString ofAll = orders.value(task->getlsid(), orders.value({}));
    Tasks paused;
    for (const Task& part : TaskKeeper::of(task).partsOf(task))
        if (orders.value(part->getlsid(), ofAll) == "pause") paused << part;
    return paused;
}

void Transfers::holdPaused() {
    Tasks moving;
    for (const Task& task : qAsConst(watched))
        for (const Task& part : pausedPartsOf(task))
            if (is(State::Waiting, part) || is(State::Running, part)) moving << part;
    order("pause", moving);
}

void Transfers::goOnUnlessPaused(const Tasks& tasks) {
    holdPaused();
    for (const Task& before : tasks) {
        const Task task = watched.value(before->getlsid(), before);
        if (standingOf(task).isHeld && pausedPartsOf(task).isEmpty()) order("start", {task});
    }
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

// Which may take some seconds.
static void endProcessWork() {
    terminal::showStatus(isInterrupted() ? QStringList("Stopping") : QStringList());
    ProcessEnd::begin();
    terminal::showStatus({});
}

// The library returns from a request for a folder when it has gone through all of it, and it may be waiting for a silent
// service. So it has a thread of its own, and this one, whose state the others' orders change, goes on answering them.
int Transfers::await(const std::function<int()>& request, const Find& found) {
    int code = net::Success;
    std::atomic<bool> isOver{false};
    std::thread library = startThread([&] {
        code = request();
        isOver = true;
        place.wake();
    });
    const auto obey = [&](const QStringList& words) {
        watch(found());
        QJsonObject answer = command(words);
        answer[HasAllArrived] = false;
        answer[tasklist::IsSearching] = true;
        return answer;
    };
    while (!isOver && !isInterrupted()) {
        place.serve(TickMs, obey);
        if (orders.isEmpty()) continue;
        watch(found());
        holdPaused();
    }
    if (!isOver) leaveRequest(found);
    library.join();
    if (code == TransferResult::StopRequested || orders.value({}) == "stop")
        throw Failure{Failure::General, "Somebody has stopped it."};
    return code;
}

// Ends the process there and then, as the library's call may not return yet.
void Transfers::leaveRequest(const Find& found) {
    endProcessWork();
    watch(found());
    const bool isClassic = askedDrive->keeper() == TaskKeeper::Classic;  // whose façade comes to all of it later
    if (!isClassic) notes.addUntaken(allTasks());
    notes.save();
    const Failure end = interrupted(false);
    terminal::warn(QStringList{end.message} + end.help);
    _exit(end.code);
}

// The library refuses what can't go and takes the rest, which is worth waiting for.
template <class Ask>
void Transfers::takeRest(const Ask& ask, const Find& found) {
    std::optional<Failure> refusal;
    const int before = asked.size();
    try {
        ask(found);
    } catch (const Failure& failure) {
        refusal = failure;
    }
    const Tasks tasks = found();
    watch(tasks);
    goOnUnlessPaused(tasks);
    if (!refusal) return;
    if (asked.size() == before) throw *refusal;
    terminal::warn(refusal->message);
    missing[{}] = refusal->code;
}

// The classic façade makes a task for each file of a folder.
template <class Ask>
void Transfers::watchClassic(const QStringList& paths, const Ask& ask) {
    classictasks::holdBack();
    takeRest(ask, [&paths] {
        Tasks found;
        for (const QString& path : paths)
            for (const Task& task : classictasks::at(path))
                if (!task::isOver(task->status)) found << task;
        return found;
    });
    classictasks::goOn();
}

// Those that a request makes, which is asked for so many.
template <class Ask>
void Transfers::watchNew(int count, const Ask& ask) {
    if (count == 0) return;
    const Tasks before = allTasks();
    const int askedBefore = asked.size();
    takeRest(ask, [&before] {
        Tasks found;
        for (const Task& task : allTasks())
            if (!before.contains(task)) found << task;
        return found;
    });
    if (asked.size() == askedBefore + count || missing.contains({})) return;
    terminal::warn("Not everything could be taken; the log says why.");
    missing[{}] = Failure::General;
}

void Transfers::put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder) {
    renewSession(drive);
    for (const QString& path : paths) notes.ask(tasklist::Uploads, QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    askedDrive = &drive;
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
    const auto upload = [&](QVector<QString> chosen, const Find& found) {
        if (!chosen.isEmpty()) require(await([&] { return drive.upload(chosen, folder); }, found), paths.join(", "));
    };
    watch(known);
    goOn([&] { upload(again, [] { return Tasks(); }); });  // the library looks for what has come into them since
    goOnUnlessPaused(known);
    const auto ask = [&](const Find& found) { upload(wanted, found); };
    if (drive.keeper() == TaskKeeper::Classic) return watchClassic(wanted.toList(), ask);
    watchNew(wanted.size(), ask);
}

void Transfers::get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder) {
    const QString target = QDir(folder).absolutePath();
    renewSession(drive);
    askedDrive = &drive;
    QVector<CloudH5DownloadRequest> wanted, again;
    QVector<Task> known;
    QSet<QString> names;
    for (const RemoteDrive::Item& item : items) {
        if (names.contains(item->getname()))
            throw Failure{Failure::General,
                          "Two of these are called " + item->getname() + "; get them into two folders."};
        names.insert(item->getname());
        notes.ask(tasklist::Downloads, target + '/' + item->getname(), item->getsid());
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
    const auto download = [&](const QVector<CloudH5DownloadRequest>& chosen, const Find& found) {
        if (!chosen.isEmpty()) require(await([&] { return drive.download(chosen, target); }, found), folder);
    };
    watch(known);
    goOn([&] { download(again, [] { return Tasks(); }); });  // as for uploads
    goOnUnlessPaused(known);
    const auto ask = [&](const Find& found) { download(wanted, found); };
    if (drive.keeper() == TaskKeeper::Classic) {
        QStringList paths;
        for (const QString& name : names) paths << target + '/' + name;
        return watchClassic(paths, ask);
    }
    watchNew(wanted.size(), ask);
}

// ---- Commands

// What of it has failed by itself.
static QVector<Task> reasonsOf(const Task& task) {
    QVector<Task> reasons = TaskKeeper::of(task).reasonsOf(task);
    const auto isNone = [](const Task& part) { return part->error == 0 || !is(State::Held, part); };
    reasons.erase(std::remove_if(reasons.begin(), reasons.end(), isNone), reasons.end());
    return reasons.isEmpty() ? QVector<Task>{task} : reasons;
}

// A word is a task's number, else the name of one or more, also of what has failed in a folder; the word "all" and no words
// at all mean every task.
static QVector<Task> choose(const QStringList& words, QStringList& unknown) {
    QVector<Task> all, failed;
    for (const Task& task : allTasks()) {
        all += TaskKeeper::of(task).partsOf(task);
        failed += reasonsOf(task);
    }
    if (words.isEmpty()) return all;
    QSet<Task> chosen;
    for (const QString& word : words) {
        const auto add = [&](const QVector<Task>& tasks, auto isMeant) {
            bool isAny = false;
            for (const Task& task : tasks)
                if (isMeant(task)) isAny = true, chosen.insert(task);
            return isAny;
        };
        const auto hasNumber = [&](const Task& task) {
            return tasklist::numberText(task->id, TaskKeeper::of(task).kind()) == word;
        };
        if (add(all, hasNumber) || add(all + failed, [&](const Task& task) { return task->getname() == word; }))
            continue;
        if (word == "all") return all;
        unknown << word;
    }
    QVector<Task> found;
    for (const Task& task : all + failed)
        if (chosen.remove(task)) found << task;
    return found;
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
        const QVector<Task> parts = TaskKeeper::of(task).partsOf(task) + reasonsOf(task);
        if (std::none_of(parts.begin(), parts.end(), [&](const Task& part) { return meant.contains(part); })) continue;
        if (verb == "start")
            watched[task->getlsid()] = task;
        else if (watched.contains(task->getlsid()))
            givenUp.insert(task->getlsid());
    }
}

// For what is still being asked for.
void Transfers::remember(const QString& verb, bool isForAll, const Tasks& chosen) {
    if (isForAll) orders = {{QString(), verb}};
    for (const Task& task : chosen) orders[task->getlsid()] = verb;
}

QJsonObject Transfers::command(const QStringList& words) {
    const QString verb = words.value(0);
    const QStringList names = words.mid(1);
    if (!QStringList{"pause", "start", "stop", "clear"}.contains(verb)) return answer();
    const bool isForAll = names.isEmpty() || names == QStringList("all");
    QStringList unknown;
    const QVector<Task> chosen = choose(names, unknown);
    remember(verb, isForAll, chosen);
    note(verb, chosen);
    if (verb == "stop") notes.addStopped(chosen);
    if (verb == "stop" && isForAll) notes.addUnfound();
    notes.save();  // a kill may come before the end of this
    order(verb, chosen);
    if (isForAll) classictasks::orderAll(verb), disktasks::orderAll(verb);
    const auto isPausing = [](const Task& task) { return is(State::Pausing, task); };
    const auto isObeying = [&] { return disktasks::isObeying() || !findUnfinished(isPausing).isNull(); };
    for (int waits = 0; waits < 100 && isObeying(); ++waits) QThread::msleep(30);
    if (verb == "stop") notes.forgetArrived(chosen);
    if (verb == "clear") isForAll ? notes.clear() : notes.clear(chosen, names, unknown);
    const bool isNoted = notes.save();
    QJsonObject answer = this->answer();
    if (!unknown.isEmpty()) answer["problem"] = "There is no transfer " + unknown.join(", ");
    if (!isNoted) answer["problem"] = "It is done, but can't be noted: \"tasks\" may be wrong about it later.";
    return answer;
}

QJsonObject Transfers::answer() const {
    const auto isAny = [](const Task&) { return true; };
    QJsonObject answer = tasklist::read(notes.stopped());
    const bool hasFoundAll = classictasks::hasFoundAll();  // before the lists are looked through
    answer[HasAllArrived] =
        !missing.contains({}) && notes.stopped().isEmpty() && hasFoundAll && findUnfinished(isAny).isNull();
    return answer;
}

// ---- Watching

static Failure whyFailed(const CloudFileBase& task, const QString& about) {
    const bool isUpload = task.operType == OperUpload;
    if (!isUpload || !TransferNotes::isGone(task.getlocalPath()))
        return Failure::of(task.error, about, isUpload ? ErrOpUpload : ErrOpDownload);
    const char* const advice = "Put it again if it has another name; else \"clear\" it by its name.";
    return {Failure::General, about + ": It isn't here any more and hasn't been uploaded. " + advice};
}

// Who ends the process doesn't wait for an answer.
QString Transfers::nameAtService(const CloudFileBase& sent) const {
    return ProcessEnd::hasBegun() ? sent.getname() : askedDrive->nameAtService(sent, targetFolder);
}

void Transfers::report(const Task& task) {
    const QString name = task->getname();
    const auto tell = [&](const char* outcome, const QString& what) {
        terminal::print(
            QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(what, sizeText(TaskKeeper::of(task).sizeOf(task))));
    };
    const bool isStopped =
        is(State::Stopped, task) && task->status2 != STAGE_DONE;  // else forgetRenamed() left nothing
    if (isStopped || givenUp.contains(task->getlsid()) || notes.hasStoppedIn(task)) {
        missing[task->getlsid()] = Failure::General;
        return tell("stopped", name);
    }
    if (!standingOf(task).hasFailed) {
        missing.remove(task->getlsid());
        const bool isUpload = task->operType == OperUpload, isAsked = asked.contains(task->getlsid());
        const QString arrived = !isUpload ? QFileInfo(task->getlocalPath()).fileName()
                                : isAsked ? nameAtService(*task)
                                          : name;
        return tell(isUpload ? "uploaded" : "downloaded",
                    arrived == (isUpload ? name : safeLocalName(name)) ? name : name + " as " + arrived);
    }
    const QVector<Task> reasons = reasonsOf(task);
    for (const Task& failed : reasons.mid(0, MostReasons)) {
        const Failure failure = whyFailed(*failed, failed == task ? name : name + ": " + failed->getname());
        terminal::warn("failed     " + failure.message);
        missing[task->getlsid()] = failure.code;
    }
    if (reasons.size() > MostReasons)
        terminal::warn(QStringLiteral("           and %1 more in %2").arg(reasons.size() - MostReasons).arg(name));
}

static QVector<Task> allUploads() {  // with what lies in their folders
    QVector<Task> uploads;
    for (const Task& task : allTasks())
        if (tasklist::kindOf(task) == tasklist::Uploads) uploads << task << TaskKeeper::of(task).reasonsOf(task);
    return uploads;
}

// True when all have ended.
bool Transfers::reportEnded() {
    bool isMoreToCome = classictasks::isSearching(), hasAnyFailed = false;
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
        hasAnyFailed |= standing.hasEnded() && standing.hasFailed;
        const bool isPaused = !standing.isMoving && standing.isHeld && !asked.contains(entry.key());
        entry = standing.hasEnded() || isPaused ? watched.erase(entry) : ++entry;
    }
    const bool haveAllEnded = watched.isEmpty() && !isMoreToCome;
    if (hasAnyFailed || haveAllEnded) {
        notes.noteFailed(allUploads());
        notes.save();
    }
    return haveAllEnded;
}

// Who gives another name to what was refused, and puts it again, misses nothing under the old one. In a folder that has
// another name he may miss something all the same.
void Transfers::forgetRenamed() {
    const QVector<Task> found = notes.renamed(allUploads());
    const QSet<Task> renamed(found.begin(), found.end());
    const auto isMissed = [&](const Task& task) { return !task::isOver(task->status) && !renamed.contains(task); };
    QVector<Task> old;
    for (const Task& task : found) {
        const QVector<Task> parts = TaskKeeper::of(task).reasonsOf(task);
        if (std::none_of(parts.begin(), parts.end(), isMissed)) old << task;
    }
    order("stop", old);
    for (const Task& task : qAsConst(old)) watched.remove(task->getlsid());
}

bool Transfers::endWork() {
    endProcessWork();
    return reportEnded() && classictasks::hasFoundAll();
}

Transfers::~Transfers() { endWork(); }

Failure Transfers::interrupted(bool isAllAskedFor) {
    const bool haveAllEnded = endWork() && isAllAskedFor && missing.isEmpty();
    if (haveAllEnded && (!asked.isEmpty() || answer()[HasAllArrived].toBool()))
        return {Failure::Interrupted, "Stopped, but by then all had arrived."};
    Failure end{Failure::Interrupted,
                isAllAskedFor ? "Stopped. The next transfer goes on from here, and so does \"cloud-host tasks\"."
                              : "Stopped. The same command goes on from here."};
    const auto hasArrived = [this](const QString& lsid) { return !watched.contains(lsid) && !missing.contains(lsid); };
    if (std::any_of(asked.begin(), asked.end(), hasArrived))
        end.help << "What has arrived needn't be asked for again, and may be there twice then.";
    return end;
}

// Before he clears one that has arrived in part.
QStringList Transfers::adviceOnFolders() const {
    const auto isAskedFor = [this](const Task& task) {
        return task->nodeType == NodeFolder && asked.contains(task->getlsid());
    };
    if (findUnfinished(isAskedFor).isNull()) return {};
    return {
        "The same command brings the rest of a folder. After \"stop\" or \"clear\" most spaces make a new one beside "
        "it."};
}

void Transfers::follow() {
    const bool isAllTaken = !missing.contains({});
    notes.haveAsked(isAllTaken);
    notes.save();
    if (isAllTaken) forgetRenamed();
    const auto obey = [this](const QStringList& words) { return command(words); };
    QElapsedTimer sinceLines;
    sinceLines.start();
    while (!reportEnded()) {
        if (isInterrupted()) break;
        CloudDiskDb::instance()->excTask();
        const QStringList lines = tasklist::unfinished(tasklist::read());
        terminal::showStatus(lines);
        if (!terminal::isInteractive() && sinceLines.elapsed() >= LineEveryMs) {
            terminal::print(lines);
            sinceLines.start();
        }
        place.serve(TickMs, obey);
    }
    if (isInterrupted()) throw interrupted(true);
    place.part(obey);
    terminal::showStatus({});
    for (auto entry = missing.cbegin(); entry != missing.cend(); ++entry)
        if (asked.isEmpty() || entry.key().isEmpty() || asked.contains(entry.key()))
            throw Failure{*entry, "Not everything could be transferred.", adviceOnFolders()};
}
