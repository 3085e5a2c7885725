#include "host/earlierarrivals.h"

#include <QFileInfo>

using Item = RemoteDrive::Item;

// Looks at the stage (status2), too, because the task of a file that has arrived isn't always finished: see
// task::hasArrived().
void EarlierArrivals::note(const Task& folder) {
    for (const Task& task : TaskKeeper::of(folder).reasonsOf(folder))
        if (task::state(task->status) == task::State::Finished || task::hasArrived(task->status2))
            m_arrived << task->getlsid();
}

void EarlierArrivals::add(const Task& folder) {
    m_folders[folder->getlsid()] = folder;
    for (const Task& task : TaskKeeper::of(folder).reasonsOf(folder)) {
        if (RemoteDrive::isFolder(task)) m_folders[task->getlsid()] = task;
        if (!RemoteDrive::isFolder(task) && m_arrived.contains(task->getlsid())) m_files << task;
    }
}

namespace {
bool areFolders(const Item& one, const Item& other) {
    return RemoteDrive::isFolder(one) && RemoteDrive::isFolder(other);
}
bool haveSameBytes(const Item& one, const Item& other) {
    const auto digestsOf = [](const Item& item) {
        const auto file = item.dynamicCast<CloudFile>();
        QSet<QString> digests;
        if (file) digests << file->getHASH().toLower() << file->getMD5().toLower();
        digests.remove({});
        return digests;
    };
    return digestsOf(one).intersects(digestsOf(other));
}

// A folder in the cloud with what it contains. `folder` is null if it was deleted.
struct Place {
    Item folder;
    QHash<QString, Item> items;  // by id, because the service may have given them other names than the local ones

    Place() = default;
    Place(const RemoteDrive& drive, const Item& folder) : folder(folder) {
        for (const Item& item : drive.list(folder)) items[item->getsid()] = item;
    }
    Item find(const EarlierArrivals::Task& task) const {
        if (const Item found = items.value(task->getsid())) return found;
        // What was deleted and uploaded again has another id. So a folder is recognised by its name, and a file by its
        // name and content.
        const auto isLikeIt = RemoteDrive::isFolder(task) ? areFolders : haveSameBytes;
        for (const Item& item : items)
            if (item->getname() == task->getname() && isLikeIt(item, task)) return item;
        return {};
    }
};
}  // namespace

QStringList EarlierArrivals::findDeleted(const RemoteDrive& drive, const Item& target) const {
    QMap<QString, Place> places{{QString(), Place(drive, target)}};  // by the folder task's lsid; empty for `target`
    QStringList deleted;
    // Looks in the folder above first, because only its listing shows whether a folder was deleted: the service still
    // lists what lies in a deleted folder.
    const std::function<Place(const QString&)> look = [&](const QString& lsid) {
        const Task task = m_folders.value(lsid);
        const QString key = task ? lsid : QString();
        if (places.contains(key)) return places[key];
        const Place above = look(task->getplsid());
        const Item folder = above.find(task);
        if (above.folder && !folder) deleted << task->getlocalPath();
        return places[key] = folder ? Place(drive, folder) : Place();
    };
    for (const Task& file : m_files) {
        if (!QFileInfo::exists(file->getlocalPath())) continue;
        const Place place = look(file->getplsid());
        if (place.folder && !place.find(file)) deleted << file->getlocalPath();
    }
    return deleted;
}
