#include "taskfacts.h"

#include <algorithm>

#include "cache/clouddiskcache.h"
#include "net/businesstype.h"
#include "transfer/uploadsource.h"

TaskRows::Due putFacts(const CloudFileBasePtr& task, const TaskFacts& facts) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const QString lsid = task->getlsid();
    TaskRows::Due row{cache.at(lsid), {}};
    if (!row.task) return row;
    for (const auto& [field, value] : facts)
        if (cache.modify(lsid, field, value, false, false) == 0) row.fields.append(field);
    return row;
}

void keepFacts(const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write) {
    const TaskRows::Due row = putFacts(task, facts);
    if (!row.task) return;
    TaskRows& rows = CloudDiskCache::instance()->rows();
    write == RowWrite::AtOnce ? rows.now({row}) : rows.later({row});
}

void keepUnheard(const QSharedPointer<CloudFile>& file, const CloudFile& asked) {
    if (asked.getHASH().isEmpty() || !file->getsid().isEmpty()) return;
    file->setlocalStamp(asked.getlocalStamp());
    keepFacts(file, {{CloudDiskDb::HASH, asked.getHASH()}});
    CloudDiskCache::instance()->rows().later({{file, {CloudDiskDb::localStamp}}});
}

void keepAnnounced(const QHash<QString, QString>& hashes) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    QVector<CloudFileBasePtr> noted;
    for (auto hash = hashes.begin(); hash != hashes.end(); ++hash) {
        const auto file = cache.at(hash.key()).dynamicCast<CloudFile>();
        if (!file || !file->getsid().isEmpty()) continue;
        if (isSharedSpace(file->businessType) || isBelowOwnFolder(*file)) continue;  // not looked for, or easily known
        keepUploadSource(*file, fileStamp(file->getlocalPath()));
        TaskRows::Due row = putFacts(file, {{CloudDiskDb::HASH, hash.value()}});
        cache.rows().note(file, row.fields + QVector<int>{CloudDiskDb::localStamp});
        noted.append(file);
    }
    if (!noted.isEmpty()) cache.rows().nowNoted(noted);
}

bool mayBeUnheard(const CloudFile& file, const FileStamp& now) {
    if (!file.getsid().isEmpty()) return false;
    if (!file.getHASH().isEmpty()) return !isUploadSource(file, now);
    constexpr qint64 NsInMs = 1'000'000;
    const QDateTime made = file.gettaskStartTime();
    return file.size != now.size || (made.isValid() && now.modifiedNs / NsInMs > made.toMSecsSinceEpoch());
}

bool isBelowOwnFolder(const CloudFileBase& task) {
    const auto parent = CloudDiskCache::instance()->getCloudFolderByLsid(task.getplsid());
    return parent && parent->operType == OperUpload && parent->getsid() == task.getpsid();
}

bool isOfOtherUpload(const QString& sid, const CloudFileBase& task) {
    const TaskBook::Tasks all = CloudDiskCache::instance()->book().all();
    return std::any_of(all.begin(), all.end(), [&](const CloudFileBasePtr& other) {
        return other->operType == OperUpload && other->getsid() == sid && other->getlocalPath() != task.getlocalPath();
    });
}
