#include "host/mountedtasks.h"

#include <QSet>

#include "account/accountmanager.h"
#include "mount/cloudmountcache.h"

using mountedtasks::Task;

static CloudMountCache& drive() {
    return *CloudMountCache::instance();
}
static QVector<Task> all() {
    return drive().book().roots(Direction::Up) + drive().book().roots(Direction::Down);
}

void mountedtasks::load() {
    const AccountManager& accounts = *AccountManager::instance();
    drive().refreshAccount(accounts.getCurrentUserID(), accounts.getCurrentAccount());
}

Task mountedtasks::at(const QString& lsid) {
    return drive().at(lsid);
}

QVector<Task> mountedtasks::askedFor() {
    QVector<Task> tasks = all();
    const auto isBelow = [](const Task& task) { return at(task->getplsid()); };
    tasks.erase(std::remove_if(tasks.begin(), tasks.end(), isBelow), tasks.end());
    return tasks;
}

QVector<Task> mountedtasks::withBelow(const Task& task) {
    QVector<Task> found{task};
    if (task->nodeType != NodeFolder) return found;
    QSet<QString> folders{task->getlsid()};
    for (const Task& other : all()) {  // a folder comes before what lies in it
        if (!folders.contains(other->getplsid())) continue;
        found << other;
        if (other->nodeType == NodeFolder) folders << other->getlsid();
    }
    return found;
}
