#include <QElapsedTimer>
#include <QFileInfo>
#include <QThread>
#include <chrono>

#include "account/accountmanager.h"
#include "base/log.h"
#include "base/mapped.h"
#include "cache/clouddiskcache.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/foldersearch.h"
#include "disk/formerversion.h"
#include "disk/taskfacts.h"
#include "disk/uploadrun.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "platform/fileattributes.h"
#include "transfer/quicksend.h"

namespace {

using Files = CloudDiskPDSManager::Files;

// Copies of tasks' records, in the same order. Clients write the service's answers into these. Then what the tasks
// need is copied into their own records.
class Copies {
public:
    explicit Copies(const Files& tasks) : m_tasks(tasks) {
        for (const CloudFileBasePtr& task : tasks) {
            const auto file = task.dynamicCast<CloudFile>();
            all.append(file ? QSharedPointer<CloudFile>::create(*file).staticCast<CloudFileBase>()
                            : CloudFileBasePtr());
        }
    }

    template <class Take>  // calls take(task, copy) for each of these copies
    void forEach(const Files& copies, Take take) const {
        for (const CloudFileBasePtr& copy : copies) {
            const int index = copy ? all.indexOf(copy) : -1;
            if (index >= 0) take(m_tasks[index].staticCast<CloudFile>(), *copy.staticCast<CloudFile>());
        }
    }
    void sort(const Files& found, Files& succeeded, Files& failed) const {
        for (int i = 0; i < m_tasks.size(); ++i) {
            Files& list = all[i] && found.contains(all[i]) ? succeeded : failed;
            if (!list.contains(m_tasks[i])) list.append(m_tasks[i]);
        }
    }

    Files all;

private:
    const Files m_tasks;
};

// Some uploads replace a file at the service. Sets `unclear` to those whose file somebody else may have changed. One
// request asks for the digests of all these files.
qint64 findUnclear(CloudNetPDSBase& client, const Copies& uploads, Files& unclear) {
    Files found, refused;
    for (const CloudFileBasePtr& copy : uploads.all) {
        const auto file = copy.staticCast<CloudFile>();
        if (!file || !isRenewal(*file, file->businessType)) continue;
        file->setcontentHash({});  // stays empty if the answer has no hash
        unclear.append(copy);
    }
    if (unclear.isEmpty()) return task::Ok;
    // Writes into each copy the hash that the file now has at the service.
    const qint64 code = client.getBatchDownloadFileUrls(unclear, found, refused);
    for (const CloudFileBasePtr& copy : qAsConst(found))
        uploads.forEach({copy}, [&](const QSharedPointer<CloudFile>& file, const CloudFile& there) {
            if (isOwnVersion(*file, file->businessType, there.getcontentHash())) unclear.removeOne(copy);
        });
    return code;
}

// Returns what has to be stored in the task about its new upload.
TaskFacts factsOf(const CloudFile& created, bool isWhole) {
    TaskFacts facts{{CloudDiskDb::sid, created.getsid()},
                    {CloudDiskDb::taskId, created.gettaskId()},
                    {CloudDiskDb::transferUrl, created.gettransferUrl()},
                    {CloudDiskDb::HASH, created.getHASH()},
                    {CloudDiskDb::localUpdateTime, created.getlocalupdateTime()},
                    {CloudDiskDb::size, created.size.loadAcquire()}};
    if (!created.getthumbnailUrl().isEmpty()) facts.append({CloudDiskDb::thumbnailUrl, created.getthumbnailUrl()});
    if (isWhole) {
        facts.append({CloudDiskDb::status2, int(STAGE_RAPID)});
        facts.append({CloudDiskDb::currentSize, created.size.loadAcquire()});
    }
    return facts;
}

QStringList pathsOf(const Files& tasks) { return mapped<QStringList>(tasks, &CloudFileBase::getlocalPath); }

}  // namespace

QSharedPointer<CloudNetPDSBase> CloudDiskPDSManager::clientForBatch(const Files& tasks, qint64& code) {
    const CloudFileBasePtr first = tasks.isEmpty() ? CloudFileBasePtr() : tasks.first();
    const auto client = getCloudNetEx(first, code, first ? first->businessType.loadAcquire() : 0);
    if (!client) CLOUD_LOG(level::critical) << " getCloudNetEx return failure ";
    return client;
}

qint64 CloudDiskPDSManager::getBatchDownloadFileUrls(const Files& tasks, Files& succeeded, Files& failed) {
    qint64 code = task::Failed;
    const auto client = clientForBatch(tasks, code);
    if (!client) return code;
    const Copies copies(tasks);
    Files asked, found, refused;
    // Leave out earlier revisions: each needs a request of its own.
    for (const CloudFileBasePtr& copy : copies.all)
        if (copy && copy.staticCast<CloudFile>()->getrevisionId().isEmpty()) asked.append(copy);
    code = client->getBatchDownloadFileUrls(asked, found, refused);
    copies.forEach(found, [](const auto& file, const CloudFile& copy) {
        file->takeDownloadUrl(copy);
        file->setcontentHash(copy.getcontentHash());
        file->setcontentHashAlgorithm(copy.getcontentHashAlgorithm());
    });
    if (code == task::Ok) copies.sort(found, succeeded, failed);
    return code;
}

// Creates many uploads with one request. Leaves out files that have to be checked one by one. For example, they may
// replace an older version at the service, or take over what a stopped task has begun. The caller uploads what was left
// out or refused one by one. So a refused file gets no error here: its next request returns the reason.
qint64 CloudDiskPDSManager::uploadBatchCreateFiles(Files& tasks, Files& succeeded, Files& failed) {
    qint64 code = task::Failed;
    const auto client = clientForBatch(tasks, code);
    if (!client) return code;
    const Files mayExist = mayHaveCome(*client, tasks.first()->businessType, tasks);
    Copies copies(tasks);
    const QStringList locked = lockedByOthers(pathsOf(tasks), std::chrono::milliseconds(100));
    Files asked, created, refused;
    for (int i = 0; i < tasks.size(); ++i) {
        const CloudFileBasePtr& copy = copies.all[i];
        const auto file = copy.staticCast<CloudFile>();
        const FileStamp stamp = file ? fileStamp(file->getlocalPath()) : FileStamp();
        if (!file || !file->getsid().isEmpty() || hasChangedSinceRequest(*file, stamp)) continue;
        // The search for mayExist may have taken seconds. Don't create what the user has stopped or paused meanwhile.
        if (task::isOver(tasks[i]->status) || task::isPaused(tasks[i]->status)) continue;
        if (mayExist.contains(tasks[i]) || UploadRun::followsStopped(store(), file)) continue;
        if (locked.contains(file->getlocalPath()) || isOfOtherFolder(store(), *file, stamp)) continue;
        const bool isAsRequested = same::mayBeUnwritten(*file, stamp);
        same::noteStamp(*file, stamp);  // from before the hashing, so that a later change is noticed
        noteFolder(store(), *file, isAsRequested);
        // If the last attempt has failed, it may still have created the file. uploadCompleteFailed keeps a family album
        // from getting the file twice. Clear the error, or it would be taken for the answer to this request.
        if (file->error.fetchAndStoreOrdered(0) != 0) file->uploadCompleteFailed = 1;
        asked.append(copy);
    }
    code = client->uploadBatchCreateFiles(asked, created, refused);
    // A refused request has created no file, so forget the digest. But keep it if the file was requested before: the
    // file of that request may still appear, and is found by the digest. `copy` still has the askedAt from before the
    // refused request.
    for (const CloudFileBasePtr& copy : qAsConst(asked))
        if (!remote::mayBeOurs(*copy) && task::isOfService(code != task::Ok ? code : qint64(copy->error)))
            forgetAnnounced(*CloudDiskCache::instance(), copy);
    TaskRows& rows = CloudDiskCache::instance()->rows();
    Files kept;
    copies.forEach(created, [&](const QSharedPointer<CloudFile>& file, const CloudFile& copy) {
        const bool isWhole = copy.status2 == STAGE_RAPID;
        if (isWhole) noteVideoCapture(copy, task::Ok, true);
        file->setlocalStamp(copy.getlocalStamp());
        file->setcontentHash(copy.getHASH());  // equal to HASH: tells isRenewal() that this upload replaces nothing
        file->setTransferUrlFromBatchCreateItf(copy.isTransferUrlFromBatchCreateItf());
        TaskRows::Due row = putFacts(*CloudDiskCache::instance(), file, factsOf(copy, isWhole));
        if (const auto known = row.task.dynamicCast<CloudFile>()) {
            known->setlocalStamp(copy.getlocalStamp());
            row.fields.append(CloudDiskDb::localStamp);
            // The row already has the hash. If the file has its local name at the service, it can be found there by
            // hash and name after a crash. Then the other fields needn't be written at once.
            const bool canBeFound =
                !isSharedSpace(file->businessType) && copy.getname() == QFileInfo(file->getlocalPath()).fileName();
            if (!canBeFound) kept.append(known);
            canBeFound&& copy.size <= largestQuickSend ? rows.withNextWrite(row) : rows.note({row});
        }
    });
    if (!kept.isEmpty()) rows.nowNoted(kept);
    rows.deliver();  // queues writes for the noted rows that aren't in `kept`
    if (code == task::Ok) copies.sort(created, succeeded, failed);
    return code;
}

QStringList CloudDiskPDSManager::keepAnnounced(const QHash<QString, AnnouncedUpload>& uploads) {
    return ::keepAnnounced(*CloudDiskCache::instance(), uploads);
}

bool CloudDiskPDSManager::keepCreated(const QSharedPointer<CloudFile>& file, const CreatedUpload& upload) {
    CloudDiskCache& tasks = *CloudDiskCache::instance();
    if (tasks.at(file->getlsid()) != file) return false;
    const auto copy = QSharedPointer<CloudFile>::create(*file);
    UploadTasks().created(copy, upload);
    TaskFacts facts = factsOf(*copy, upload.complete);
    facts.append({CloudDiskDb::error, 0});
    if (upload.complete && task::state(file->status) != task::State::Stopped)
        facts.append({CloudDiskDb::status, int(STATUS_UP_FINISH)});
    file->setTransferUrlFromBatchCreateItf(copy->isTransferUrlFromBatchCreateItf());
    same::noteStamp(*file, upload.source);
    TaskRows::Due row = putFacts(tasks, file, facts);
    if (!row.task) return false;  // the task was removed meanwhile
    row.fields.append(CloudDiskDb::localStamp);
    tasks.rows().later({row});
    return true;
}

qint64 CloudDiskPDSManager::batchUploadComplete(Files& tasks) {
    qint64 code = task::Failed;
    const auto client = clientForBatch(tasks, code);
    if (!client) return code;
    Copies copies(tasks);
    Files toReport = copies.all, unclear;
    code = findUnclear(*client, copies, unclear);
    if (code != task::Ok) return code;
    // Leave out tasks that were stopped while findUnclear() asked the service.
    for (int i = 0; i < tasks.size(); ++i)
        if (copies.all[i] && task::state(tasks[i]->status) == task::State::Stopped) unclear.append(copies.all[i]);
    for (const CloudFileBasePtr& copy : qAsConst(unclear)) {
        copy->error = result::FileChanged;  // the caller then handles this file separately
        toReport.removeOne(copy);
    }
    if (!toReport.isEmpty()) code = client->batchUploadComplete(toReport);
    // Write the errors into the caller's records, because the task book may have other records by now.
    for (int i = 0; i < tasks.size(); ++i) {
        if (copies.all[i]) tasks[i]->error = copies.all[i]->error.loadAcquire();
        // Failures aren't noted yet, because these files are reported once more.
        if (code == task::Ok && tasks[i]->error == 0) noteVideoCapture(*tasks[i], code, true);
    }
    return code;
}

qint64 CloudDiskPDSManager::uploadComplete(QSharedPointer<CloudNetPDSBase>& net, CloudNetUploadPDSResponse& response,
                                           const int& businessType, const QMap<QString, QString>& params) {
    return isSharedSpace(businessType) ? net->uploadComplete(businessType, params, response)
                                       : net->uploadComplete(response, businessType);
}

qint64 CloudDiskPDSManager::reportUploadComplete(QSharedPointer<CloudFileBase> task,
                                                 QSharedPointer<CloudNetPDSBase> net,
                                                 CloudNetUploadPDSResponse& response,
                                                 const QMap<QString, QString>& params) {
    if (!task || !net) return task::Failed;
    QElapsedTimer timer;
    timer.start();
    const auto file = task.dynamicCast<CloudFile>();
    const int space = task->businessType;
    qint64 code = file && isRenewal(*file, space) ? lookAtFormer(*net, space, *file) : task::Ok;
    if (code == task::Ok) code = uploadComplete(net, response, space, params);
    CLOUD_LOG(level::info) << task->getlocalPath() << ",Thread Id:" << quintptr(QThread::currentThreadId())
                           << ",uploadComplete Execution Time: " << timer.elapsed() << "ms";
    if (code == task::Ok) {
        if (!response.m_strThumbnailUrl.isEmpty())
            keepFacts(*CloudDiskCache::instance(), task, {{CloudDiskDb::thumbnailUrl, response.m_strThumbnailUrl}});
        if (task->currentSize != task->size)
            CLOUD_LOG(level::critical) << " id = " << task->id << ", name = " << task->getname()
                                       << ", file was uploaded successful, but currentSize != size ."
                                       << "currentSize = " << task->currentSize << ", totalSize = " << task->size;
    } else {
        CLOUD_LOG(level::critical) << "uploadComplete fail. error =" << code;
        // FileChanged: somebody else may have saved other content in the file at the service. So forget that file: the
        // next try uploads a second one beside it.
        if (code == result::FileChanged) keepFacts(*CloudDiskCache::instance(), task, remote::forgotten());
        // If the service has refused, the task's next run begins a new upload. If only the answer got lost, that run
        // just reports the upload again, because all bytes are there.
        if (task::isOfService(code)) {
            keepFacts(*CloudDiskCache::instance(), task, {{CloudDiskDb::transferUrl, QString()}});
            if (file) file->uploadCompleteFailed = 1;
        }
    }
    noteVideoCapture(*task, code, code != result::FileChanged);
    return code;
}

// ---- deleting tasks; details of families and groups ----

// Doesn't ask the service: the PDS API has no request to drop an upload. The service never shows an upload that isn't
// complete.
static qint64 deleteKnown(const QSharedPointer<CloudFile>& file, const char* keyName, const QString& key, bool both) {
    if (!file)
        CLOUD_LOG(level::critical) << keyName << key << ", parameter inputed is error.";
    else if (both)
        CloudDiskCache::instance()->deleteDB(file->getlsid());
    return task::Ok;
}

qint64 CloudDiskPDSManager::deleteUploadTask(int id, bool first, bool second) {
    return deleteKnown(CloudDiskCache::instance()->getCloudFileById(id), ", id = ", QString::number(id),
                       first && second);
}

qint64 CloudDiskPDSManager::deleteUploadTask(QString lsid, bool first, bool second) {
    return deleteKnown(CloudDiskCache::instance()->getCloudFileByLsid(lsid), ", lsid = ", lsid, first && second);
}

namespace {

// Keeps the details of families and groups for a minute: each upload to them needs these, but they hardly ever change.
// After a new login they are requested again.
class SpaceDetails {
    using Clock = std::chrono::steady_clock;
    using Detail = QMap<QString, QString>;

public:
    bool find(const QStringList& key, Detail& detail) {
        QMutexLocker lock(&m_mutex);
        const auto known = m_all.constFind(key);
        if (known == m_all.constEnd() || known->first < Clock::now()) return false;
        detail = known->second;
        return true;
    }
    void keep(const QStringList& key, const Detail& detail) {
        QMutexLocker lock(&m_mutex);
        const auto now = Clock::now();
        for (auto it = m_all.begin(); it != m_all.end();) it = it->first < now ? m_all.erase(it) : std::next(it);
        m_all[key] = {now + std::chrono::minutes(1), detail};
    }

private:
    QMutex m_mutex;
    QHash<QStringList, std::pair<Clock::time_point, Detail>> m_all;
};

}  // namespace

qint64 CloudDiskPDSManager::queryCloudDetail(int businessType, const QString& cloudId, const QString& userId,
                                             QMap<QString, QString>& detail) {
    CLOUD_LOG(level::info) << ", nBusinessType = " << businessType << ", cloudId = " << cloudId
                           << ", accountUserId = " << userId;
    if (!isSharedSpace(businessType)) {
        CLOUD_LOG(level::warning) << ", data error";
        return -1;
    }
    const QString account = CloudDiskCache::instance()->accountName();
    AccountLogin::AccountData login;
    AccountManager::instance()->getAccountInfo(account, login);
    static SpaceDetails& known = *new SpaceDetails;
    const QStringList key{account, QString::number(login.loginId), cloudId, userId};
    if (known.find(key, detail)) return task::Ok;
    QMap<QString, QString> told;
    qint64 code = task::Ok;
    if (const auto client = CloudNetFactory::create(account, businessType, {}, &code)) {
        // Prefer the id of the tasks' account: userId may belong to another user, who has logged in meanwhile.
        AccountManager::instance()->getAccountInfo(account, login);
        code = client->queryCloudDetail(cloudId, login.userDomainId.isEmpty() ? userId : login.userDomainId, told);
    }
    if (!told.isEmpty()) known.keep(key, told);
    detail.insert(told);
    return code;
}
