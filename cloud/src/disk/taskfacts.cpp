#include "disk/taskfacts.h"

#include <algorithm>

#include "cache/sameness.h"
#include "net/serviceclock.h"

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

void noteFolder(TaskStore& store, CloudFile& upload) {
    same::noteFolder(upload);
    const CloudFileBasePtr folder = store.at(upload.getplsid());
    if (!folder || folder->operType != OperUpload || same::isFolderKnown(*folder)) return;
    same::noteFolder(*folder);
    if (same::isFolderKnown(*folder)) store.rows().now({{folder, {CloudDiskDb::localStamp}}});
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
