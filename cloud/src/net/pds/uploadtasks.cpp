#include "net/pds/uploadtasks.h"

#include <QMutex>

namespace {
struct Installed {
    QMutex mutex;
    QSharedPointer<UploadTasks> tasks = QSharedPointer<UploadTasks>::create();
};
Installed& place() {
    static auto* installed = new Installed;
    return *installed;
}
}  // namespace

void UploadTasks::created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts) {
    file->setsid(facts.fileId);
    if (!facts.fileName.isEmpty()) file->setname(facts.fileName);
    file->settaskId(facts.uploadId);
    file->settransferUrl(facts.uploadUrl);
    file->setTransferUrlFromBatchCreateItf(!facts.uploadUrl.isEmpty());
    if (!facts.thumbnailUrl.isEmpty()) file->setthumbnailUrl(facts.thumbnailUrl);
    file->setHASH(facts.contentHash);
    file->setlocalupdateTime(facts.localUpdateTime);
    file->error = 0;
    if (!facts.complete) return;
    file->status = Finished;
    file->status2 = RapidUpload;
    file->currentSize = file->size.loadAcquire();
}

void UploadTasks::hashing(const QString&, bool) {}

void UploadTasks::install(QSharedPointer<UploadTasks> tasks) {
    QMutexLocker lock(&place().mutex);
    place().tasks = tasks ? tasks : QSharedPointer<UploadTasks>::create();
}

QSharedPointer<UploadTasks> UploadTasks::installed() {
    QMutexLocker lock(&place().mutex);
    return place().tasks;
}
