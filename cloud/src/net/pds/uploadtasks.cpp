#include "net/pds/uploadtasks.h"

#include "base/async/guarded.h"

static Guarded<QSharedPointer<UploadTasks>>& place() {
    // Never destroyed: a transfer may still run when the process ends and static objects are destroyed.
    static auto& tasks = *new Guarded<QSharedPointer<UploadTasks>>(QSharedPointer<UploadTasks>::create());
    return tasks;
}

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
QStringList UploadTasks::announcing(const QHash<QString, AnnouncedUpload>&) { return {}; }

void UploadTasks::install(QSharedPointer<UploadTasks> tasks) {
    place().set(tasks ? tasks : QSharedPointer<UploadTasks>::create());
}

QSharedPointer<UploadTasks> UploadTasks::installed() { return place().get(); }
