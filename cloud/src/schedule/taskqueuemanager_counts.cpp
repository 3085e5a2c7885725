#include <algorithm>

#include "base/limits.h"
#include "cache/clouddiskcache.h"
#include "cache/taskstatus.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"

namespace {

int speedOf(Direction direction) {
    qint64 sum = 0;
    for (const auto& task : CloudDiskCache::instance()->book().inWork(direction)) sum += task->speed;
    return int(std::min<qint64>(sum, std::numeric_limits<int>::max()));
}

}  // namespace

bool TaskQueueManager::isLimitedTask(const QSharedPointer<CloudFileBase>& task) {
    return task && task->size > limits::LargestSmallFile;
}

int TaskQueueManager::totalUploadSpeed() const { return speedOf(Direction::Up); }
int TaskQueueManager::totalDownloadSpeed() const { return speedOf(Direction::Down); }

void TaskQueueManager::setUploadPoolLimit(bool fast, int n) {
    Turns::Places places = m_uploads.places();
    (fast ? places.small : places.large) = std::max(n, 1);
    m_uploads.setPlaces(places);
}
void TaskQueueManager::setDownloadPoolLimit(bool fast, int n) {
    if (n <= 0) return;
    Turns::Places places = m_downloads.places();
    (fast ? places.small : places.large) = std::min(n, MostLargeDownloads);
    m_downloads.setPlaces(places);
}

QString TaskQueueManager::describeUploadPool(bool fast, int maxItems) const {
    QString text = QString("pool=%1 limit=%2 waiting=%3 running=%4")
                       .arg(fast ? "fast" : "normal")
                       .arg(uploadPoolSize(fast))
                       .arg(uploadPoolWaiting(fast))
                       .arg(uploadPoolRunning(fast));
    int number = 0;
    for (const QString& key : m_uploads.inWork()) {
        const FilePtr task = CloudDiskCache::instance()->at(key);
        if (!task || isLimitedTask(task) == fast || number >= maxItems) continue;
        text += QString("|running[%1]{lsid=%2,name=").arg(number++).arg(key) + task->getname() +
                QString(",status=%1,status2=%2,size=%3,current=%4,error=%5}")
                    .arg(task->status)
                    .arg(task->status2)
                    .arg(task->size)
                    .arg(task->currentSize)
                    .arg(task->error);
    }
    return text;
}

QString TaskQueueManager::firstUploadPoolTaskKey() const {
    for (const QString& key : m_uploads.inWork())
        if (const FilePtr task = CloudDiskCache::instance()->at(key)) return TaskProcessThread::uploadRootKey(task);
    return {};
}

QString TaskQueueManager::oldestQueuedUploadRoot() const {
    const TaskBook& book = CloudDiskCache::instance()->book();
    for (const FilePtr& root : book.listed(Direction::Up)) {  // the oldest first
        const QString key = root->getlsid();
        const bool isFile = root->nodeType == NodeFile;
        if (isFile ? root->status == STATUS_UP_WAIT && m_uploads.contains(key) : book.sumsBelow(key).waiting > 0)
            return key;
    }
    return {};
}
