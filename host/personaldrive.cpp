#include "host/personaldrive.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "disk/clouddiskpdsmanager.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/login.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"

constexpr char RootId[] = "/";

PersonalDrive::Item PersonalDrive::root() const {
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setsid(RootId);
    folder->setname("/");
    return folder;
}

QSharedPointer<CloudNetPDSBase> PersonalDrive::client() const { return pdsClient(businessType, session); }

QVector<PersonalDrive::Item> PersonalDrive::list(const Item& folder) const {
    CloudContentReqBase request;
    request.catalogID = folder->getsid();
    request.businessType = businessType;
    QVector<Item> items;
    QString cursor;
    qint64 code = CloudNetPDSBase::MorePages;
    while (code == CloudNetPDSBase::MorePages) {
        if (isInterrupted()) require(net::StopRequested, folder->getname());
        request.range.setPageCursor(cursor);
        code = client()->batchGetDownloadUrl(request, items, cursor);
    }
    require(code, folder->getname());
    return items;
}

// First asks the service only about this one name, as listing a large folder takes long. Lists the folder if that
// doesn't find the file, and always on the mounted drive, whose client has no checkExits().
QString PersonalDrive::nameAtService(const CloudFileBase& sent, const Item& folder) const {
    const auto net = client().dynamicCast<CloudPDSNet>();
    bool isTaken = false;
    QString id;
    if (net && net->checkExits(folder->getsid(), sent.getname(), {}, isTaken, nullptr, &id) == net::Success &&
        id == sent.getsid())
        return sent.getname();
    return RemoteDrive::nameAtService(sent, folder);
}

// ---- Changes to files and folders

PersonalDrive::Item PersonalDrive::makeFolder(const Item& parent, const QString& name) const {
    CloudNetUploadRequestPDSParam request;
    request.type = "folder";
    request.businessType = businessType;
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

// Returns the id of the target folder for a move or copy. These requests know the root only by the id "/", but
// ClassicDrive::root() has another one.
QString PersonalDrive::targetId(const Item& folder) const { return isRoot(folder) ? RootId : folder->getsid(); }

void PersonalDrive::moveInto(const Item& item, const Item& folder) const {
    QString taskId;
    requireChange(startMove(item->getsid(), targetId(folder), taskId), item->getname());
    waitFor(taskId, item->getname());
}

qint64 PersonalDrive::startMove(const QString& id, const QString& folderId, QString& taskId) const {
    H5MoveContentsParam request;
    request.account = currentAccount();
    request.fileIds = QStringList{id};
    request.dstDirId = folderId;
    return client()->batchMove(request, taskId);
}

void PersonalDrive::rename(const Item& item, const Item&, const QString& name) const {
    const auto classic = classicClient(PersonalSpace).dynamicCast<CloudNet>();
    requireChange(
        isFolder(item) ? classic->renameDir(item->getsid(), name) : classic->renameContent(item->getsid(), name), name);
}

void PersonalDrive::throwAway(const Item& item) const {
    const QJsonObject body{{"fileIds", QJsonArray{item->getsid()}}};
    batchTrashData request;
    request.account = currentAccount();
    request.body = QJsonDocument(body).toJson(QJsonDocument::Compact);
    QString taskId;
    requireChange(startTrash(request, taskId), item->getname());
    waitFor(taskId, item->getname());
}

qint64 PersonalDrive::startTrash(const batchTrashData& request, QString& taskId) const {
    return client()->batchTrash(request, taskId);
}

void PersonalDrive::copyInto(const Item& item, const Item& folder) const {
    H5TransferContentsPDSParam request;
    request.userId = currentAccount();
    request.fileIds = QStringList{item->getsid()};
    request.toParentFileId = targetId(folder);
    QString taskId;
    requireChange(startCopy(request, taskId), item->getname());
    waitFor(taskId, item->getname());
}

qint64 PersonalDrive::startCopy(const H5TransferContentsPDSParam& request, QString& taskId) const {
    return CloudDiskPDSManager::instance()->h5TransferContentsAsync(request, taskId);
}

qint64 PersonalDrive::lookAfter(const QString& taskId, OutAsyncTaskPDSParam& task) const {
    return client()->queryAsyncTask({PersonalSpace, {}, taskId, {}}, task);
}

void PersonalDrive::waitFor(const QString& taskId, const QString& about) const {
    const auto ask = [&](qint64& result) {
        OutAsyncTaskPDSParam task;
        result = lookAfter(taskId, task);
        if (task.taskState == OutAsyncTaskPDSParam::Running) return Progress::Running;
        if (task.taskState != OutAsyncTaskPDSParam::Ended) return Progress::Unknown;
        const bool isDone = task.taskResult == OutAsyncTaskPDSParam::Succeeded;
        result = isDone ? qint64(net::Success) : qMax<qint64>(task.lastErrCode, net::Failed);
        return Progress::Ended;
    };
    waitForEnd(ask, about);
}
