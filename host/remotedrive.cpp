#include "host/remotedrive.h"

#include <QSet>
#include <QUuid>

#include "account/accountmanager.h"
#include "facade/iclouddisk.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "net/resultcodes.h"

static QStringList namesIn(const QString& path) { return path.split('/', Qt::SkipEmptyParts); }

static RemoteDrive::Item named(const QString& name, const QVector<RemoteDrive::Item>& items) {
    for (const RemoteDrive::Item& item : items)
        if (item->getname() == name) return item;
    return {};
}

RemoteDrive::Item RemoteDrive::child(const Item& folder, const QString& name) const {
    return named(name, list(folder));
}

// Lists all pages or throws a Failure. If an entry were missing, a download of everything would lack a file, and
// nobody would notice.
//
// When somebody adds or deletes entries meanwhile, the entries behind them move to another page and would be listed
// twice or never. The total number shows that only if it changes, so each page also repeats entries of the page before.
// If something has moved, this asks for all pages again, but no more than twice.
QVector<RemoteDrive::Item> RemoteDrive::listInPages(const Item& folder, int pageSize, const Page& tell) {
    CloudRange range;
    range.toPage = 0;
    QVector<Item> items;
    QSet<QString> ids;
    int triesLeft = 3;
    for (int total = 1, before = 1; range.end() < total;) {
        if (isInterrupted()) require(net::StopRequested, folder->getname());
        const int reached = range.end();
        range.turn(pageSize);
        const QVector<Item> page = tell(range, total);
        int known = 0;
        for (const Item& item : page) {
            if (ids.contains(item->getsid())) {
                ++known;
                continue;
            }
            ids.insert(item->getsid());
            items += item;
        }
        const bool hasMoved = reached > 0 && (total != before || known != reached - range.begin() + 1);
        before = total;
        if (hasMoved && --triesLeft > 0) {
            items.clear();
            ids.clear();
            range.toPage = 0;
            continue;
        }
        if (page.isEmpty() && range.begin() <= total) require(net::Unusable, folder->getname());
    }
    return items;
}

RemoteDrive::Item RemoteDrive::lookUp(const QString& path, Item* parent) const {
    Item item = root();
    for (const QString& name : namesIn(path)) {
        if (parent) *parent = item;
        if (!isFolder(item)) return {};
        const QString id = item->getsid();
        if (!m_seen.contains(id)) m_seen[id] = list(item);
        item = named(name, m_seen[id]);
        if (!item) break;
    }
    return item;
}

RemoteDrive::Item RemoteDrive::find(const QString& path) const {
    const Item item = lookUp(path);
    if (!item) throw Failure{Failure::General, "The cloud has no " + fullPath(path)};
    return item;
}

RemoteDrive::Item RemoteDrive::findFolder(const QString& path) const {
    const Item item = find(path);
    if (!isFolder(item)) throw Failure{Failure::General, fullPath(path) + " is a file."};
    return item;
}

QString RemoteDrive::nameAtService(const CloudFileBase& sent, const Item& folder) const {
    const QString id = sent.getsid();
    if (!m_namesOfSent.contains(id))
        for (const Item& item : list(folder)) m_namesOfSent[item->getsid()] = item->getname();
    return m_namesOfSent.value(id, sent.getname());
}

QString RemoteDrive::newBatch() { return QUuid::createUuid().toString(QUuid::Id128); }

int RemoteDrive::upload(QVector<QString>& paths, const Item& folder) const {
    QVector<QString> results;
    return ICloudDisk::instance()->h5UploadEx(folder->getsid(), AccountManager::instance()->getCurrentUserID(), paths,
                                              results, businessType, 0, {}, spaceId(), 0, newBatch(), {}, session, 0,
                                              {}, {}, 0, folder->getserverFilePath());
}

int RemoteDrive::download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const {
    return ICloudDisk::instance()->downloadEx(requests, AccountManager::instance()->getCurrentUserID(), folder,
                                              session);
}

RemoteDrive::Item RemoteDrive::makeFolders(const QString& path) const {
    Item folder = root();
    for (const QString& name : namesIn(path)) folder = makeFolder(folder, name);
    return folder;
}

QString RemoteDrive::fullPath(const QString& path) { return '/' + namesIn(path).join('/'); }

void RemoteDrive::refuseBelowItself(const Item& item, const QString& from, const QString& to) {
    const QStringList above = namesIn(from);
    if (isFolder(item) && namesIn(to).mid(0, above.size()) == above)
        throw Failure{Failure::General, QStringLiteral("%1 can't go into itself.").arg(fullPath(from))};
}

void RemoteDrive::move(const QString& from, const QString& to) const {
    Item parent = root();
    const Item item = lookUp(from, &parent);
    if (!item) throw Failure{Failure::General, "The cloud has no " + fullPath(from)};
    refuseBelowItself(item, from, to);
    Item folder = lookUp(to);
    QString name = item->getname();
    if (!folder) {
        QStringList names = namesIn(to);
        name = names.takeLast();
        folder = findFolder(names.join('/'));
    }
    const QString taken = !isFolder(folder) ? to : child(folder, name) ? to + '/' + name : QString();
    if (!taken.isEmpty()) throw Failure{Failure::General, fullPath(taken) + " is there already."};
    if (name != item->getname() && !canRename())
        throw Failure{Failure::General, "What is in this space keeps its name: " + item->getname()};
    if (folder->getsid() != parent->getsid()) moveInto(item, folder);
    // Renames by the id, not by the path: if the new folder already had something with the item's old name, the
    // service has given the item another name.
    if (name != item->getname()) rename(item, folder, name);
}

void RemoteDrive::waitForEnd(const Question& ask, const QString& about) {
    constexpr int MostUnanswered = 5;  // failed questions in a row, after which this gives up
    for (int unanswered = 0;; waitForService()) {
        qint64 result = net::Failed;
        const Progress task = ask(result);
        if (task == Progress::Ended) return require(result, about);
        unanswered = task == Progress::Running ? 0 : unanswered + 1;
        if (unanswered == MostUnanswered) throw Failure::unsure(qMax<qint64>(result, net::Failed), about);
    }
}
