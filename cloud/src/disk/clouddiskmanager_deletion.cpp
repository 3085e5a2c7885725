#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"

qint64 CloudDiskManager::deleteUploadTask(int id, bool markFailure, bool deleteRecord) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const QSharedPointer<CloudFile> file = cache.getCloudFileById(id);
    if (!file) {
        CLOUD_LOG(level::critical) << ", id = " << id << ", parameter inputed is error.";
        return net::Success;  // it is gone
    }
    const QString taskId = file->gettaskId();
    if (!taskId.isEmpty()) {
        qint64 code;
        const auto client = personalNet(accountOf(file), code);
        if (client) code = client->delUploadtask(taskId);
        if (!markFailure) return code;
        if (code != net::Success) {
            CLOUD_LOG(level::critical) << ", name = " << file->getname() << ", err = " << code
                                       << ", task uploaded was deleted failure.";
            cache.modify(file->getlsid(), CloudDiskDb::status, STATUS_UP_PAUSE, true, false);
            cache.modify(file->getlsid(), CloudDiskDb::error, 1, true, false);
            return code;
        }
    }
    if (deleteRecord) cache.deleteDB(file->getlsid());
    return net::Success;
}

qint64 CloudDiskManager::deleteUploadTaskEx(int id, int, bool, bool deleteRecord) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const QSharedPointer<CloudFile> file = cache.getCloudFileById(id);
    if (!file) return net::Success;
    const QString taskId = file->gettaskId();
    qint64 code;
    const auto client = taskId.isEmpty() ? QSharedPointer<CloudNet>() : personalNet(accountOf(file), code);
    if (client) client->delUploadtask(taskId);
    if (deleteRecord) cache.deleteDB(file->getlsid());
    return net::Success;
}
