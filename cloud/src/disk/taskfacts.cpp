#include "taskfacts.h"

#include "cache/clouddiskcache.h"

void keepFacts(const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const QString lsid = task->getlsid();
    TaskRows::Due row{cache.at(lsid), {}};
    if (!row.task) return;
    for (const auto& [field, value] : facts)
        if (cache.modify(lsid, field, value, false, false) == 0) row.fields.append(field);
    write == RowWrite::AtOnce ? cache.rows().now({row}) : cache.rows().later({row});
}
