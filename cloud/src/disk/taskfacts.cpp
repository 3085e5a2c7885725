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

void keepUnheard(const QSharedPointer<CloudFile>& file, const CloudFile& asked) {
    if (asked.getHASH().isEmpty() || !file->getsid().isEmpty()) return;
    file->setlocalStamp(asked.getlocalStamp());
    keepFacts(file, {{CloudDiskDb::HASH, asked.getHASH()}});
    CloudDiskCache::instance()->rows().later({{file, {CloudDiskDb::localStamp}}});
}

bool mayBeUnheard(const CloudFile& file, const FileStamp& now) {
    if (!file.getsid().isEmpty()) return false;
    return file.getHASH().isEmpty() ? file.size == 0 && now.size > 0 : !isUploadSource(file, now);
}

bool isOfOtherUpload(const QString& sid, const CloudFileBase& task) {
    const TaskBook::Tasks all = CloudDiskCache::instance()->book().all();
    return std::any_of(all.begin(), all.end(), [&](const CloudFileBasePtr& other) {
        return other->operType == OperUpload && other->getsid() == sid && other->getlocalPath() != task.getlocalPath();
    });
}
