#include "host/disktasks.h"

#include <QFileInfo>
#include <QMap>
#include <QThread>
#include <algorithm>

#include "account/accountmanager.h"
#include "base/files/uploadable.h"
#include "cache/cache.h"
#include "facade/iclouddisk.h"
#include "host/login.h"
#include "host/tasklist.h"
#include "mount/cloudmountcache.h"

namespace {
using Task = TaskKeeper::Task;

ICloudDisk& disk() { return *ICloudDisk::instance(); }
CloudMountCache& drive() { return *CloudMountCache::instance(); }

template <class Key>
using Lists = QMap<int, QVector<Key>>;  // keys of tasks, by the transfer list that shows them (cloudcore::ListType)

// Commands for ICloudDisk have to name the list that shows the task. So this adds the task's key under its list.
// "clear" takes only ended and failed tasks off the lists.
template <class Key>
void add(const Task& task, const Key& key, bool isClear, Lists<Key>& lists) {
    const bool isOver = !TaskKeeper::isLeft(task), hasFailed = TaskKeeper::hasFailed(task);
    if (isClear ? hasFailed : !isOver) lists[tasklist::kindOf(task)] << key;
    // When a failed folder is stopped, it may move to the list of finished transfers. So this removes it there, too.
    if (isClear && (isOver || hasFailed)) lists[cloudcore::FinishedList] << key;
}

template <class Key>
void obey(const QString& verb, const Lists<Key>& lists, bool isOfMounted) {
    for (auto list = lists.cbegin(); list != lists.cend(); ++list) {
        if (verb == "pause") disk().pause(list.value(), list.key(), isOfMounted);
        if (verb == "start") disk().start(list.value(), list.key(), isOfMounted);
        if (verb == "stop" || verb == "clear") disk().stop(list.value(), list.key(), isOfMounted);
    }
}
}  // namespace

static void scanLater(TaskStore& store, const Task& folder) {
    if (folder->nodeType == NodeFolder && !task::isOver(folder->status))
        store.modify(folder->getlsid(), CloudDiskDb::scanFinished, SCAN_DUE, true, true);
}

// ---- The disk

void DiskTasks::load() { disk().refreshAccountId(currentAccount()); }
void DiskTasks::goOn() { disk().loadTask(); }

QVector<Task> DiskTasks::askedFor() const {
    return cache().book().listed(cloudcore::Direction::Up) + cache().book().listed(cloudcore::Direction::Down);
}

QVector<Task> DiskTasks::downloadsOf(const QString& id) const { return cache().downloadsOf(id); }

QVector<Task> DiskTasks::reasonsOf(const Task& task) const { return cache().book().below(task->getlsid(), true); }

Task DiskTasks::above(const Task& task) const { return cache().at(task->getplsid()); }
void DiskTasks::scanLater(const Task& folder) const { ::scanLater(cache(), folder); }
bool DiskTasks::isAtWork(const Task& task) const { return cache().book().hasRun(task->getlsid()); }

void DiskTasks::order(const QString& verb, const QVector<Task>& tasks) {
    Lists<QString> lists;
    for (const Task& task : tasks) add(task, task->getlsid(), verb == "clear", lists);
    obey(verb, lists, false);
}

// ---- The mounted drive

void MountedTasks::load() { disk().refreshAccountId(currentAccount()); }
void MountedTasks::goOn() { disk().refreshMountedDrive(currentAccount()); }

QVector<Task> MountedTasks::askedFor() const {
    return drive().book().tops(cloudcore::Direction::Up) + drive().book().tops(cloudcore::Direction::Down);
}

Task MountedTasks::above(const Task& task) const { return drive().at(task->getplsid()); }
void MountedTasks::scanLater(const Task& folder) const { ::scanLater(drive(), folder); }
bool MountedTasks::isAtWork(const Task& task) const { return drive().book().hasRun(task->getlsid()); }

// Looks for the lsid, not the record, because a task that was loaded again has a new record.
bool MountedTasks::has(const Task& task) const { return !drive().at(task->getlsid()).isNull(); }

QVector<Task> MountedTasks::downloadsOf(const QString& id) const { return drive().downloadsOf(id); }

QVector<Task> MountedTasks::partsOf(const Task& task) const {
    return QVector<Task>{task} + drive().book().below(task->getlsid(), true);
}

// On the mounted drive, a folder's task doesn't have the folder's size, and tasks of files in it may be gone already.
// So this adds up the sizes of the local files.
qint64 MountedTasks::sizeOf(const Task& task) const {
    if (task->nodeType != NodeFolder) return task->size;
    qint64 size = 0;
    const auto add = [&size](const QString& file) { return size += QFileInfo(file).size(), true; };
    forEachUploadable(task->getlocalPath(), add, Links::Followed);
    return size;
}

// The façade needs the row id of each task. A task that a scan has just found gets its row a moment later, so this
// first waits for that.
void MountedTasks::order(const QString& verb, const QVector<Task>& tasks) {
    const auto hasNoNumber = [this](const Task& task) { return task->id == -1 && has(task); };
    for (int waits = 0; waits < 100 && std::any_of(tasks.begin(), tasks.end(), hasNoNumber); ++waits)
        QThread::msleep(30);
    Lists<int> lists;
    for (const Task& task : tasks)
        for (const Task& part : partsOf(task)) add(part, int(part->id), verb == "clear", lists);
    obey(verb, lists, true);
}

// ---- The disk and the mounted drive together

void disktasks::orderAll(const QString& verb) {
    for (const int list : {cloudcore::UploadList, cloudcore::DownloadList}) {
        if (verb == "pause") disk().pauseAll(list);
        if (verb == "start") disk().startAll(list);
    }
    if (verb != "stop") return;
    // Don't call ICloudDisk::stopAll(): it may wait for a service that doesn't answer. Instead, closeEra() keeps
    // running requests from adding tasks, and then all existing tasks are stopped.
    for (const cloudcore::Direction direction : {cloudcore::Direction::Up, cloudcore::Direction::Down}) {
        cache().book().closeEra(direction);
        drive().book().closeEra(direction);
    }
    DiskTasks().order(verb, DiskTasks().askedFor());
    MountedTasks().order(verb, MountedTasks().askedFor());
}

bool disktasks::isObeying() { return ICloudDisk::m_asyncTransferOpInProgress > 0; }
