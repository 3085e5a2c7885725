#include <QElapsedTimer>
#include <QFileInfo>
#include <QThread>
#include <chrono>

#include "account/accountmanager.h"
#include "base/log.h"
#include "base/mapped.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/formerversion.h"
#include "disk/taskfacts.h"
#include "net/spaces/cloudfamilynet.h"
#include "net/spaces/cloudgroupnet.h"
#include "platform/fileattributes.h"
#include "transfer/quicksend.h"

namespace {

using Files = CloudDiskPDSManager::Files;

// Copies for a client to write into, in the order of the tasks that they stand for.
class Copies {
public:
    explicit Copies(const Files& tasks) : m_tasks(tasks) {
        for (const CloudFileBasePtr& task : tasks) {
            const auto file = task.dynamicCast<CloudFile>();
            all.append(file ? QSharedPointer<CloudFile>::create(*file).staticCast<CloudFileBase>()
                            : CloudFileBasePtr());
        }
    }

    template <class Take>  // take(the caller's own file, what the client made of it)
    void forEach(const Files& copies, Take take) const {
        for (const CloudFileBasePtr& copy : copies) {
            const int index = copy ? all.indexOf(copy) : -1;
            if (index >= 0) take(m_tasks[index].staticCast<CloudFile>(), *copy.staticCast<CloudFile>());
        }
    }
    // What was found goes to one list; what was refused or left out of the answer, to the other.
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

// Those that may no longer take the place of what the service has by their ids, as far as one request tells.
qint64 findUnclear(CloudNetPDSBase& client, const Copies& uploads, Files& unclear) {
    Files found, refused;
    for (const CloudFileBasePtr& copy : uploads.all) {
        const auto file = copy.staticCast<CloudFile>();
        if (!file || !isRenewal(*file, file->businessType)) continue;
        file->setcontentHash({});  // the answer needn't tell one
        unclear.append(copy);
    }
    if (unclear.isEmpty()) return task::Ok;
    const qint64 code = client.getBatchDownloadFileUrls(unclear, found, refused);  // writes into a copy what is there
    for (const CloudFileBasePtr& copy : qAsConst(found))
        uploads.forEach({copy}, [&](const QSharedPointer<CloudFile>& file, const CloudFile& there) {
            if (isOwnVersion(*file, file->businessType, there.getcontentHash())) unclear.removeOne(copy);
        });
    return code;
}

// What the service has given for an upload, as it stands in the record that was sent.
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
    for (const CloudFileBasePtr& copy : copies.all)  // of an earlier revision the service tells by itself only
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

// Why a file was refused isn't kept: it asks once more by itself and then hears its own reason. One that may be there
// already isn't asked for here, nor one that has an id: only PdsUpload finds out whether that may give way.
qint64 CloudDiskPDSManager::uploadBatchCreateFiles(Files& tasks, Files& succeeded, Files& failed) {
    qint64 code = task::Failed;
    const auto client = clientForBatch(tasks, code);
    if (!client) return code;
    Copies copies(tasks);
    const QStringList locked = lockedByOthers(pathsOf(tasks), std::chrono::milliseconds(100));
    Files asked, created, refused;
    for (const CloudFileBasePtr& copy : qAsConst(copies.all)) {
        const auto file = copy.staticCast<CloudFile>();
        const FileStamp stamp = file ? fileStamp(file->getlocalPath()) : FileStamp();  // before it is hashed
        if (!file || !file->getsid().isEmpty() || mayBeUnheard(*file, stamp)) continue;
        if (locked.contains(file->getlocalPath()) || same::isOfOtherFolder(*file, stamp)) continue;
        same::noteStamp(*file, stamp);
        noteFolder(*CloudDiskCache::instance(), *file);
        // The answer will tell a new one. The request says, as for a single file, that this may have come before.
        if (file->error.fetchAndStoreOrdered(0) != 0) file->uploadCompleteFailed = 1;
        asked.append(copy);
    }
    code = client->uploadBatchCreateFiles(asked, created, refused);
    // Nobody has to wait for what a refused request may still make, unless an earlier one went unheard.
    for (const CloudFileBasePtr& copy : qAsConst(asked))
        if (copy->askedAt == 0 && task::isOfService(code != task::Ok ? code : qint64(copy->error)))
            forgetAnnounced(*CloudDiskCache::instance(), copy);
    TaskRows& rows = CloudDiskCache::instance()->rows();
    Files kept;
    copies.forEach(created, [&](const QSharedPointer<CloudFile>& file, const CloudFile& copy) {
        const bool isWhole = copy.status2 == STAGE_RAPID;
        if (isWhole) noteVideoCapture(copy, task::Ok, true);
        file->setlocalStamp(copy.getlocalStamp());
        file->setcontentHash(copy.getHASH());  // it replaces nothing
        file->setTransferUrlFromBatchCreateItf(copy.isTransferUrlFromBatchCreateItf());
        TaskRows::Due row = putFacts(*CloudDiskCache::instance(), file, factsOf(copy, isWhole));
        if (const auto known = row.task.dynamicCast<CloudFile>()) {
            known->setlocalStamp(copy.getlocalStamp());
            row.fields.append(CloudDiskDb::localStamp);
            // Its row has the hash already, by which it would be found again under its own name.
            const bool canBeFound =
                !isSharedSpace(file->businessType) && copy.getname() == QFileInfo(file->getlocalPath()).fileName();
            if (!canBeFound) kept.append(known);
            canBeFound&& copy.size <= largestQuickSend ? rows.withNext(row) : rows.note({row});
        }
    });
    if (!kept.isEmpty()) rows.nowNoted(kept);  // else it would wait for what others write
    rows.deliver();                            // the others', with their ends at the latest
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
    if (!row.task) return false;  // somebody has removed it meanwhile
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
    for (int i = 0; i < tasks.size(); ++i)  // the look has taken its time
        if (copies.all[i] && task::state(tasks[i]->status) == task::State::Stopped) unclear.append(copies.all[i]);
    for (const CloudFileBasePtr& copy : qAsConst(unclear)) {
        copy->error = result::FileChanged;  // by itself it is looked at once more
        toReport.removeOne(copy);
    }
    if (!toReport.isEmpty()) code = client->batchUploadComplete(toReport);
    // Into the caller's records, which needn't be the cache's any more: whoever asked must see what was refused.
    for (int i = 0; i < tasks.size(); ++i) {
        if (copies.all[i]) tasks[i]->error = copies.all[i]->error.loadAcquire();
        if (code == task::Ok && tasks[i]->error == 0) noteVideoCapture(*tasks[i], code, true);  // others: later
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
    qint64 code = file && isRenewal(*file, space) ? lookAtFormer(*net, space, *file) : qint64(task::Ok);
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
        // It goes up anew beside what somebody else has saved there.
        if (code == result::FileChanged)
            keepFacts(*CloudDiskCache::instance(), task,
                      {{CloudDiskDb::sid, QString()},
                       {CloudDiskDb::taskId, QString()},
                       {CloudDiskDb::transferUrl, QString()},
                       {CloudDiskDb::askedAt, 0}});
        // Refused: it begins anew. When only the answer got lost, all parts are there, and it is reported again.
        if (task::isOfService(code)) {
            keepFacts(*CloudDiskCache::instance(), task, {{CloudDiskDb::transferUrl, QString()}});
            if (file) file->uploadCompleteFailed = 1;
        }
    }
    noteVideoCapture(*task, code, code != result::FileChanged);
    return code;
}

// ---- records and spaces ----

// The service isn't asked: this API has no request that takes back an upload, which is never seen there unless it ends.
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

// Every file that goes into a shared space asks for its details, which hardly ever change. They are kept for a minute,
// and for one login.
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
    QMutex m_mutex;  // guards the next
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
    // The caller names the current account, which may be another one by now.
    const auto ask = [&](auto client) -> qint64 {
        if (const qint64 failure = client.login()) return failure;
        AccountManager::instance()->getAccountInfo(account, login);
        return client.queryCloudDetail(cloudId, login.userDomainId.isEmpty() ? userId : login.userDomainId, told);
    };
    const qint64 code = businessType == GroupSpace ? ask(CloudGroupNet(account)) : ask(CloudFamilyNet(account));
    if (!told.isEmpty()) known.keep(key, told);
    detail.insert(told);
    return code;
}
