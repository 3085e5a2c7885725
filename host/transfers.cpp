#include "host/transfers.h"

#include <unistd.h>

#include <QElapsedTimer>
#include <filesystem>
#include <optional>
#include <system_error>
#include <thread>

#include "base/async/asynop.h"
#include "base/async/processend.h"
#include "base/files/cxfileinfo.h"
#include "base/results.h"
#include "cache/taskkeys.h"
#include "db/clouddiskdb.h"
#include "host/classictasks.h"
#include "host/interruption.h"
#include "host/terminal.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/slicetiming.h"

using tasks::Task;

namespace {
constexpr int CheckpointMs = 1000;  // how often a file's progress is stored; a killed process loses no more than that
constexpr int LineEveryMs = 10000;  // how often the transfers are listed if the output isn't a terminal
constexpr int MostReasons = 10;     // how many failed files of a folder are printed

// Returns whether the system lets this program start a thread and open a few files. Otherwise the library waits for that.
bool hasRoomForMore() {
    constexpr int FewFiles = 8;
    try {
        std::thread([] {}).join();
        const auto files = std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
        return files + FewFiles <= sysconf(_SC_OPEN_MAX);
    } catch (const std::system_error& error) {
        return error.code() == std::errc::no_such_file_or_directory;  // this system doesn't show /proc
    }
}

// Tells the user why the transfers may stand still.
void tellOfLimits() {
    AsynOp::run([] {
        for (int failures = 0; failures < 10; failures = hasRoomForMore() ? 0 : failures + 1)
            if (!ProcessEnd::sleep(std::chrono::seconds(1))) return;
        terminal::warn(
            "The system allows too few threads or open files: see \"ulimit -u\" and \"ulimit -n\". The "
            "transfers may stand still.");
    });
}
}  // namespace

Transfers::Transfers() {
    tellOfLimits();
    SliceTiming timing = SliceTiming::current();
    timing.speedMs = TickMs;
    timing.checkpointMs = CheckpointMs;
    SliceTiming::set(timing);
    // No task may run until goOn(), or until the user starts one. Otherwise a task could end while put() or get()
    // compares it with the request.
    TaskQueueManager::instance()->setClearUp(true);
    TaskQueueManager::instance()->setClearDown(true);
    for (TaskKeeper* keeper : TaskKeeper::all()) keeper->load();
    m_notes.forgetTaken();
    // Last, because load() may wait long for threads. Until here, Ctrl+C ends the program at once.
    catchInterruptions();
}

void Transfers::goOn(const std::function<void()>& atFirst) {
    // The mounted drive tries failed uploads again in each process. If the local file is gone, that fails each time. So
    // report() leaves out such uploads if they had failed before, unless this command asks for them.
    const auto isOfMissing = [](qint64 error) {
        return error == result::FileMissing || error == result::LocalFileMissing;
    };
    for (const Task& task : m_askedDrive ? tasks::all() : Tasks())
        for (const Task& part : tasks::reasonsOf(task))
            if (TaskKeeper::hasFailed(part) && isOfMissing(part->error)) m_goneBefore.insert(part->getlsid());
    atFirst();
    // Some tasks end before reportEnded() looks for running ones, for example if their local file is gone. So watch them
    // from the beginning.
    const auto isMoving = [](const Task& task) { return tasks::standingOf(task).isMoving; };
    const auto moving = mapped<QSet<QString>>(filtered(tasks::all(), isMoving), &CloudFileBase::getlsid);
    for (TaskKeeper* keeper : TaskKeeper::all()) keeper->goOn();
    // If a keeper has loaded its tasks again, they have new records. Watch these instead of the old ones. Without a
    // request, also watch what m_outage has to start.
    for (const Task& task : tasks::all())
        if (m_watched.contains(task->getlsid()) || moving.contains(task->getlsid()) ||
            (!m_askedDrive && !m_outage.cutOff(task).isEmpty()))
            m_watched[task->getlsid()] = task;
    TaskQueueManager::instance()->setClearUp(false);
    TaskQueueManager::instance()->setClearDown(false);
}

// Returns whether it's useless to wait for an answer of the service now.
bool Transfers::isAnswerUseless() const { return isInterrupted() || ProcessEnd::hasBegun() || m_outage.isKnown(); }

// Runs a job that asks the service. Meanwhile the main thread answers other terminals and notices an outage. The job's
// requests get several tries. Otherwise one lost answer could make the command fail, and the user would upload everything
// a second time.
void Transfers::askInBackground(const std::function<void()>& job) {
    m_questions.enqueue([this, job] {
        const Patience patience([this] { return isAnswerUseless(); }, Patience::Everything);
        job();
    });
}

// Returns an upload's name in the cloud. If it's useless to ask the service now, returns the requested name.
QString Transfers::nameAtService(const CloudFileBase& sent, const RemoteDrive::Item& folder) const {
    try {
        if (!isAnswerUseless()) return m_askedDrive->nameAtService(sent, folder);
    } catch (const Failure&) {
        // The upload has arrived all the same. Only its name in the cloud stays unknown, for example because the login
        // has ended.
    }
    return sent.getname();
}

static void print(const char* outcome, const QString& what, qint64 size) {
    terminal::print(QStringLiteral("%1 %2, %3").arg(outcome, -10).arg(what, sizeText(size)));
}

// Returns the entry of m_folders to which the task's file belongs, or null. Only requests to the classic tree have such
// entries.
Transfers::Folder* Transfers::folderOf(const Task& task) {
    const bool isUpload = task->operType == OperUpload;
    const bool isOfTree = task->realDownloadId != -1;  // ClassicTasks::has() would overlook stopped tasks
    const bool isOfAsked = isOfTree && m_askedDrive && m_askedDrive->keeper() == TaskKeeper::Classic &&
                           isUpload == !m_targetFolder.isNull();
    if (!isOfAsked) return nullptr;
    const QString path = task->getlocalPath();
    if (!isUpload) {
        // Only the tasks tell a downloaded folder's local name, such as "Trips (1)". So m_folders gets its entry here.
        const int end = path.indexOf('/', task->getdownRootDir().size() + 1);
        const bool isInFolder = end != -1 || task->nodeType == NodeFolder;
        return isInFolder && m_asked.contains(task->getlsid()) ? &m_folders[path.left(end)] : nullptr;
    }
    for (auto folder = m_folders.begin(); folder != m_folders.end(); ++folder)
        if (path.startsWith(folder.key() + '/')) return &*folder;
    return nullptr;
}

// Says how many of a folder's failed files aren't printed.
static void warnOfMore(int failures, const QString& folder) {
    if (failures > MostReasons)
        terminal::warn(QStringLiteral("           and %1 more in %2, which \"tasks\" names")
                           .arg(failures - MostReasons)
                           .arg(folder));
}

// Prints each folder that has arrived completely. Prints none if the library has refused a file or folder, because that
// may lie in any of them.
void Transfers::reportFolders() const {
    for (auto folder = m_folders.cbegin(); folder != m_folders.cend(); ++folder)
        warnOfMore(folder->failures, QFileInfo(folder.key()).fileName());
    if (m_missing.contains({})) return;
    for (auto folder = m_folders.cbegin(); folder != m_folders.cend(); ++folder)
        if (folder->missing.isEmpty())
            print(m_targetFolder ? "uploaded" : "downloaded", QFileInfo(folder.key()).fileName(), folder->size);
}

static QString nameHere(const QString& name, const QString& localName) {
    return localName == safeLocalName(name) ? name : name + " as " + localName;
}

void Transfers::reportPresent(const RemoteDrive::Item& item, const QString& localName) {
    print("unchanged", nameHere(item->getname(), localName), item->size);
}

// Returns whether the same command, typed again after this task's success, would make a second copy.
static bool comesTwice(const CloudFileBase& task, TaskKeeper::Kind keeper) {
    const bool isFolder = task.nodeType == NodeFolder;
    if (keeper == TaskKeeper::Classic) return false;
    if (task.operType != OperUpload) return isFolder;
    return keeper == TaskKeeper::Mounted || (isFolder && !isSharedSpace(task.businessType));
}

// If a sub-folder was deleted and made again after an interrupted put(), each of the two has a task with the same path.
// The new one may have come beside the former one in the cloud. Prints its name there.
void Transfers::reportMadeAgain(const Task& top) const {
    const TaskKeeper& keeper = TaskKeeper::of(top);
    const Tasks folders = filtered(keeper.reasonsOf(top), RemoteDrive::isFolder);
    const int beforeName = top->getlocalPath().lastIndexOf('/') + 1;
    QHash<QString, int> tasksOf;  // by path
    for (const Task& folder : folders) ++tasksOf[folder->getlocalPath()];
    for (const Task& folder : folders) {
        const Task above = keeper.above(folder);
        const bool isTwin = tasksOf[folder->getlocalPath()] > 1 && above && tasksOf.value(above->getlocalPath()) < 2;
        if (!isTwin || same::hasOtherFolder(*folder)) continue;
        const QString arrived = nameAtService(*folder, above);
        if (arrived != folder->getname())
            terminal::print("uploaded   " + folder->getlocalPath().mid(beforeName) + " as " + arrived);
    }
}

// Prints an upload of this request that has arrived, with its name in the cloud. Called by askInBackground().
void Transfers::reportUploaded(const Task& task) {
    reportMadeAgain(task);
    const QString name = task->getname(), arrived = nameAtService(*task, m_targetFolder);
    if (arrived != name)
        m_wouldComeTwice = true;  // its name was taken in the cloud: the same command makes one more copy
    print("uploaded", arrived == name ? name : name + " as " + arrived, TaskKeeper::of(task).sizeOf(task));
}

void Transfers::report(const Task& task) {
    const bool isUpload = task->operType == OperUpload;
    const QString name = isUpload ? task->getname() : m_cloudNames.value(task->getsid(), task->getname());
    const auto tell = [&](const char* outcome, const QString& what) {
        print(outcome, what, TaskKeeper::of(task).sizeOf(task));
    };
    Folder* const folder = folderOf(task);
    if (folder) folder->missing.insert(task->getlsid());
    // put() stops the tasks of files that are gone from this computer, and their folder may end as stopped, too. If it
    // has STAGE_DONE, all its other files have arrived. Then it is reported as stopped only if the user has stopped or
    // cleared something in it: see m_givenUp and m_notes.
    const bool isStopped = tasks::is(task::State::Stopped, task) && task->status2 != STAGE_DONE;
    if (isStopped || m_givenUp.contains(task->getlsid()) || m_notes.hasStoppedIn(task)) {
        m_missing[task->getlsid()] = Failure::General;
        return tell("stopped", name);
    }
    if (!tasks::standingOf(task).hasFailed) {
        m_missing.remove(task->getlsid());
        const bool isAsked = m_asked.contains(task->getlsid());
        if (isAsked && comesTwice(*task, m_askedDrive->keeper())) m_wouldComeTwice = true;
        if (folder) {
            folder->missing.remove(task->getlsid());
            folder->size += task->size;
            return;
        }
        if (!isUpload) {
            const QString path = task->getlocalPath();
            const FileStamp now = fileStamp(path);
            const bool isReplaced = m_former.value(path, now) != now;
            return tell(isReplaced ? "replaced" : "downloaded", nameHere(name, QFileInfo(path).fileName()));
        }
        if (!isAsked) return tell("uploaded", name);
        return askInBackground([this, task] { reportUploaded(task); });
    }
    const auto isNews = [&](const Task& part) {
        return m_asked.contains(task->getlsid()) || !m_goneBefore.contains(part->getlsid()) || !tasks::isGone(*part);
    };
    const Tasks reasons = filtered(tasks::reasonsOf(task), isNews);
    const bool isPrinted = !folder || (folder->failures += reasons.size()) <= MostReasons;
    for (const Task& failed : reasons.mid(0, MostReasons)) {
        const Failure failure = tasks::whyFailed(failed, task);
        if (isPrinted) terminal::warn("failed     " + failure.message);
        m_missing[task->getlsid()] = failure.code;
    }
    warnOfMore(reasons.size(), name);
}

// Reports the tasks that have ended since the last call. Returns true if there is nothing left to wait for. Then
// m_watched only has stopped uploads for which the service has been silent for too long. endWork() reports them.
bool Transfers::reportEnded() {
    bool isMoreToCome = classictasks::isSearching();
    int unanswered = 0;
    for (const Task& task : tasks::all())
        if (tasks::standingOf(task).isMoving) m_watched[task->getlsid()] = task;
    for (auto entry = m_watched.begin(); entry != m_watched.end();) {
        const Task task = entry.value();
        if (classictasks::hasGivenWay(task)) {
            isMoreToCome = true;
            entry = m_watched.erase(entry);
            continue;
        }
        // The service may be storing the file in spite of the stop. Then the answer makes it an uploaded file.
        const bool isStopping = tasks::is(task::State::Stopped, task) && TaskKeeper::of(task).isAtWork(task);
        if (isStopping && !ProcessEnd::hasBegun()) {
            unanswered += m_lastAnswer.hasExpired();
            ++entry;
            continue;
        }
        if (m_givenUp.contains(entry.key())) forgetArrived({task});
        const tasks::Standing standing = tasks::standingOf(task);
        if (standing.hasFailed && standing.hasEnded() && m_outage.holds(task)) {
            ++entry;
            continue;
        }
        if (standing.hasEnded()) report(task);
        const bool isPaused = !standing.isMoving && standing.isHeld && !m_asked.contains(entry.key());
        entry = standing.hasEnded() || isPaused ? m_watched.erase(entry) : ++entry;
    }
    return m_watched.size() == unanswered && !isMoreToCome;
}

// Prints the files that an earlier, interrupted put() had uploaded and that were deleted in the cloud since. Call it
// when all transfers have ended. If it returns true, look at the transfers again, because another terminal may have
// started some meanwhile. Then call it again: it may still have to wait until the service answers. Returns false when
// nothing is left to do.
bool Transfers::reportDeleted(const Workplace::Answer& obey) {
    if (m_earlier.isEmpty()) return false;
    if (m_outage.isAwaited()) return true;
    terminal::showStatus({"Looking whether what had arrived before is still in the cloud"});
    QStringList deleted;
    std::optional<Failure> failure;
    askInBackground([&] {
        try {
            deleted = m_earlier.findDeleted(*m_askedDrive, m_targetFolder);
        } catch (const Failure& thrown) {
            failure =
                m_outage.isKnown() ? Failure{Failure::ServiceUnreachable, "The service can't be reached."} : thrown;
        }
    });
    while (isAsking(TickMs)) {
        m_outage.watch(m_watched, true);
        m_place.serve(1, obey);
    }
    if (failure && (isInterrupted() || m_outage.allowsRetry(true))) return true;
    m_earlier = {};
    if (failure) {
        m_missing[{}] = failure->code;
        terminal::warn({failure->message, "So it isn't sure that what had arrived before is still in the cloud."});
    }
    if (deleted.isEmpty()) return true;
    m_missing[{}] = Failure::General;
    for (const QString& path : qAsConst(deleted)) terminal::warn("missing    " + path);
    terminal::warn("That had arrived before and isn't in its place in the cloud any more. To upload one again: " +
                   programName() + " put FILE FOLDER");
    return true;
}

// Ends the background work of the process. This may take some seconds.
void Transfers::endProcessWork() {
    terminal::showStatus(isInterrupted() ? QStringList("Ending") : QStringList());
    ProcessEnd::begin();
    terminal::showStatus({});
}

bool Transfers::endWork() {
    endProcessWork();
    const bool haveAllEnded = reportEnded();
    m_questions.waitForIdle(std::chrono::seconds(5));  // the last jobs print which uploads have arrived
    return haveAllEnded && classictasks::hasFoundAll();
}

Transfers::~Transfers() {
    if (m_notes.isAsking()) {  // the request has failed, and the user is told why: it wasn't interrupted
        m_notes.haveAsked(false);
        m_notes.save();
    }
    endWork();
}

Failure Transfers::interrupted(bool isAllAskedFor) {
    const bool haveAllEnded = endWork() && isAllAskedFor && m_missing.isEmpty();
    if (haveAllEnded && (!m_asked.isEmpty() || answer()[HasAllArrived].toBool())) {
        Failure arrived{Failure::Interrupted, "Interrupted, but by then all had arrived."};
        if (!m_earlier.isEmpty())
            arrived.help << "What had come before wasn't looked for: it may be gone from the cloud.";
        return arrived;
    }
    const char* const verb = answer()[OnlyPaused].toInt() > 0 ? "start" : "tasks";  // "tasks" starts nothing paused
    Failure end{Failure::Interrupted, isAllAskedFor ? "Interrupted. " + quotedCommand(verb) + " goes on from here."
                                                    : "Interrupted. The same command goes on from here."};
    end.help += adviceOnArrived();
    return end;
}

QStringList Transfers::adviceOnArrived() const {
    if (!m_wouldComeTwice) return {};
    return {"If you type the same command again, leave out what has arrived. Otherwise you get it twice."};
}

// Returns advice on how to transfer what hasn't arrived.
QStringList Transfers::adviceOnMissing() {
    if (m_asked.isEmpty()) return tasklist::advice(command({"tasks"}));
    bool isAnyLeft = false, isAnyElsewhere = false;
    for (const Task& task : tasks::all()) {
        if (!m_asked.contains(task->getlsid()) || tasks::standingOf(task).isDone()) continue;
        // If a file or folder that the command names is gone or needs another name, the same command can't help.
        const bool isTyped = !folderOf(task);
        const bool isMade = !task->getsid().isEmpty();  // if so, the refused name is that of a file in the folder
        const bool isLost = (tasks::hasRefusedName(*task) && !isMade) || tasks::isGone(*task);
        if (isTyped && task->operType == OperUpload && isLost) continue;
        for (const Task& reason : tasks::reasonsOf(task)) {
            if (tasks::hasRefusedName(*reason)) return {"Rename these files, then run the same command again."};
            if (reason->error == result::LocalParentMissing)
                return {"Mount the folder's disk, or make the folder again. Then run the same command again.",
                        "If you use the folder without its disk from now on, put a file into it, and remove the disk "
                        "from /etc/fstab."};
            const bool canHelp =
                reason->operType != OperUpload || !tasks::isGone(*reason) || tasks::isDeleted(reason, task);
            (canHelp ? isAnyLeft : isAnyElsewhere) = true;
        }
    }
    QStringList advice;
    if (isAnyLeft) advice << "The same command tries again what is missing.";
    if (isAnyElsewhere) advice << tasklist::adviceOnCards();
    return advice;
}

void Transfers::follow() {
    m_notes.haveAsked(!m_missing.contains({}));
    m_notes.save();
    const auto obey = [this](const QStringList& words) { return command(words); };
    QElapsedTimer sinceLines;
    sinceLines.start();
    while (!reportEnded() || isAsking(TickMs) || reportDeleted(obey)) {
        if (isInterrupted()) break;
        m_outage.watch(m_watched, isAsking(0));
        CloudDiskDb::instance()->excTask();
        const QStringList lines = tasklist::unfinished(tasklist::read());
        terminal::showStatus(lines);
        if (!terminal::isInteractive() && !m_outage.isKnown() && sinceLines.elapsed() >= LineEveryMs) {
            if (!lines.isEmpty()) terminal::print(lines);
            sinceLines.start();
        }
        m_place.serve(TickMs, obey);
    }
    if (isInterrupted()) throw interrupted(true);
    m_place.answerWatcher(obey);
    if (!m_watched.isEmpty()) endWork();  // gives the service a last few seconds
    terminal::showStatus({});
    reportFolders();
    for (auto entry = m_missing.cbegin(); entry != m_missing.cend(); ++entry)
        if (m_asked.isEmpty() || entry.key().isEmpty() || m_asked.contains(entry.key()))
            throw Failure{*entry, "Not everything could be transferred.", adviceOnMissing() + adviceOnArrived()};
}
