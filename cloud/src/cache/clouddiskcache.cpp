/*
 * Links the tasks in memory, held by m_book, to the task table behind CloudDiskDb, and makes the
 * lsids of new tasks. Lookups by lsid are answered from memory, while storeRow() and storeAlike()
 * pass changes on to the table. The restore progress and the batch numbers of open requests lie in
 * m_state.
 */
#include "cache/clouddiskcache.h"

#include <QUuid>
#include <algorithm>
#include <chrono>

#include "cache/taskkeys.h"
#include "clouddiskcache_state.h"

template class Singleton<CloudDiskCache>;

// An lsid begins with the time. So tasks that are made together are neighbours in the indexes of the task table, and
// the database finds and writes them faster. The rest is the end of a UUID, with 70 random bits.
QString newTaskLsid() {
    constexpr int Digits = 32, DigitsOfTime = 14;
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    const qint64 microseconds = std::chrono::duration_cast<std::chrono::microseconds>(time).count();
    // Without the padding, times with different numbers of digits would sort wrongly as text. For
    // example, 1.7e15 microseconds have 13 hex digits, so one zero is put in front, and 18 digits
    // of the UUID fill the lsid up to 32.
    return QString::number(microseconds, 16).rightJustified(DigitsOfTime, '0') +
           QUuid::createUuid().toString(QUuid::Id128).right(Digits - DigitsOfTime);
}

CloudDiskCache::CloudDiskCache() : TaskStore(TaskBook::Shape::Tree), m_state(std::make_unique<State>()) {}
CloudDiskCache::~CloudDiskCache() = default;

QSharedPointer<CloudFile> CloudDiskCache::getCloudFileByLsid(const QString& lsid) const {
    return at(lsid).dynamicCast<CloudFile>();
}
QSharedPointer<CloudFolder> CloudDiskCache::getCloudFolderByLsid(const QString& lsid) const {
    return at(lsid).dynamicCast<CloudFolder>();
}

void CloudDiskCache::clearAll() {
    // exchange() lets keepUnwritten() run once for each load, and before the book is emptied.
    // refreshAccount() sets isLoaded again after it has filled the book.
    if (m_state->isLoaded.exchange(false)) keepUnwritten();
    m_book.clear();
}

void CloudDiskCache::keepRequested(const QVector<CloudFileBasePtr>& tasks) {
    m_rows.addForGood(tasks);
    QVector<int> lost;
    for (const FilePtr& task : tasks) {
        // A task keeps its new row if it is over or still in the book. Otherwise it was removed
        // meanwhile, so its row must go too, and the id -1 says that it has none.
        if (task->id == -1 || task::isOver(task->status) || at(task->getlsid())) continue;
        lost.append(task->id);
        task->id = -1;
    }
    m_rows.removeNow(lost);
}

bool CloudDiskCache::isRestoring() const { return m_state->restoring; }
int CloudDiskCache::restoreProgress() const { return m_state->restoreProgress; }
void CloudDiskCache::setRestoreProgress(int value) { m_state->restoreProgress = std::clamp(value, 0, 100); }

// ---- the task table ----

bool CloudDiskCache::storeRow(const CloudFileBase& task, const QVector<int>& fields) {
    return CloudDiskDb::instance()->store(task, fields);
}
bool CloudDiskCache::storeAlike(const QVector<CloudFileBasePtr>& tasks, const Values& values) {
    return CloudDiskDb::instance()->modifyAll(lsidsOf(tasks), values);
}

// ---- batch numbers of requests that are still adding tasks ----

void CloudDiskCache::addUploadTaskSeqNo(const QString& seqNo) { m_state->uploadBatches->insert(seqNo); }
void CloudDiskCache::removeUploadTaskSeqNo(const QString& seqNo) { m_state->uploadBatches->remove(seqNo); }
// True until each inserted number has been removed again, so every add needs its remove, also when
// the request fails.
bool CloudDiskCache::hasUploadTaskSeqNo() const { return !m_state->uploadBatches->isEmpty(); }
void CloudDiskCache::addDownloadTaskSeqNo(const QString& seqNo) { m_state->downloadBatches->insert(seqNo); }
void CloudDiskCache::removeDownloadTaskSeqNo(const QString& seqNo) { m_state->downloadBatches->remove(seqNo); }
bool CloudDiskCache::hasDownloadTaskSeqNo() const { return !m_state->downloadBatches->isEmpty(); }
