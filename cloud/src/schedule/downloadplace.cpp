#include "schedule/downloadplace.h"

#include <QFileInfo>
#include <QThread>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/refused.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "platform/directory.h"
#include "platform/systemerror.h"
#include "transfer/targetfolder.h"
#include "transfer/transferresult.h"

static constexpr int MostTries = 3;

// Returns the folder that the user has chosen for this download. Returns nothing if a host has created the file's task
// itself, or if the task of a folder above is gone.
static QString chosenFolder(const TaskStore& store, const CloudFileBase& task) {
    if (const QString chosen = task.getdownRootDir(); !chosen.isEmpty()) return chosen;
    constexpr int MostLevels = 2000;  // ends the loop if damaged rows put a folder below itself
    QString path = task.getlocalPath(), above = task.getplsid();
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    if (file && above.isEmpty() && !same::isTargetNoted(*file)) return {};
    for (int level = 0; !above.isEmpty() && level < MostLevels; ++level) {
        const CloudFileBasePtr folder = store.at(above);
        if (!folder) return {};
        path = folder->getlocalPath();
        above = folder->getplsid();
    }
    return QFileInfo(path).path();
}

static qint64 makeBelowChosen(const TaskStore& store, const CloudFileBase& task, const QString& path) {
    const QString chosen = chosenFolder(store, task);
    const bool isOffDisk = !chosen.isEmpty() && isWithoutItsDisk(chosen);
    if (!isOffDisk && CXDir::exists(path)) return task::Ok;  // another task may have made it
    if (isOffDisk || (!chosen.isEmpty() && !CXDir::exists(chosen)))
        return REFUSED(task::LocalParentMissing)
               << "the chosen folder is gone, path = " << chosen << " |lsid=" << task.getlsid();
    if (isTooLong(path)) return task::LocalPathTooLong;
    for (int tries = 1; tries <= MostTries; ++tries) {
        if (CXDir::mkpath(path)) return task::Ok;
        if (CheckClass::getDiskFreeSpace(path) == 0) return task::DiskFull;
        QThread::msleep(ulong(tries) * 50);
    }
    CLOUD_LOG_PLAIN(level::error) << "本地目录不存在，创建目录失败:" << path;
    return task::Failed;
}

qint64 makeFolderOf(const TaskStore& store, const CloudFile& file) {
    return makeBelowChosen(store, file, QFileInfo(file.getlocalPath()).absolutePath());
}

static qint64 preparePlace(const TaskStore& store, const CloudFile& file) {
    const qint64 code = makeFolderOf(store, file);
    if (code != task::Ok) return code == task::Failed ? task::LocalParentMissing : code;
    const QString path = file.getlocalPath();
    if (isDownloadPathWritable(path)) return task::Ok;
    CLOUD_LOG(level::critical) << "No access permission for download path, path = " << path << " |id=" << file.id
                               << " |lsid=" << file.getlsid();
    return task::NoPermission;
}

qint64 downloadToPlace(const TaskStore& store, const CloudFile& file, const std::function<qint64()>& download) {
    const bool isKnown = takesSmallFiles(QFileInfo(file.getlocalPath()).absolutePath());
    qint64 code = isKnown ? task::Ok : preparePlace(store, file);
    if (code == task::Ok) code = download();
    if (code == TransferResult::NoRoomForFile)
        if (const qint64 reason = preparePlace(store, file)) code = reason;
    return code;
}

qint64 makeFolder(const TaskStore& store, const CloudFileBase& folderTask) {
    const QString path = folderTask.getlocalPath();
    const qint64 code = makeBelowChosen(store, folderTask, path);
    if (code != task::Ok)
        CLOUD_LOG(level::info) << "make local dir fail|lsid=" << folderTask.getlsid() << "|id=" << folderTask.id
                               << "|name=" << folderTask.getname() << "|sid=" << folderTask.getsid() << "|path=" << path
                               << "|err=" << code << "|GetLastError=" << lastSystemError();
    return code;
}

void keepPlace(TaskStore& store, const QSharedPointer<CloudFile>& file, const FilePlace& place) {
    // openMode < 0: the host has already opened an older copy, which the user had edited. It also opens the new file,
    // unless a file with the same content was already at place.path.
    if (const int mode = file->openMode; mode < 0) file->openMode = place.wasThere ? 0 : -mode;
    store.modify(file->getlsid(), CloudDiskDb::localPath, place.path, false, false);
    same::noteStamp(*file, place.stamp);
    same::noteFolder(*file);
    // Don't write these fields yet: the task ends right after this call, and its row has to be written then anyway.
    store.rows().withNextWrite({file, {CloudDiskDb::localStamp, CloudDiskDb::localPath}});
}
