// Answers the host's pages: listings, download addresses, the folders above a task. Functions that ask the service wait
// for its answer, except deleteUploadTask(). What only the classic API offers is passed on to CloudDiskManager.
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>

#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "account/accountmanager.h"
#include "base/async/asynop.h"
#include "base/records/blockdata.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskstatus.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/cloudmountpdsmanager.h"
#include "pdslisting.h"

namespace {

CloudDiskManager& classic() { return *CloudDiskManager::instance(); }

// ---- the folders above a task ----

enum PickerType { DiskTask = 0, ClassicNode = 1, MountedTask = MountedPds };
constexpr int ClassicTree = 4;
constexpr int MostFoldersVisited = 20;

// A task of the disk names the folder above it by lsid, a task of the mounted drive by the id of the folder's row.
FilePtr folderAbove(const FilePtr& task, int type) {
    if (type == MountedTask) return CloudMountCache::instance()->at(task->pid);
    return task->getplsid().isEmpty() ? cache().at(task->pid.loadAcquire()) : cache().at(task->getplsid());
}

// Returns the folders above the task, the lowest first. Ends at the upload's target folder.
QVector<SyncCloudPath> foldersUpTo(const QString& targetSid, FilePtr task, int type) {
    QVector<SyncCloudPath> folders;
    for (int visited = 1; task && task->getsid() != targetSid && visited < MostFoldersVisited; ++visited) {
        task = folderAbove(task, type);
        if (task) folders.append({task->getsid(), task->getname()});
    }
    return folders;
}

// Returns the folders in the cloud that lead to an upload's task, from the top down. The upload request has named those
// down to its target folder.
QJsonArray navigationBar(const FilePtr& task, int type) {
    QJsonArray bar = QJsonDocument::fromJson(task->getupSrvFilePath().toUtf8()).array();
    if (bar.isEmpty()) return bar;
    const QJsonObject target = bar.last().toObject();
    const QString targetSid = target["id"].toString();
    QString path = target["path"].toString();
    const auto append = [&](const QString& sid, const QString& name) {
        if (sid == targetSid) return;
        path += "/" + name;
        bar.append(QJsonObject{{"id", sid}, {"name", name}, {"path", path}});
    };
    const QVector<SyncCloudPath> folders = foldersUpTo(targetSid, task, type);
    std::for_each(folders.rbegin(), folders.rend(), [&](const SyncCloudPath& f) { append(f.sid, f.name); });

    const QString own = task->getsid();
    const bool isShown = std::any_of(bar.begin(), bar.end(), [&](const QJsonValue& f) { return f["id"] == own; });
    if (type == DiskTask && task->nodeType == NodeFolder && !own.isEmpty() && !isShown) append(own, task->getname());
    return bar;
}

// ---- deletion of upload tasks ----

// Deletes upload tasks at the service, by the same API as the upload. For families and groups this API depends on the
// space, so the service is asked which one it is.
class UploadDeletion {
public:
    void atService(const FilePtr& task) {
        const int id = task->id;
        switch (isSharedSpace(task->businessType) ? apiOf(*task) : Api::Pds) {
            case Api::Pds: CloudDiskPDSManager::instance()->deleteUploadTask(id, true, false); break;
            case Api::Classic: classic().deleteUploadTask(id, true, false); break;
            case Api::Unknown: break;
        }
    }

private:
    enum class Api { Unknown, Pds, Classic };

    Api apiOf(const CloudFileBase& task) {
        const int type = task.businessType;
        const auto space = qMakePair(type, task.getbusinessRootSid());
        const auto known = m_apis.constFind(space);
        return known == m_apis.constEnd() ? *m_apis.insert(space, askFor(type, space.second)) : *known;
    }
    static Api askFor(int type, const QString& spaceId) {
        QMap<QString, QString> detail;
        const QString user = AccountManager::instance()->getUserDomainId();
        const qint64 code = CloudDiskPDSManager::instance()->queryCloudDetail(type, spaceId, user, detail);
        if (code != net::Success || detail.isEmpty()) return Api::Unknown;
        const int platform = detail.value("belongsPlatform").toInt();
        return platform >= 1 && platform <= 3 ? Api::Pds : Api::Classic;
    }

    QMap<QPair<int, QString>, Api> m_apis;  // by space, so that the service is asked once for each
};

QVector<int> withAllBelow(const FilePtr& task) {
    QVector<int> ids{task->id};
    if (task->nodeType == NodeFolder)
        ids += cache().getChildsById(task->accountId, task->id, true, [](const FilePtr& child) {
            return task::state(child->status) != task::State::Stopped;
        });
    return ids;
}

}  // namespace

int ICloudDiskBase::h5GetServerFolders(QString id, int type, QJsonValue& answer,
                                       std::function<int(int, QString&)> classicPath) {
    if (type == ClassicNode) {
        QString path;
        if (classicPath) classicPath(id.toInt(), path);
        answer = QJsonObject{{"cloudType", ClassicTree},
                             {"navigationBarInfo", QJsonDocument::fromJson(path.toUtf8()).array()}};
        return 0;
    }
    if (type != DiskTask && type != MountedTask) return 0;

    const int row = id.toInt();
    const FilePtr task = type == DiskTask ? cache().at(id)
                         : row == -1      ? FilePtr()
                                          : CloudMountCache::instance()->at(row);
    if (!task) return REFUSED(1) << " cache not found, fileID = " << id;
    const QJsonArray bar = navigationBar(task, type);
    CLOUD_LOG(level::critical) << "file open server path = " << QJsonDocument(bar).toJson(QJsonDocument::Compact);
    answer = QJsonObject{{"cloudType", type == MountedTask ? int(MountedTask) : task->businessType.loadAcquire()},
                         {"cloudId", task->getbusinessRootSid()},
                         {"navigationBarInfo", bar}};
    return 0;
}

// ---- listings: each request is answered by one event ----

qint64 ICloudDiskBase::requestListPage2(const H5fileListParam& request) {
    const qint64 code = doRequestListPage(request);
    if (code != net::Success) responseFail(int(code), request.dirType, request.requestSeq, request.requestTag);
    return code;
}

int ICloudDiskBase::requestMumberPage(const H5fileListParam& request) {
    const int code = doRquesListMember(request);
    if (code != net::Success) responseFail(code, request.dirType, request.requestSeq, request.requestTag);
    return 0;
}

qint64 ICloudDiskBase::doRequestListPage(const H5fileListParam& request) {
    QList<FilePtr> nodes;
    int total = 0;
    QString path;
    const qint64 code = pages::askFor(request.account, [&] { return requestList(request, nodes, total, path); });
    if (code == net::Success) {
        responseList(nodes, total, request.dirType, request.requestSeq, request.requestTag, path);
        return code;
    }
    CLOUD_LOG(level::critical) << " requestList return failure, name = " << request.directoryName
                               << ", cloudID = " << request.cloudID << ", directoryID = " << request.catalogID
                               << ", dirType = " << request.dirType << ", err = " << code;
    return code;
}

qint64 ICloudDiskBase::requestList(const H5fileListParam& request, QList<FilePtr>& nodes, int& total, QString& text) {
    return request.type == SafeBoxSpace ? listByPds(request, nodes, total)
                                        : classic().requestList(request, nodes, total, text);
}

int ICloudDiskBase::doRquesListMember(const H5fileListParam& request) {
    QList<FilePtr> nodes;
    int total = 0;
    const qint64 code =
        pages::askFor(request.account, [&] { return classic().h5GetMemberList(request, nodes, total); });
    if (code == net::Success) responseList(nodes, total, request.dirType, request.requestSeq, request.requestTag, {});
    return int(code);
}

void ICloudDiskBase::responseList(QList<FilePtr>& nodes, int total, int dirType, int number, QString correlationText,
                                  QString text) {
    pages::answerListing(correlationText, number, dirType, {nodes, total, text});
}

void ICloudDiskBase::responseFail(int error, int dirType, int number, QString correlationText) {
    pages::answerListing(correlationText, number, dirType, {}, error);
}

// ---- the address of one file ----

// Answers with the address from which the page can download the file. In families and groups the address is empty.
qint64 ICloudDiskBase::getDownloadUrl(const CloudH5DownloadRequest& request) {
    QString url;
    const qint64 code = pages::askFor(request.account, [&]() -> qint64 {
        if (isSharedSpace(request.businessType)) return net::Success;
        return request.businessType == MountedPds ? CloudMountPDSManager::instance()->h5GetDownloadUrl(request, url)
                                                  : CloudDiskPDSManager::instance()->h5GetDownloadUrl(request, url);
    });
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " openFile return failure,name = " << request.name << ", sid = " << request.sid
                                   << ", err = " << code;
    pages::answer(request.requestTag, request.requestSeq, QJsonObject{{"url", code == net::Success ? url : QString()}},
                  int(code));
    return code;
}

// ---- deleting upload tasks, at the service and here ----

// Returns whether the file has been uploaded in spite of its stop, may still be, or was requested again since. If its
// task were deleted, no list would show it. Asks for the run first, because the state may change until its end.
static bool isGoingOn(const FilePtr& task) {
    if (!task || task->nodeType != NodeFile) return false;
    if (cache().book().hasRun(task->getlsid())) return true;
    const task::State state = task::state(task->status);
    return state != task::State::Stopped && state != task::State::Held;
}

// Deletes the tasks here even if the service refuses, because the user has stopped them. Tasks in an unfinished folder
// stay: if it is scanned again, for example after a kill, the scan would upload their files.
int ICloudDiskBase::deleteUploadTask(const QVector<int>& ids) {
    if (ids.isEmpty()) return 0;
    AsynOp::run([ids] {
        for (int id : ids)
            if (const FilePtr task = cache().at(id)) cache().book().awaitRun(task->getlsid(), std::chrono::seconds(30));
        UploadDeletion deletion;
        QSet<int> gone;
        for (int id : ids) {
            if (isGoingOn(cache().at(id))) continue;
            if (const FilePtr task = cache().at(id)) deletion.atService(task);
            if (const FilePtr task = cache().at(id); task && !cache().book().isNeeded(task->getlsid()))
                for (int below : withAllBelow(task)) gone.insert(below);
        }
        cache().deleteDB(gone.values().toVector());
        pages::resetLists();
    });
    return 0;
}

// ---- the download folder that the user has chosen ----

void ICloudDiskBase::setDefaultDownloadDir(QString dir) {
    QMutexLocker lock(&m_textLock);
    m_defaultDownloadDir = dir;
}
QString ICloudDiskBase::getDefaultDownloadDir() {
    QMutexLocker lock(&m_textLock);
    return m_defaultDownloadDir;
}

// ---- what only the classic API offers ----

int ICloudDiskBase::h5GetSafeBoxEncryptPwd(const QString& password, QString& out, int type, QString publicKey) {
    return classic().h5SafeBoxEncrypt(password, out, type, publicKey);
}
int ICloudDiskBase::h5GetCloudDynamicEncryptPwd(const QString& text, QString& out, int type) {
    return classic().h5GetCloudDynamicEncryptPwd(text, out, type);
}
int ICloudDiskBase::h5GetZvbEncryptPwd(const QString& text, QString& out) {
    return classic().h5GetZvbEncryptPwd(text, out);
}
int ICloudDiskBase::h5GetCloudDynamicAuthentication(const QString& text, QString& out) {
    return classic().h5GetCloudDynamicAuthentication(text, out);
}
int ICloudDiskBase::h5GetAccountLoginInfo(const QString& account, QString& out, qint64& value) {
    return classic().h5GetAccountLoginInfo(account, out, value);
}
int ICloudDiskBase::h5SetSafeBoxSession(const QString& account, const QString& sessionId, const QString& time,
                                        qint64 number) {
    const int code = classic().h5SetSafeBoxSession(account, sessionId, time, number);
    if (!sessionId.isEmpty()) commands::goOnInSafeBox(account);
    return code;
}
int ICloudDiskBase::h5GetCloudDynmiacMd5Encrypt(const QString& text, QString& out, int type) {
    return classic().h5GetCloudDynmiacMd5Encrypt(text, out, type);
}
int ICloudDiskBase::isSupportSim(const QString& account) { return classic().isSupportSim(account); }
int ICloudDiskBase::h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv) {
    return classic().h5AesEncrypt(text, out, key, iv);
}
