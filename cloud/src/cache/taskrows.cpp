#include "cache/taskrows.h"

#include "cache/clouddiskcache.h"

void TaskRows::later(const QVector<Due>& due) {
    for (const Due& row : due) CloudDiskDb::instance()->storeLater(row.task, row.fields);
}

void TaskRows::now(const QVector<Due>& due) {
    for (const Due& row : due) CloudDiskDb::instance()->store(*row.task, row.fields);
}

void TaskRows::addLater(const QVector<CloudFileBasePtr>& tasks) {
    if (tasks.isEmpty()) return;
    CloudDiskDb::instance()->addTask([this, tasks] {
        for (const CloudFileBasePtr& task : tasks) addNow(task);
    });
}

bool TaskRows::addNow(const CloudFileBasePtr& task) {
    const int id = CloudDiskDb::instance()->add(task);
    if (id == -1) return false;
    task->id = id;
    CloudDiskCache::instance()->forgetDelRecord(id);  // the number may have belonged to a deleted task
    CloudDiskCache::instance()->book().hasRow(task->getlsid(), id);
    return true;
}

void TaskRows::removeLater(const QVector<QString>& lsids) {
    if (lsids.isEmpty()) return;
    CloudDiskDb::instance()->addTask([lsids] {
        for (const QString& lsid : lsids) CloudDiskDb::instance()->del(lsid);
    });
}

void TaskRows::removeNow(const QVector<int>& ids) {
    for (int id : ids) CloudDiskDb::instance()->del(id);
}

void TaskRows::flush() { CloudDiskDb::instance()->writeQueued(); }
