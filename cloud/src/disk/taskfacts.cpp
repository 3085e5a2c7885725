#include "taskfacts.h"

#include <algorithm>

#include "cache/clouddiskcache.h"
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

void forgetAnnounced(const CloudFileBasePtr& task) {
    if (task->getsid().isEmpty()) keepFacts(task, {{CloudDiskDb::HASH, QString()}});
}

bool mayBeUnheard(const CloudFile& file, const FileStamp& now) {
    const bool hasNoUpload = !file.getsid().isEmpty() && file.gettaskId().isEmpty();
    return !file.getHASH().isEmpty() && (hasNoUpload || !isUploadSource(file, now));
}

bool isOfOtherUpload(const QString& sid, const CloudFileBase& task) {
    const TaskBook::Tasks all = CloudDiskCache::instance()->book().all();
    return std::any_of(all.begin(), all.end(), [&](const CloudFileBasePtr& other) {
        return other->operType == OperUpload && other->getsid() == sid && other->getlocalPath() != task.getlocalPath();
    });
}
