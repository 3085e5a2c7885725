#include "host/spacedrive.h"

#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/text/errorcodemanagement.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/login.h"
#include "host/spacetransfers.h"
#include "host/terminal.h"
#include "transfer/downloadinprogress.h"

namespace {
constexpr int PageSize = 100;
constexpr int FamilyMusic = 113;  // a folder that the service doesn't list
enum ServiceTask { CopyTask = 1, MoveTask = 3 };
}  // namespace

QSharedPointer<CloudNetBase> SpaceDrive::client() const {
    return classicClient(businessType);
}

SpaceDrive::SpaceDrive(int businessType, const QString& name) : businessType(businessType) {
    const auto net = client();
    CloudNetBase::FileList all;
    for (int page = 1, total = 1; all.size() < total && !top; ++page) {
        CloudNetBase::FileList found;
        require(net->queryList(found, total, {}, page, PageSize), name);
        if (found.isEmpty()) break;
        for (const Item& space : qAsConst(found))
            if (space->getname() == name) top = space;
        all += found;
    }
    if (!top) {
        QStringList names;
        for (const Item& space : qAsConst(all)) names << space->getname();
        throw Failure{Failure::General, "The account is in no " + name + ", only in: " + names.join(", ")};
    }
    // A family's own place is told with what it holds.
    CloudContentReqBase request;
    request.cloudID = top->getsid();
    request.path = top->getserverFilePath();
    CloudNetBase::FileList first;
    int total = 0;
    QString path;
    require(net->queryContentList(request, first, total, &path), name);
    if (!path.isEmpty()) top->setserverFilePath(path);
}

// ---- Looking

QVector<RemoteDrive::Item> SpaceDrive::list(const Item& folder) const {
    const auto net = client();
    CloudContentReqBase request;
    request.cloudID = top->getsid();
    request.catalogID = folder->getsid();
    request.path = folder->getserverFilePath();
    request.range.pageSize = PageSize;
    QVector<Item> items;
    for (int total = 1; items.size() < total; ++request.range.toPage) {
        if (isInterrupted()) require(net::StopRequested, folder->getname());
        request.startNumber = request.range.begin();
        request.endNumber = request.range.end();
        CloudNetBase::FileList page;
        require(net->queryContentList(request, page, total, nullptr), folder->getname());
        const int before = items.size();
        for (const Item& item : qAsConst(page))
            if (item->type != FamilyMusic) items += item;
        if (items.size() == before) break;
    }
    return items;
}

// ---- Changing

opCloudContentReq SpaceDrive::about(const Item& item) const {
    opCloudContentReq request;
    request.cloudID = request.destCloudID = top->getsid();
    request.path = item->getserverParentPath();
    (isFolder(item) ? request.catalogList : request.contentList) << item->getsid();
    return request;
}

RemoteDrive::Item SpaceDrive::makeFolder(const Item& parent, const QString& name) const {
    if (const Item there = child(parent, name)) {
        if (isFolder(there)) return there;
        throw Failure{Failure::General, "There is a file " + name + " already."};
    }
    opCloudContentReq request;
    request.cloudID = top->getsid();
    request.parentCatalogID = parent->getsid();
    request.path = parent->getserverFilePath();
    request.newCatalogName = name;
    auto folder = QSharedPointer<CloudFolder>::create();
    require(client()->createCatalog(request, folder), name);
    return folder;
}

void SpaceDrive::moveInto(const Item& item, const Item& folder) const {
    runTask(MoveTask, *this, item, folder);
}

void SpaceDrive::runTask(int type, const SpaceDrive& from, const Item& item, const Item& folder) const {
    opCloudContentReq request = from.about(item);
    request.taskType = type;
    request.sourceType = request.destType = businessType;
    request.destCloudID = top->getsid();
    request.destPath = folder->getserverFilePath();
    QString taskId;
    const auto net = client();
    require(net->createAsyncTaks(request, taskId), item->getname());
    for (AsyncTaskInfo task;; waitForService()) {
        const qint64 code = net->queryAsyncTask(taskId, task, {});
        require(code, item->getname());
        if (task.progress >= 100) {  // the task can end well although the item stayed where it was
            if (task.failNum > 0)
                throw Failure{Failure::General, "The service couldn't do that with " + item->getname() + "."};
            return;
        }
    }
}

void SpaceDrive::rename(const Item& item, const Item& parent, const QString& name) const {
    opCloudContentReq request;
    request.cloudID = top->getsid();
    request.path = parent->getserverFilePath();
    request.parentCatalogID = item->getsid();
    request.newCatalogName = name;
    request.isDir = isFolder(item);
    QString problem;
    require(client()->modifyContent(request, problem, nullptr), name);
}

void SpaceDrive::throwAway(const Item& item) const {
    opCloudContentRes result;
    require(client()->deleteContent(about(item), result), item->getname());
}

// ---- Bytes

void SpaceDrive::put(const QStringList& paths, const Item& folder) const {
    SpaceTransfers transfers(*this);
    transfers.put(paths, folder);
    transfers.finish();
}

void SpaceDrive::get(const QVector<Item>& items, const QString& folder) const {
    SpaceTransfers transfers(*this);
    transfers.get(items, folder);
    transfers.finish();
}

static int showProgress(const QString& path, qint64 done, qint64 total) {
    const int percent = total > 0 ? int(done * 100 / total) : 100;
    terminal::showStatus({QStringLiteral("%1 %  %2").arg(percent, 3).arg(path)});
    return isInterrupted() ? int(net::StopRequested) : 0;
}

// Another try can help.
static bool isWorthAnotherTry(qint64 result, int tries) {
    constexpr int MostTries = 3;
    return tries < MostTries && result != net::StopRequested &&
           !ErrorCodeManagement::isNoRetryErrorCode(result);
}

bool SpaceDrive::putFile(const QString& path, const Item& folder, const Item& present) const {
    const QString name = QFileInfo(path).fileName();
    CloudNetUploadRequestParam request;
    request.localPath = path;
    request.folderID = folder->getsid();
    request.serverPath = folder->getserverFilePath();
    CloudNetUploadResponse response;
    require(client()->getUploadFileUrl(request, response, {}, top->getsid()), path);
    if (present && response.contentID == present->getsid()) return false;
    if (response.isNeedUpload) send(path, response);
    if (present) {  // the service kept both, the new one under another name
        throwAway(present);
        const auto uploaded = QSharedPointer<CloudFile>::create();
        uploaded->setsid(response.contentID);
        rename(uploaded, folder, name);
    }
    return true;
}

// After a cut it goes on from where the service got.
void SpaceDrive::send(const QString& path, const CloudNetUploadResponse& response) const {
    CloudNetUploadFileRequest upload;
    upload.url = response.redirectionUrl;
    upload.taskID = response.uploadTaskID;
    upload.totalSize = QFileInfo(path).size();
    const auto task = QSharedPointer<CloudFile>::create();
    task->settaskId(response.uploadTaskID);
    task->setsid(response.contentID);
    const auto follow = [&](qint64 done, qint64, qint64) {
        return showProgress(path, done, upload.totalSize);
    };
    const auto net = client();
    for (int tries = 1;; ++tries) {
        const qint64 code = net->uploadEx(path, upload, follow, true);
        if (code == net::Success) return;
        if (!isWorthAnotherTry(code, tries)) throw Failure::of(code, path);
        QSharedPointer<CloudNetUploadInfo> reached;
        if (net->getSyncUploadTaskInfo(task, reached) != net::Success || !reached) continue;
        upload.url = reached->url;
        upload.pos = reached->recvSize;
    }
}

void SpaceDrive::getFile(const Item& item, const QString& path) const {
    const QString partialPath = partialDownloadPath(QFileInfo(path).path(), *item);
    const auto file = item.dynamicCast<CloudFile>();
    DownloadInProgress download(partialPath, item->getsid(), item->getsid(),
                                {item->size, file->getHASH(), file->getcontentHashAlgorithm(), {}});
    for (int tries = 1;; ++tries) {
        // Without a hash nobody could tell whether what an earlier call left is of the same content.
        const qint64 known = file->getHASH().isEmpty() && tries == 1 ? 0 : getFileSize(partialPath);
        qint64 offset = 0;
        qint64 code = download.prepareStream(qMax<qint64>(0, known), offset);
        if (code == net::Success && offset < item->size) code = receive(item, partialPath, offset);
        if (code == net::Success) code = download.finish(path);
        if (code == net::Success) return;
        if (!isWorthAnotherTry(code, tries)) throw Failure::of(code, path);
    }
}

qint64 SpaceDrive::receive(const Item& file, const QString& partialPath, qint64 offset) const {
    CloudNetDownloadRequestParam request;
    request.contentID = file->getsid();
    request.path = file->getserverParentPath();
    const auto net = client();
    QString url, cdnUrl;
    const qint64 code = net->getDownloadFileUrl(request, url, cdnUrl, top->getsid());
    if (code != net::Success) return code;
    QFile partial(partialPath);
    if (!partial.open(QIODevice::ReadWrite) || !partial.seek(offset)) return result::NoRoomForFile;
    const auto follow = [&](qint64 done, qint64, qint64) {
        return showProgress(file->getname(), offset + done, file->size);
    };
    return net->downloadEx(url.isEmpty() ? cdnUrl : url, quint64(offset), quint64(file->size - 1), partial,
                           false, follow, false, {});
}

// ---- Between spaces

void SpaceDrive::copyFromDrive(const Item& item, const Item& folder) const {
    opCloudContentReq request = about(item);
    request.destPath = folder->getserverFilePath();
    opCloudContentRes result;
    require(client()->getContentFromPerson(request, result), item->getname());
}

void SpaceDrive::copyToDrive(const Item& item, const Item& folder) const {
    opCloudContentReq request = about(item);
    const QString id = folder->getsid();
    request.destPath = id == "/" ? QStringLiteral("00019700101000000001") : id;
    opCloudContentRes result;
    require(client()->copyToPerson(request, result), item->getname());
}

void SpaceDrive::copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const {
    if (businessType != other.businessType)
        throw Failure{Failure::General, "The service doesn't copy between a family and a group."};
    runTask(CopyTask, other, item, folder);
}
