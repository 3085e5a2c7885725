#include "disk/taskfacts.h"

#include <QFileInfo>
#include <algorithm>

#include "cache/sameness.h"
#include "disk/formerversion.h"
#include "net/serviceclock.h"
#include "platform/filetruth.h"

TaskRows::Due putFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts) {
    TaskRows::Due row{store.at(task->getlsid()), {}};
    if (!row.task) return row;
    for (const auto& [field, value] : facts)
        if (store.put(*row.task, field, value) != TaskStore::Put::Refused) row.fields.append(field);
    return row;
}

void keepFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write) {
    const TaskRows::Due row = putFacts(store, task, facts);
    if (!row.task) return;
    if (write == RowWrite::Later) return store.rows().later({row});
    store.rows().note({row});
    store.rows().nowNoted({row.task});  // shares a transaction with writes of other threads
}

void queueFolderAbove(TaskStore& store, const CloudFileBasePtr& task) {
    const CloudFileBasePtr folder = store.at(task->getplsid());
    if (!folder) return;
    if (folder->operType == OperUpload && folder->getsid() == task->getpsid()) {
        store.book().folderIsGone(folder->getlsid(), folder->getsid());
        // On the disk, goOn() leaves out a paused folder. On the mounted drive, a pause only applies to files, so the
        // folder is made again.
        store.book().goOn({folder->getlsid()});
    }
    keepFacts(store, task, {{CloudDiskDb::psid, QString()}});  // without a psid, the upload waits for the folder
}

// Looks at up to ten unfinished files below the folder. Returns whether all of them still have the size and date of
// their request.
static bool hasItsFiles(TaskStore& store, const CloudFileBase& folder) {
    constexpr int Some = 10;
    int total = 0;
    const TaskBook::Keys files = store.book().page(folder.getlsid(), 0, Some, total);
    return std::all_of(files.begin(), files.end(), [&store](const QString& lsid) {
        const auto file = store.at(lsid).dynamicCast<CloudFile>();
        return !file || same::mayBeUnwritten(*file, fileStamp(file->getlocalPath()));
    });
}

void noteFolder(TaskStore& store, CloudFile& upload, bool isAsRequested) {
    // If the file has changed since its request, another memory card may have this path now. So don't store its id.
    const bool isOnCard = !keepsFileNumbers(QFileInfo(upload.getlocalPath()).path());
    if (isOnCard && !isAsRequested) return;
    same::noteFolder(upload);
    CloudFileBasePtr folder = store.at(upload.getplsid());
    if (!folder || folder->operType != OperUpload || same::isFolderNoted(*folder)) return;
    // Another card can have a file of the same name, size and date. So look at other files of the folder, too.
    if (isOnCard && !(same::hasSameFolder(upload) && hasItsFiles(store, *folder))) return;
    for (; folder && folder->operType == OperUpload && !same::isFolderNoted(*folder);
         folder = store.at(folder->getplsid())) {
        same::noteFolder(*folder);
        if (!same::isFolderNoted(*folder)) return;  // unknown here, so also for the folders above
        store.rows().now({{folder, {CloudDiskDb::localStamp}}});
    }
}

bool isOfOtherFolder(const TaskStore& store, const CloudFile& upload, const FileStamp& now) {
    if (same::isOfOtherFolder(upload, now)) return true;
    if (!now.exists() || same::mayBeUnwritten(upload, now)) return false;
    CloudFileBasePtr folder = store.at(upload.getplsid());
    while (folder && !same::isFolderNoted(*folder)) folder = store.at(folder->getplsid());
    return folder && !same::isOtherFolder(upload, *folder) && same::hasOtherCard(*folder);
}

QStringList keepAnnounced(TaskStore& store, const QHash<QString, AnnouncedUpload>& uploads) {
    QStringList changed;
    QVector<CloudFileBasePtr> noted;
    for (auto upload = uploads.begin(); upload != uploads.end(); ++upload) {
        const auto file = store.at(upload.key()).dynamicCast<CloudFile>();
        // If the task has a sid, the upload replaces this file at the service. Then keep the hash of the file's old
        // content, which shows whether somebody else has changed the file there.
        if (!file || !file->getsid().isEmpty()) continue;
        if (hasChangedSinceRequest(*file, upload->source)) {
            changed.append(upload.key());
            continue;
        }
        same::noteStamp(*file, upload->source);
        // askedAt is the time of the first request for this content. The file from that request may appear late at the
        // service, and a search recognises it by this time.
        const bool isFirst = file->askedAt == 0 || file->getHASH() != upload->contentHash;
        if (isFirst) file->askedAt = ServiceClock::instance().now();
        file->setHASH(upload->contentHash);
        QVector<int> fields{CloudDiskDb::HASH, CloudDiskDb::localStamp, CloudDiskDb::askedAt};
        if (!upload->md5.isEmpty()) {
            file->setMD5(upload->md5);
            fields.append(CloudDiskDb::MD5);
        }
        // Set it now and not only after the answer: if it is empty, the upload counts as begun before a restart.
        file->setcontentHash(announcedDigest(*file, file->businessType));
        store.rows().note({{file, fields}});
        noted.append(file);
    }
    if (!noted.isEmpty()) store.rows().nowNoted(noted);
    return changed;
}

void forgetAnnounced(TaskStore& store, const CloudFileBasePtr& task) {
    if (task->getsid().isEmpty()) keepFacts(store, task, {{CloudDiskDb::HASH, QString()}});
}

bool hasChangedSinceRequest(const CloudFile& file, const FileStamp& now) {
    return !file.getHASH().isEmpty() && !same::isStampOf(file, now);
}

bool isOfOtherUpload(TaskStore& store, const QString& sid, const CloudFileBase& task) {
    const TaskBook::Tasks all = store.book().all();
    return std::any_of(all.begin(), all.end(), [&](const CloudFileBasePtr& other) {
        return other->operType == OperUpload && other->getsid() == sid && other->getlsid() != task.getlsid();
    });
}
