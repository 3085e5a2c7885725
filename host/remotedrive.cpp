#include "host/remotedrive.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>

#include "host/failure.h"
#include "host/interruption.h"
#include "net/classic/cloudnet.h"
#include "net/cloudnetfactory.h"

namespace {
constexpr char RootId[] = "/";
constexpr int TaskPauseMs = 200;
constexpr int MostUnanswered = 5;  // questions after a task, which goes on meanwhile

QStringList namesIn(const QString& path) {
    return path.split('/', Qt::SkipEmptyParts);
}

RemoteDrive::Item root() {
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setsid(RootId);
    folder->setname("/");
    return folder;
}
}  // namespace

bool RemoteDrive::isRoot(const Item& item) {
    return item->getsid() == RootId;
}

QSharedPointer<CloudNetPDSBase> RemoteDrive::client() const {
    const auto client = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!client) throw Failure{Failure::LoginRefused, "The service no longer accepts the login."};
    return client;
}

// ---- Looking

QVector<RemoteDrive::Item> RemoteDrive::page(const Item& folder, QString& cursor) const {
    CloudContentReqBase request;
    request.catalogID = folder->getsid();
    request.range.setPageCursor(cursor);
    QVector<Item> items;
    const qint64 code = client()->batchGetDownloadUrl(request, items, cursor);
    if (code != CloudNetPDSBase::MorePages) {
        require(code, folder->getname());
        cursor.clear();
    }
    return items;
}

RemoteDrive::Item RemoteDrive::child(const Item& folder, const QString& name) const {
    QString cursor;
    do {
        for (const Item& item : page(folder, cursor))
            if (item->getname() == name) return item;
    } while (!cursor.isEmpty());
    return {};
}

QVector<RemoteDrive::Item> RemoteDrive::list(const Item& folder) const {
    QVector<Item> items;
    QString cursor;
    do {
        if (isInterrupted()) require(net::StopRequested, folder->getname());
        items += page(folder, cursor);
    } while (!cursor.isEmpty());
    std::sort(items.begin(), items.end(), [](const Item& a, const Item& b) {
        return isFolder(a) != isFolder(b) ? isFolder(a) : a->getname() < b->getname();
    });
    return items;
}

RemoteDrive::Item RemoteDrive::lookUp(const QString& path) const {
    Item item = root();
    for (const QString& name : namesIn(path)) {
        item = isFolder(item) ? child(item, name) : Item();
        if (!item) break;
    }
    return item;
}

RemoteDrive::Item RemoteDrive::find(const QString& path) const {
    const Item item = lookUp(path);
    if (!item) throw Failure{Failure::General, "The cloud has no " + path};
    return item;
}

RemoteDrive::Item RemoteDrive::findFolder(const QString& path) const {
    const Item item = find(path);
    if (!isFolder(item)) throw Failure{Failure::General, path + " is a file."};
    return item;
}

// ---- Changing

RemoteDrive::Item RemoteDrive::makeFolder(const Item& parent, const QString& name) const {
    CloudNetUploadRequestPDSParam request;
    request.type = "folder";
    request.folderID = parent->getsid();
    request.localPath = name;
    CloudNetUploadPDSResponse made;
    require(client()->createCatalog(request, made, true), name);
    if (made.m_strType != "folder") throw Failure{Failure::General, "There is a file " + name + " already."};
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setsid(made.m_strFileId);
    folder->setname(name);
    return folder;
}

RemoteDrive::Item RemoteDrive::makeFolders(const QString& path) const {
    Item folder = root();
    for (const QString& name : namesIn(path)) folder = makeFolder(folder, name);
    return folder;
}

void RemoteDrive::move(const QString& from, const QString& to) const {
    const Item item = find(from);
    Item folder = lookUp(to);
    QString name = item->getname();
    if (!folder) {
        QStringList names = namesIn(to);
        name = names.takeLast();
        folder = findFolder(names.join('/'));
    }
    if (!isFolder(folder) || child(folder, name))
        throw Failure{Failure::General, QStringLiteral("%1 is there already.").arg(to)};

    H5MoveContentsParam request;
    request.account = account;
    request.fileIds = QStringList{item->getsid()};
    request.dstDirId = folder->getsid();
    QString taskId;
    require(client()->batchMove(request, taskId), from);
    waitFor(taskId, from);
    if (name != item->getname()) rename(item, name);
}

void RemoteDrive::rename(const Item& item, const QString& name) const {
    const auto classic = CloudNetFactory::create(account, PersonalSpace, {}).dynamicCast<CloudNet>();
    if (!classic) throw Failure{Failure::LoginRefused, "The service no longer accepts the login."};
    require(isFolder(item) ? classic->renameDir(item->getsid(), name)
                           : classic->renameContent(item->getsid(), name),
            name);
}

void RemoteDrive::throwAway(const QString& path) const {
    const QJsonObject body{{"fileIds", QJsonArray{find(path)->getsid()}}};
    batchTrashData request;
    request.account = account;
    request.body = QJsonDocument(body).toJson(QJsonDocument::Compact);
    QString taskId;
    require(client()->batchTrash(request, taskId), path);
    waitFor(taskId, path);
}

// The service does such work in a task of its own and only tells its number.
void RemoteDrive::waitFor(const QString& taskId, const QString& about) const {
    const auto client = this->client();
    for (int unanswered = 0;; NetClient::pause(TaskPauseMs)) {
        OutAsyncTaskPDSParam task;
        const qint64 code = client->queryAsyncTask({PersonalSpace, {}, taskId, {}}, task);
        if (task.taskState == OutAsyncTaskPDSParam::Ended) {
            if (task.taskResult == OutAsyncTaskPDSParam::Succeeded) return;
            require(qMax<qint64>(task.lastErrCode, net::Failed), about);
        }
        if (task.taskState != OutAsyncTaskPDSParam::Running && ++unanswered == MostUnanswered)
            require(qMax<qint64>(code, net::Failed), about);
        if (isInterrupted())
            throw Failure{Failure::Interrupted, "Stopped waiting; the service goes on with it."};
    }
}
