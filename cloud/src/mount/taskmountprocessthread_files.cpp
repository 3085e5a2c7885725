#include <QElapsedTimer>
#include <QFileInfo>
#include <QScopeGuard>

#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/mapped.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mounteddownloads.h"
#include "net/businesstype.h"
#include "schedule/downloadplace.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"
#include "transfer/quicksend.h"

namespace {

enum BatchToast { AllDownloaded = 1005, SomeFailed = 1006, AllFailed = 1007 };

TransferFacade& facade() { return TransferFacade::current(); }
Turns& uploads() { return MountTaskQueueManager::instance()->uploads; }

// Returns why the file can't be uploaded, or 0.
qint64 codeBefore(const CloudFileBase& file) {
    qint64 code;
    return drive().book().wayOf(file.getlsid(), code) == TaskBook::Way::Closed ? code : task::Ok;
}

// On this drive the host's notice names the file's folder instead of its path.
void tellOfLargeUpload(const CloudFile& file, qint64 code) {
    const QString folder = QFileInfo(file.getlocalPath()).absolutePath();
    tellOfLargeFile(file, folder, file.getname(), file.size, code);
}

bool isUpTo(qint64 size, int id) {
    const auto file = drive().getCloudFileById(id);
    // The local file may have grown since its task was made.
    return file && file->size <= size && fileStamp(file->getlocalPath()).size <= size;
}

// Returns whether the host has to be told new counts, because a file has finished or was released (paused, for
// example). If a file has failed, the callers tell the counts without asking this function.
bool isNews(const QVector<Ending>& endings) {
    return endings.contains(Ending::Finished) || endings.contains(Ending::Released);
}

void tellSent(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings) {
    for (int i = 0; i < runs.size(); i++) {
        if (endings[i] != Ending::Finished) continue;
        const auto file = runs[i]->task().staticCast<CloudFile>();
        tellOfLargeUpload(*file, task::Ok);
        facade().pushH5MountLoadCurrentPage(file->id);
        if (file->businessType == SafeBoxSpace) drive().delFinishList(file->id);
    }
    if (isNews(endings)) facade().h5PushTransferCount();
}

void leaveToOthers(const TaskRunPtr& run) {
    run->giveBack();
    uploads().put({QString::number(run->task()->id)}, Turns::Front);
}

void logFailure(const char* what, const CloudFileBase& file, qint64 code) {
    CLOUD_LOG(level::critical) << " id = " << file.id << ", name = " << file.getname() << what << code;
}

}  // namespace

// ---- uploads ----

void TaskMountProcessThread::upHandle() {
    if (const int id = uploads().takeNow().toInt()) work(id);
}

// Uploads a file. If it is tiny and the line is long, tiny files behind it are uploaded with it: their rows are written
// together, and their bytes are sent at the same time.
void TaskMountProcessThread::workTogether(int id) {
    const QVector<TaskRunPtr> runs = takeTogether(id);
    if (runs.isEmpty()) return;
    if (runs.size() == 1) return dispatchTask(runs.first()->task());
    TaskRunPtr left;
    const qint64 code = task::codeOf([&] { return left = sendTogether(begin(runs)), task::Ok; });
    m_endsLater = false;
    endSent();
    if (left) dispatchTask(left->task());
    for (const TaskRunPtr& run : runs) {  // those that begin() or an exception has left open
        if (!run->isMine()) continue;
        code == task::Ok ? dispatchTask(run->task()) : void(endUpload(run, code, true));
    }
}

// Sends tiny files at the same time. If some can't be sent like this, returns the run of the first, and the caller
// uploads that file by itself. The others go back to the line, so that other threads can take them at once.
TaskRunPtr TaskMountProcessThread::sendTogether(const QVector<TaskRunPtr>& runs) {
    // Ten threads send four files each at the same time. Their 40 connections can all stay open for the next files: the
    // library keeps up to 64.
    constexpr int AtATime = 4;
    constexpr qint64 LongestSilence = 100;  // ms until the host is told of the files that are sent so far
    const auto files = mapped<QVector<QuickFile>>(runs, [](const TaskRunPtr& run) {
        const auto file = run->task().staticCast<CloudFile>();
        return QuickFile{file->gettransferUrl(), file->getlocalPath(), file->size, [run] { return !run->isRevoked(); }};
    });
    TaskRunPtr left;
    QElapsedTimer silence;
    silence.start();
    m_endsLater = true;
    quickSendAhead(files, AtATime, [&](int index, const FileStamp& sent) {
        const TaskRunPtr& run = runs[index];
        run->ahead = {files[index].url, sent, {}};
        if (sent.exists() || run->isRevoked()) {
            dispatchTask(run->task());  // reports the sent file as complete, or ends the run if it was revoked
        } else if (!left) {
            left = run;
        } else {
            leaveToOthers(run);
        }
        if (silence.elapsed() < LongestSilence) return;
        endSent();
        silence.start();
    });
    return left;
}

// Takes the run of this file. If it is tiny and the line is long, also takes those of tiny files right behind it.
QVector<TaskRunPtr> TaskMountProcessThread::takeTogether(int id) {
    constexpr int MostTogether = 8, Workers = 10;  // Workers: threads that take files from the line
    const int share = isUpTo(largestSentAhead, id) ? std::min(MostTogether, uploads().size() / Workers) : 1;
    QStringList behind = uploads().takeSmall(share - 1);
    const auto leaveRest = qScopeGuard([&behind] { uploads().put(behind, Turns::Front); });
    QVector<TaskRunPtr> runs;
    for (;;) {
        const TaskRunPtr run = takeReady(id);
        if (run && !runs.contains(run)) runs.append(run);  // an id may come twice
        if (behind.isEmpty() || !isUpTo(largestSentAhead, behind.first().toInt())) return runs;
        id = behind.takeFirst().toInt();
    }
}

// Prepares the uploads at the service. Returns the runs of files whose bytes can be sent now. The other uploads have
// ended, wait for their folder, or are back in the line for other workers. If a file was saved meanwhile, its run stays
// open, and workTogether() uploads it after the others: a program may still be writing it.
QVector<TaskRunPtr> TaskMountProcessThread::begin(const QVector<TaskRunPtr>& runs) {
    QVector<TaskRunPtr> able, begun;
    for (const TaskRunPtr& run : runs) codeBefore(*run->task()) ? dispatchTask(run->task()) : able.append(run);
    const QVector<qint64> codes = CloudMountPDSManager::instance()->beginUploads(able);
    for (int i = codes.size(); i < able.size(); i++) leaveToOthers(able[i]);
    for (int i = 0; i < codes.size(); i++) {
        const auto file = able[i]->task().staticCast<CloudFile>();
        const bool isBegun = codes[i] == task::Ok && file->isTransferUrlFromBatchCreateItf();
        if (isBegun)
            begun.append(able[i]);
        else if (codes[i] == task::Ok)  // the service had the content already
            m_sent.append(able[i]);
        else if (codes[i] != result::FileChanged || task::hasArrived(file->status2))
            endUpload(able[i], codes[i], true);
    }
    endSent();
    return begun;
}

void TaskMountProcessThread::endSent() {
    QVector<TaskRunPtr> runs = std::exchange(m_sent, {});
    // These files have waited for the rest of their group, and the user may have saved some of them meanwhile.
    const auto isSaved = [](const TaskRunPtr& run) { return same::isSavedSinceSent(*run->task()); };
    for (const TaskRunPtr& run : takeIf(runs, isSaved)) endUpload(run, result::FileChanged, true);
    if (!runs.isEmpty()) tellSent(runs, drive().endSent(runs));
}

int TaskMountProcessThread::upload(QSharedPointer<CloudFileBase> task) {
    const auto file = task.dynamicCast<CloudFile>();
    const TaskRunPtr run = file ? TaskRun::take(drive(), file->getlsid()) : nullptr;
    if (!run) return task::StopRequested;

    qint64 code = codeBefore(*file);
    const bool isTransferred = code == task::Ok;
    if (isTransferred) code = CloudMountPDSManager::instance()->uploadEx(file->id);
    return endUpload(run, code, isTransferred);
}

int TaskMountProcessThread::endUpload(const TaskRunPtr& run, qint64 code, bool isTransferred) {
    const auto file = run->task().staticCast<CloudFile>();
    const int id = file->id;
    if (code == task::UploadStopped) {
        run->end(code);
        // The row stays if a scan still needs it: otherwise the scan could upload the file again. After a logout the
        // book no longer has the task and can't tell. Then the row stays, too.
        if (!drive().book().isNeeded(file->getlsid()) && drive().at(id)) drive().deleteDB(id);
        return task::Ok;
    }
    if (isTransferred && waitsForNewFolder(run, code)) return task::Ok;
    if (code == task::RapidUpload) code = task::Ok;
    if (code == task::NameRefusedByDrive && isNameExceedMaxLength(file->getname())) code = task::NameTooLong;
    if (code == task::Ok && m_endsLater) {
        m_sent.append(run);
        return task::Ok;
    }
    const Ending ending = drive().end(run, code);
    tellSent({run}, {ending});
    if (ending != Ending::Failed) return task::Ok;

    logFailure(", uploading file failed. error = ", *file, code);
    if (isTransferred) tellOfLargeUpload(*file, code);
    if (code == task::DriveChanged) {
        static std::atomic<bool> wasPushed{false};
        if (!wasPushed.exchange(true)) facade().pushH5MountLoadCurrentPage(id);
        facade().pushH5MountToastCurrentPage(task::DriveChanged);
    }
    facade().h5PushTransferCount();
    return int(code);
}

// ---- downloads ----

void TaskMountProcessThread::downHandle() {
    if (const int id = MountTaskQueueManager::instance()->downloads.takeNow().toInt()) work(id);
}

int TaskMountProcessThread::download(QSharedPointer<CloudFileBase> task) {
    const auto file = task.dynamicCast<CloudFile>();
    const TaskRunPtr run = file ? TaskRun::take(drive(), file->getlsid()) : nullptr;
    if (!run) return file ? int(task::StopRequested) : int(task::Failed);

    drive().goOnWithBatch(file->getseqNo());
    const qint64 code = downloadToPlace(drive(), *file, [&file] {
        return CloudMountPDSManager::instance()->download(file->id, [](unsigned int, unsigned int) {});
    });
    if (!run->isMine()) return task::Ok;  // another thread gives the file its name and ends the run
    const Ending ending = drive().end(run, code);
    tellMountedDownloads({run}, {ending}, code);
    return ending == Ending::Failed ? int(code) : int(task::Ok);
}

void tellMountedDownloads(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code) {
    QSet<QString> batches;
    for (int i = 0; i < runs.size(); i++) {
        if (endings[i] == Ending::Released) continue;
        const auto file = runs[i]->task().staticCast<CloudFile>();
        if (endings[i] == Ending::Failed) logFailure(", downloading file failed. error = ", *file, code);
        endings[i] == Ending::Finished ? openArrived(*file) : void(file->openMode = 0);
        batches.insert(file->getseqNo());
    }
    for (const QString& batch : qAsConst(batches)) TaskMountProcessThread::tellOfBatch(batch);
    for (int i = 0; i < runs.size(); i++)
        if (endings[i] == Ending::Finished && runs[i]->task()->businessType == SafeBoxSpace)
            drive().delFinishList(runs[i]->task()->id);
    if (endings.contains(Ending::Finished)) RefreshCloudFolderUI();
    if (!batches.isEmpty() || isNews(endings)) facade().h5PushTransferCount();
}

void TaskMountProcessThread::tellOfBatch(const QString& seqNo) {
    if (!drive().getDownLoadSeqNo().contains(seqNo) || !drive().hasBatchEnded(seqNo)) return;
    int total = 0, failed = 0, succeeded = 0;
    drive().getCacheDownLoadDetailesBySeqNo(seqNo, total, failed, succeeded);
    bool isWhole = true;
    if (total == 0 || total != failed + succeeded || !drive().takeBatchEnd(seqNo, isWhole)) return;
    const BatchToast toast = failed == total ? AllFailed : failed || !isWhole ? SomeFailed : AllDownloaded;
    facade().pushH5MountToastCurrentPage(toast);
}
