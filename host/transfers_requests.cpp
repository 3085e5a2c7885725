// Requests uploads and downloads from the library.
#include <unistd.h>

#include <QDir>
#include <QScopeGuard>
#include <atomic>
#include <optional>

#include "base/files/cxfileinfo.h"
#include "base/mapped.h"
#include "base/results.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"
#include "host/classictasks.h"
#include "host/interruption.h"
#include "host/localcopies.h"
#include "host/terminal.h"
#include "host/transfers.h"
#include "net/resultcodes.h"
#include "platform/directory.h"
#include "transfer/transferresult.h"

using tasks::Task;

static bool isOf(const RemoteDrive& drive, const Task& task) {
    return TaskKeeper::of(task).kind() == drive.keeper() && task->businessType == drive.businessType;
}

void Transfers::watch(const Tasks& tasks) {
    for (const Task& task : tasks) {
        m_asked.insert(task->getlsid());
        m_watched[task->getlsid()] = task;
    }
}

// Watches tasks that the user has requested again. If they are paused or have failed, startHeld() starts them after the
// request, unless somebody pauses them meanwhile.
void Transfers::watchAgain(const Tasks& known) {
    watch(known);
    for (const Task& task : known)
        if (tasks::standingOf(task).isHeld) m_held.insert(task->getlsid());
}
void Transfers::startHeld() {
    for (const QString& lsid : qAsConst(m_held))
        if (const Task task = m_watched.value(lsid); tasks::standingOf(task).isHeld) tasks::order("start", {task});
    m_held.clear();
}

// The request runs on a thread of its own, because it can take long. For example, the library may scan whole folders
// before it returns. Meanwhile this thread carries out the commands of other terminals. These change members of this
// object, so `request` must not touch them.
void Transfers::await(const std::function<int()>& request, const QString& about) {
    int code = net::Failed;
    std::atomic<bool> isOver{false};
    bool isStopped = false, isChanged = false;
    ThreadPool library(0, 1, 0, "request");  // it doesn't block this thread, even if the system refuses new threads
    library.enqueue([&] {
        const auto end = qScopeGuard([&] {  // runs also if the request throws, for example because memory is short
            isOver = true;
            m_place.wake();
        });
        code = request();
    });
    const auto obey = [&](const QStringList& words) {
        watch(m_findMade());
        isStopped |= words.value(0) == "stop" && isForAll(words.mid(1));
        isChanged |= words.value(0) == "stop" || words.value(0) == "pause";
        QJsonObject answer = command(words);
        answer[HasAllArrived] = false;
        answer[OnlyPaused] = 0;
        answer[tasklist::IsSearching] = true;
        return answer;
    };
    const auto serve = [&] {
        m_outage.watch({}, true);
        m_place.serve(TickMs, obey);
    };
    while (!isOver && !isInterrupted()) serve();
    if (!isOver) leaveRequest();
    library.waitForIdle();
    // In the classic tree, folders have no tasks that show whether all files in them were found. So if the service
    // couldn't be reached during the scan, request the folders again when it answers. But don't if the user has paused
    // or stopped something meanwhile: the new request would start it again.
    const bool isClassic = m_askedDrive->keeper() == TaskKeeper::Classic;
    if (isClassic && !isChanged && Failure::isUnanswered(code) && m_outage.allowsRetry(false)) {
        while (m_outage.isAwaited() && !isChanged && !isInterrupted()) serve();
        if (!isChanged) return await(request, about);
    }
    // The classic tree obeys no stop that comes before it has begun with the request. Its transfers wait until now.
    if (isStopped) classictasks::orderAll("stop");
    if (code == TransferResult::StopRequested || isStopped) throw Failure{Failure::General, "Somebody has stopped it."};
    require(code, about);
}

// Ends the process if a signal, such as Ctrl+C, comes during a request. Doesn't wait for the request's thread, which
// may still be waiting for the service. So this thread can't know what the library has taken. The next process finds
// that out: see TransferNotes::forgetTaken().
void Transfers::leaveRequest() {
    endProcessWork();
    watch(m_findMade());
    const Failure end = interrupted(false);
    terminal::warn(QStringList{end.message} + end.help);
    _exit(end.code);
}

// Sends the request by ask(), and watches the tasks that the library makes for it. If the library refuses only some of
// the files, prints the refusal. If there is no task for the request at all, throws the refusal. `count` is the number of
// tasks that the request needs, or 0 if it isn't known.
void Transfers::askAndWatch(const Ask& ask, int count) {
    std::optional<Failure> refusal;
    const int before = m_asked.size();
    watchAgain(m_findMade());
    try {
        ask();
    } catch (const Failure& failure) {
        refusal = failure;
    }
    watch(m_findMade());
    startHeld();
    if (!refusal) return;
    if (m_asked.size() == before) throw *refusal;
    // For example, the service has vanished while a folder was listed. Then the folder's task is started again.
    if (refusal->code == Failure::ServiceUnreachable && m_asked.size() == before + count) return;
    terminal::warn(refusal->message);
    m_missing[{}] = refusal->code;
}

// Sends a request to the classic tree by ask(), and watches its tasks, which find() returns. Unlike watchNew(), this
// can't notice that a task is missing: each file in a folder has a task, so the right number isn't known.
void Transfers::watchClassic(const std::function<Tasks()>& find, const Ask& ask) {
    m_findMade = [find] { return filtered(find(), [](const Task& task) { return !task::isOver(task->status); }); };
    classictasks::holdBack();
    askAndWatch(ask);
    classictasks::goOn();
}

// Sends a request for `count` files and folders by ask(), and watches the new tasks. Warns the user if there are fewer
// than `count`.
void Transfers::watchNew(int count, const Ask& ask) {
    if (count == 0) return;
    const int askedBefore = m_asked.size();
    // Leave out new tasks of other drives: the classic façade may be making some for an earlier process's requests.
    m_findMade = [before = tasks::all(), keeper = m_askedDrive->keeper()] {
        Tasks found;
        for (const Task& task : tasks::all())
            if (!before.contains(task) && TaskKeeper::of(task).kind() == keeper) found << task;
        return found;
    };
    askAndWatch(ask, count);
    if (m_asked.size() == askedBefore + count || m_missing.contains({})) return;
    terminal::warn("Not everything could be taken; the log says why.");
    m_missing[{}] = Failure::General;
}

// Returns unfinished uploads that can never succeed, because the user has deleted or renamed their local files. These
// files lay in one of the folders `paths`, or seem to have been renamed to one of `paths`. Adds to `unmounted` the tasks
// that miss files because a disk isn't mounted.
Transfers::Tasks Transfers::goneOf(const QVector<QString>& paths, Tasks& unmounted) const {
    const auto isRenamed = [&](const Task& task, const QFileInfo& put) {
        return task->getpsid() == m_targetFolder->getsid() && QFileInfo(task->getlocalPath()).path() == put.path() &&
               task->nodeType == NodeFile && put.isFile() && put.size() == task->size;
    };
    Tasks gone;
    for (const Task& task : tasks::all()) {
        // In the classic tree, each file in an uploaded folder has a task of its own, which goes to a folder below
        // m_targetFolder. So the task's target isn't compared there.
        const bool isClassic = m_askedDrive->keeper() == TaskKeeper::Classic;
        const bool isSameTarget = isClassic || task->getpsid() == m_targetFolder->getsid();
        if (tasklist::kindOf(task) != cloudcore::UploadList || !isOf(*m_askedDrive, task) || !isSameTarget) continue;
        Tasks parts = TaskKeeper::of(task).reasonsOf(task);
        if (!parts.contains(task)) parts << task;
        for (const Task& part : qAsConst(parts)) {
            const auto isMeant = [&](const QString& path) {
                return part->getlocalPath().startsWith(path + '/') || (part == task && isRenamed(task, path));
            };
            // If an uploaded file or folder fails when it is requested again, it keeps the stage of an uploaded one.
            const bool hasArrived = task::hasArrived(part->status2) && part->error == 0;
            const bool isMissing = !task::isOver(part->status) && !hasArrived;
            if (!isMissing || std::none_of(paths.begin(), paths.end(), isMeant)) continue;
            if (tasks::isDeleted(part, task))
                gone << part;
            else if (tasks::isUnmounted(*part) && !unmounted.contains(task))
                unmounted << task;
        }
    }
    return gone;
}

// Tells the user which files goneOf() has found. A folder that is gone, too, stands for its files.
static void reportGone(const QVector<Task>& gone) {
    constexpr int Most = 10;
    QStringList places;
    for (const Task& task : gone) {
        if (!tasks::isGone(*task)) continue;  // the file that has its path now is uploaded
        QString path = task->getlocalPath();
        while (isGone(QFileInfo(path).path())) path = QFileInfo(path).path();
        const QString fromHere = QDir().relativeFilePath(path);
        places << (fromHere.startsWith("../") ? path : fromHere);
    }
    places.removeDuplicates();
    for (const QString& place : places.mid(0, Most))
        terminal::warn("left out   " + place + ": It isn't here any more.");
    if (places.size() > Most) terminal::warn(QStringLiteral("           and %1 more").arg(places.size() - Most));
}

// Symbolic links can give a folder two paths. If an unfinished transfer has one of them and the user types the other,
// knownUploads() and knownTarget() return the transfer's path. Otherwise the library would begin a second transfer.
static QVector<QString> knownUploads(const QStringList& paths) {
    const auto pathOf = [](const QString& path) { return QDir::cleanPath(QFileInfo(path).absoluteFilePath()); };
    QVector<QString> onTheirWay;
    for (const Task& task : tasks::all())
        if (tasklist::kindOf(task) == cloudcore::UploadList && !tasks::standingOf(task).isDone())
            onTheirWay << task->getlocalPath();
    return same::knownPaths(mapped<QVector<QString>>(paths, pathOf), onTheirWay);
}
static QString knownTarget(const QVector<RemoteDrive::Item>& items, const QString& folder, same::FolderNames& names) {
    const auto targetOf = [](const Task& task) {
        const QString root = task->getdownRootDir();
        return root.isEmpty() ? QFileInfo(task->getlocalPath()).path() : root;
    };
    // Use an unfinished download's path only if the download is for one of `items`. Otherwise keep the path that the
    // user has typed: if a symbolic link is changed later, the two paths lead to different folders.
    const auto isAsked = [&](const Task& task) {
        const QString below = task->getlocalPath().mid(targetOf(task).size() + 1);
        return std::any_of(items.begin(), items.end(), [&](const RemoteDrive::Item& item) {
            return task->getsid() == item->getsid() || below.startsWith(safeLocalName(item->getname()) + '/');
        });
    };
    const Task left = tasks::findUnfinished([&](const Task& task) {
        return tasklist::kindOf(task) == cloudcore::DownloadList && isAsked(task) &&
               names.areSameFolder(targetOf(task), folder);
    });
    return left ? targetOf(left) : folder;
}

// Takes earlier uploads of these files and folders off the list, if they have arrived. Otherwise a script that uploads a
// folder each night would fill the list, and each command needs memory for the whole list.
static void clearArrived(const QVector<QString>& paths) {
    const QSet<QString> again(paths.begin(), paths.end());
    tasks::order("clear", filtered(tasks::all(), [&again](const Task& task) {
                     if (task->status != STATUS_UP_FINISH) return false;
                     QString path = task->getlocalPath();
                     // In the classic tree, each file in an uploaded folder has a task of its own.
                     while (!path.isEmpty() && !again.contains(path)) path.truncate(path.lastIndexOf('/'));
                     return !path.isEmpty() && tasks::standingOf(task).isDone();
                 }));
}

void Transfers::put(const RemoteDrive& drive, const QStringList& paths, const RemoteDrive::Item& folder) {
    m_askedDrive = &drive;
    const bool isClassic = drive.keeper() == TaskKeeper::Classic;
    m_targetFolder = folder;
    QVector<QString> wanted, again;
    Tasks known;
    for (const QString& path : knownUploads(paths)) {
        const QFileInfo local(path);
        m_notes.ask(cloudcore::UploadList, local.filePath());
        const Task left = tasks::findUnfinished([&](const Task& task) {
            return tasklist::kindOf(task) == cloudcore::UploadList && task->getlocalPath() == local.filePath() &&
                   task->getpsid() == folder->getsid() && !isClassic && isOf(drive, task) && fitsLocalPath(*task) &&
                   !tasks::isReplaced(task);
        });
        if (left)
            known << left;
        else if (!wanted.contains(local.filePath()))  // a path that the user types twice is uploaded once
            wanted << local.filePath();
        if (left && local.isDir()) again << local.filePath();
    }
    tasks::scanLater(known);
    m_notes.expect(wanted, drive.keeper());
    const QString about = paths.size() > 3
                              ? QStringLiteral("%1 and %2 more").arg(paths[0], QString::number(paths.size() - 1))
                              : paths.join(", ");
    const auto upload = [&](QVector<QString> chosen) {
        if (!chosen.isEmpty()) await([&] { return drive.upload(chosen, folder); }, about);
    };
    watchAgain(known);
    Tasks unmounted;
    const Tasks gone = goneOf(again + wanted, unmounted);
    watchAgain(unmounted);
    for (const Task& task : known) m_earlier.note(task);
    clearArrived(wanted);          // before goOn(), or it could clear what this command still has to report
    goOn([&] { upload(again); });  // lets the library scan these folders again, as they may contain new files
    for (const Task& task : known)
        if (RemoteDrive::isFolder(task)) m_earlier.add(m_watched.value(task->getlsid(), task));
    reportGone(gone);
    tasks::order("stop", gone);
    for (const Task& task : gone) m_watched.remove(task->getlsid());
    startHeld();
    const auto ask = [&] { upload(wanted); };
    if (!isClassic) return watchNew(wanted.size(), ask);
    for (const QString& path : qAsConst(wanted))
        if (QFileInfo(path).isDir()) m_folders[path] = {};
    const auto uploadsOfWanted = [wanted] {
        Tasks found;
        for (const QString& path : wanted) found += classictasks::uploadsOf(path);
        return found;
    };
    // Files that aren't here any more stay in the list, but don't belong to this request. They may be on another card.
    // Nor do uploads whose target folder is gone: another one is requested now.
    const auto isElsewhere = [](const Task& task) {
        return tasks::isGone(*task) || tasks::isReplaced(task) || tasks::hasLostTarget(task);
    };
    const Tasks left = filtered(uploadsOfWanted(), isElsewhere);
    const auto find = [uploadsOfWanted, former = QSet<Task>(left.begin(), left.end())] {
        return filtered(uploadsOfWanted(), [&](const Task& task) { return !former.contains(task); });
    };
    watchClassic(find, ask);
}

static CloudH5DownloadRequest requestFor(const RemoteDrive& drive, const RemoteDrive::Item& item, const QString& name) {
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    request.sid = item->getsid();
    request.name = name;
    request.size = item->size;
    if (const auto file = item.dynamicCast<CloudFile>())
        request.MD5 = file->getMD5();  // the library checks the downloaded bytes by it
    request.type = RemoteDrive::isFolder(item) ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
    request.businessType = drive.businessType;
    request.businessRootSid = drive.spaceId();
    request.serverFilePath = item->getserverFilePath();
    request.sessionId = drive.session;
    return request;
}

void Transfers::noteFormer(const QString& path) {
    if (const FileStamp there = fileStamp(path); there.exists()) m_former[path] = there;
}

// Returns download requests for the items that the local folder doesn't have yet. The library would replace a local
// file that has the requested name. So each file is requested with a free name (localcopies::chooseName()).
QVector<CloudH5DownloadRequest> Transfers::missingOf(const QVector<RemoteDrive::Item>& items, const QString& folder) {
    // By the id of the file in the cloud: the name of its local copy (present), or the name for its download (names).
    QMap<QString, QString> present, names;
    const auto look = [&] {
        // First compares the contents of all files, which may take minutes. The names for downloads are chosen after
        // that, so that they are still free when the library gets the requests.
        QVector<QSharedPointer<CloudFile>> missing;
        for (const RemoteDrive::Item& item : items) {
            const auto file = item.dynamicCast<CloudFile>();
            const QString name = file ? localcopies::findSame(*file, folder) : QString();
            if (!name.isEmpty())
                present[file->getsid()] = name;
            else if (file)
                missing << file;
        }
        for (const auto& file : missing) names[file->getsid()] = localcopies::chooseName(*file, folder);
        return int(net::Success);
    };
    terminal::showStatus({"Looking for what is here already"});
    await(look, folder);
    QVector<CloudH5DownloadRequest> requests;
    for (const RemoteDrive::Item& item : items) {
        const QString id = item->getsid();
        if (present.contains(id)) {
            reportPresent(item, present[id]);
            // A dummy, in case everything is here already: if m_asked were empty, follow() would throw a Failure
            // when a transfer of an earlier command fails.
            m_asked.insert({});
            continue;
        }
        requests << requestFor(*m_askedDrive, item, names.value(id, item->getname()));
        noteFormer(folder + '/' + safeLocalName(requests.last().name));
    }
    return requests;
}

void Transfers::get(const RemoteDrive& drive, const QVector<RemoteDrive::Item>& items, const QString& folder) {
    same::FolderNames places;
    const QString target = knownTarget(items, QDir(folder).absolutePath(), places);
    m_askedDrive = &drive;
    const bool isClassic = drive.keeper() == TaskKeeper::Classic;
    QVector<CloudH5DownloadRequest> again;
    QVector<RemoteDrive::Item> fresh;
    Tasks known;
    QSet<QString> names;
    for (const RemoteDrive::Item& item : items) {
        if (names.contains(item->getname()))
            throw Failure{Failure::General,
                          "Two of these are called " + item->getname() + "; get them into two folders."};
        names.insert(item->getname());
        m_notes.ask(cloudcore::DownloadList, target + '/' + safeLocalName(item->getname()), item->getsid());
        const Task left = tasks::findUnfinished([&](const Task& task) {
            return tasklist::kindOf(task) == cloudcore::DownloadList && task->getsid() == item->getsid() &&
                   places.areSameFolder(QFileInfo(task->getlocalPath()).path(), target) && !isClassic &&
                   isOf(drive, task);
        });
        m_cloudNames[item->getsid()] = item->getname();
        if (!left) {
            fresh << item;
            continue;
        }
        known << left;
        if (RemoteDrive::isFolder(item))
            again << requestFor(drive, item, item->getname());
        else
            noteFormer(QFileInfo(left->getlocalPath()).path() + '/' + safeLocalName(left->getname()));
        // Only a new request lets the library notice that the user has given up the folder's missing disk.
        if (!RemoteDrive::isFolder(item) && left->error == result::LocalParentMissing)
            again << requestFor(drive, item, left->getname());
    }
    tasks::scanLater(known);
    m_notes.expect(mapped<QVector<QString>>(fresh, &CloudFileBase::getsid), drive.keeper());
    const auto download = [&](const QVector<CloudH5DownloadRequest>& chosen) {
        if (!chosen.isEmpty()) await([&] { return drive.download(chosen, target); }, folder);
    };
    watchAgain(known);
    QVector<CloudH5DownloadRequest> wanted;
    goOn([&] {
        download(again);  // lets the library scan these folders again, as they may contain new files
        // In the classic tree, `fresh` may include files with an unfinished download. If one of them arrived while
        // missingOf() compares files, it could be downloaded again. So call missingOf() here, where no task runs yet.
        if (isClassic) wanted = missingOf(fresh, target);
    });
    startHeld();
    if (!isClassic) wanted = missingOf(fresh, target);
    const auto expect = [&](const QVector<CloudH5DownloadRequest>& requests) {
        m_notes.expect(mapped<QVector<QString>>(requests, &CloudH5DownloadRequest::sid), drive.keeper());
    };
    QVector<CloudH5DownloadRequest> files, folders;
    for (const CloudH5DownloadRequest& request : qAsConst(wanted))
        (request.type == CloudH5DownloadRequest::File ? files : folders) << request;
    // Requests the files before the folders, which take longer. Otherwise the user could meanwhile save something under
    // a name that missingOf() has chosen for a file, and the download would replace it.
    const auto ask = [&] {
        expect(wanted);  // without the files that are here already
        download(files);
        expect(folders);
        download(folders);
    };
    if (!isClassic) return watchNew(wanted.size(), ask);
    // A task's path to the target folder can differ because of a symbolic link. `places` recognises the folder.
    const auto find = [wanted, target, places]() mutable {
        Tasks found;
        for (const CloudH5DownloadRequest& request : wanted)
            found += classictasks::downloadsOf(request.sid, target, places);
        return found;
    };
    watchClassic(find, ask);
}
