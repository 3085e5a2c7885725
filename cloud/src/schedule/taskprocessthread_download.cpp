/*
 * Carries out one download task on the calling thread: it fetches a file's content or makes a
 * local folder, then ends the task's run with the resulting code. Both functions need the task's
 * run first, and return StopRequested if they can't take it. Their return value goes to
 * handleTask(), which tells the result unless m_hasNoResult is set.
 */
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/downloadends.h"
#include "schedule/downloadplace.h"
#include "schedule/taskprocessthread.h"

static DiskManager& managerFor(int space) {
    if (isOwnSpace(space) || space == PersonalPds || space == SafeBoxPds) return PdsDiskManager::current();
    return ClassicDiskManager::current();
}

int TaskProcessThread::download(QSharedPointer<CloudFileBase> task) {
    if (!task) return task::Failed;
    if (task->status == STATUS_DOWN_FINISH) return task::Ok;
    const auto file = task.dynamicCast<CloudFile>();
    if (!file)
        return REFUSED(task::Failed) << " sid = " << task->getsid() << ", name = " << task->getname()
                                     << "type is error. not file and not folder.";
    const QString lsid = file->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) return task::StopRequested;  // paused or stopped, for example

    CLOUD_LOG(level::info) << "start |id=" << file->id << "|lsid=" << lsid << "|name" << file->getname()
                           << "|businessType=" << file->businessType << "|notifyFlag=" << file->notifyFlag;
    const qint64 code = downloadToPlace(cache(), *file, [&] {
        return managerFor(file->businessType).download(lsid, [](unsigned int, unsigned int) {});
    });
    // Ok keeps handleTask() from ending a run that isn't this thread's any more, and the flag
    // keeps it from telling a result too early.
    if (!run->isMine()) {  // another thread places the file and ends the run
        m_hasNoResult = true;
        return task::Ok;
    }
    CLOUD_LOG(level::info) << "finish |id=" << file->id << "lsid=" << lsid << "|name" << file->getname()
                           << " |sid=" << file->getsid() << "|psid=" << file->getpsid() << "|err=" << code;
    // For example, 4294967296 (2^32) narrows to 0, so the comparison fails and the caller gets
    // Failed. endDownloads() below still gets the full code.
    const int result = code == int(code) ? int(code) : int(task::Failed);  // a large code could become 0, a success

    const QVector<Ending> endings = cache().endDownloads({run}, code);
    // One run went in, so the first ending is this task's.
    m_hasNoResult = goesOn(endings.first(), code);
    tellDownloadEnds({run}, endings, code);
    return result;
}

int TaskProcessThread::createLocalDir(QSharedPointer<CloudFileBase> task) {
    if (!task) return task::Failed;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) return task::StopRequested;

    const qint64 code = makeFolder(cache(), *task);
    if (code != task::Ok) {
        run->end(code, STAGE_FAILED);
        return int(code);
    }
    // This queues the folder's contents, so it must not happen before makeFolder() has succeeded.
    cache().book().folderExists(lsid, task->getsid());
    if (run->end(task::Ok) == Ending::Finished)  // then taskStartTime becomes the end time
        cache().modify(lsid, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
    return task::Ok;
}
