#include "schedule/downloadplace.h"

#include <QFileInfo>
#include <QThread>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/log.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "platform/systemerror.h"

static constexpr int MostTries = 3;

qint64 preparePlace(const CloudFile& file) {
    const QString path = file.getlocalPath(), folder = QFileInfo(path).absolutePath();
    for (int tries = 1; !CXDir::exists(folder) && !CXDir::mkpath(folder); ++tries) {
        QThread::msleep(ulong(tries) * 50);
        if (tries < MostTries) continue;
        CLOUD_LOG_PLAIN(level::error) << "本地目录不存在，创建目录失败:" << folder;
        return CheckClass::getDiskFreeSpace(folder) == 0 ? task::DiskFull : task::LocalParentMissing;
    }
    if (isDownloadPathWritable(path)) return task::Ok;
    CLOUD_LOG(level::critical) << "No access permission for download path, path = " << path << " |id=" << file.id
                               << " |lsid=" << file.getlsid();
    return task::NoPermission;
}

qint64 makeFolder(const CloudFileBase& folderTask) {
    const QString path = folderTask.getlocalPath();
    qint64 code = task::Failed;
    for (int tries = 1; tries <= MostTries && code == task::Failed; ++tries) {
        if (CXDir::exists(path))
            code = task::Ok;  // a file below it may have made it
        else if (CheckClass::getDiskFreeSpace(path) == 0)
            code = task::DiskFull;
        else if (CXDir::mkpath(path))
            code = task::Ok;
        if (code != task::Ok)
            CLOUD_LOG(level::info) << "make local dir fail|lsid=" << folderTask.getlsid() << "|id=" << folderTask.id
                                   << "|name=" << folderTask.getname() << "|sid=" << folderTask.getsid()
                                   << "|path=" << path << "|err=" << code << "|GetLastError=" << lastSystemError();
    }
    return code;
}

void keepPlace(TaskStore& store, const QSharedPointer<CloudFile>& file, const DownloadInProgress& download) {
    // What a person has written since is open already. This comes beside it, unless it's the same.
    if (const int mode = file->openMode; mode < 0) file->openMode = download.wasThere() ? 0 : -mode;
    same::noteStamp(*file, download.placedStamp());
    store.rows().later({{file, {CloudDiskDb::localStamp}}});
    store.modify(file->getlsid(), CloudDiskDb::localPath, download.placedPath(), true, false);
}
