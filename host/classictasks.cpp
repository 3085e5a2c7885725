#include "host/classictasks.h"

#include "account/accountmanager.h"
#include "base/records/notify.h"
#include "base/text/convert.h"
#include "cache/cloudcache.h"
#include "cache/taskkeys.h"
#include "facade/icloud.h"

using Task = TaskKeeper::Task;

static CloudCache& tree() { return *CloudCache::instance(); }

static QDateTime loadedAt;  // when this program has read the lists

void ClassicTasks::load() {
    loadedAt = localTime();
    ICloud::h5SetCurrentUserId(AccountManager::instance()->getCurrentUserID());
    QVector<int> unused;
    tree().refreshAccount(unused);
    classictasks::holdBack();
    tree().entries().load(classictasks::user());
}

void classictasks::holdBack() { tree().entries().book().shut(cloudcore::Gate::Loading); }

void ClassicTasks::goOn() { classictasks::goOn(); }

// Lets the transfers run. Without any transfers it doesn't create ICloud, which would start many threads.
void classictasks::goOn() {
    if (areAny()) ICloud::instance();
    tree().entries().book().open(cloudcore::Gate::Loading);
}

bool classictasks::areAny() {
    return !tree().entries().book().all().isEmpty() || !tree().finishList(user()).isEmpty() || !hasFoundAll();
}

bool classictasks::isSearching() { return ICloud::searchOf(user()) == ICloud::Search::GoesOn; }
bool classictasks::hasFoundAll() { return ICloud::searchOf(user()) == ICloud::Search::Over; }
QString classictasks::latestSearch() { return tree().latestOpenRequest(user()); }

bool classictasks::hasGivenWay(const Task& task) {
    const bool isClassic = task->realDownloadId != -1;
    return isClassic && !task::isOver(task->status) && !ClassicTasks().has(task);
}

int classictasks::user() {
    return tree().find(tree().rootId(), AccountManager::instance()->getCurrentAccount(), false);
}

bool ClassicTasks::has(const Task& task) const { return tree().isCache(task->id) && tree().at(task->id) == task; }

QVector<Task> ClassicTasks::downloadsOf(const QString& id) const { return tree().entries().downloadsOf(id); }

QVector<Task> ClassicTasks::askedFor() const {
    return tree().entries().book().all() + tree().at(tree().finishList(classictasks::user())).toVector();
}

QVector<Task> classictasks::uploadsOf(const QString& path) {
    return filtered(ClassicTasks().askedFor(), [&path](const Task& task) {
        const QString local = task->getlocalPath();
        return task->operType == OperUpload && (local == path || local.startsWith(path + '/'));
    });
}

QVector<Task> classictasks::downloadsOf(const QString& id, const QString& folder, same::FolderNames& names) {
    QHash<int, bool> isOfIt;  // results of liesInIt(), so that a folder with many files is looked up once
    const std::function<bool(int)> liesInIt = [&](int node) {
        const Task there = isOfIt.contains(node) ? nullptr : tree().at(node);
        if (there) isOfIt[node] = there->getsid() == id || liesInIt(there->pid);
        return isOfIt.value(node);
    };
    return filtered(ClassicTasks().askedFor(), [&](const Task& task) {
        return task->operType == OperDownload && names.areSameFolder(task->getdownRootDir(), folder) &&
               (task->getsid() == id || liesInIt(task->realDownloadId));
    });
}

void ClassicTasks::order(const QString& verb, const QVector<Task>& tasks) {
    const bool isClear = verb == "clear";
    QVector<int> ids;
    for (const Task& task : tasks)
        if (task::isOver(task->status) == isClear || (isClear && hasFailed(task))) ids << task->id;
    if (ids.isEmpty()) return;
    ICloud& facade = *ICloud::instance();
    if (verb == "pause") facade.pause(ids);
    if (verb == "start") facade.start(ids), goOn();
    if (verb == "stop" || isClear) facade.stop(ids);
}

bool ClassicTasks::isAtWork(const Task& task) const { return tree().entries().book().hasRun(task->getlsid()); }

// Carries out "pause", "start" or "stop" for all transfers. Unlike order(), this also applies to files for which
// a request is still making tasks.
void classictasks::orderAll(const QString& verb) {
    if (!areAny()) return;
    ICloud& facade = *ICloud::instance();
    for (const int list : {1, 2}) {
        if (verb == "pause") facade.pauseAll(list);
        if (verb == "start") facade.startAll(list);
        if (verb == "stop") facade.stopAll(list, {});
    }
    if (verb == "start") goOn();
}

// ---- Lists

QString classictasks::progress(bool ofUploads) {
    qint64 size = 0, done = 0;
    const auto add = [&](const CloudFileBase& task, qint64 transferred) {
        if ((task.operType == OperUpload) != ofUploads) return;
        size += task.size;
        done += transferred;
    };
    for (const Task& task : tree().entries().book().all()) add(*task, task->currentSize);
    for (const int id : tree().finishList(user())) {  // the newest first
        const Task task = tree().at(id);
        if (!task) continue;                             // taken off the list just now
        if (task->gettaskStartTime() < loadedAt) break;  // of a finished task, this is the time of its end
        add(*task, task->size);
    }
    return QString::number(done * 100 / qMax(size, 1LL)) + '%';
}

// The object that page() is waiting for. ICloud answers with an event on the same thread, and hear() fills the object.
static thread_local QJsonObject* awaited = nullptr;

QJsonObject classictasks::page(int list, int rows) {
    QJsonObject page;
    QJsonValue unused;
    awaited = &page;
    ICloud::instance()->h5transferListEx(user(), list, 1, rows, unused, 0, {}, 0);
    awaited = nullptr;
    return page;
}

void classictasks::hear(const H5ResponseGeneral& answer) {
    if (awaited) *awaited = answer.data.toObject();
}
