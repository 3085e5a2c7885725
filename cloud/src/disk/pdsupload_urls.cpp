
#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "base/files/filedigest.h"
#include "base/limits.h"
#include "base/refused.h"
#include "base/settings.h"
#include "base/text/errorcodemanagement.h"
#include "cache/clouddiskcache.h"
#include "cache/folderstatscounter.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/foldercreation.h"
#include "disk/formerversion.h"
#include "disk/pdsupload.h"
#include "disk/taskfacts.h"
#include "folderrepair.h"
#include "net/spaces/groupdynamicpublish.h"
#include "net/uploadhashpermits.h"
#include "platform/lasting.h"
#include "schedule/taskprocessthread.h"
#include "transfer/quicksend.h"
#include "transfer/transferprogress.h"

namespace {

constexpr int AddressesAtOnce = 100;
constexpr int KeepName = 3;

bool isSha1(const QString& name) { return name.compare("sha1", Qt::CaseInsensitive) == 0; }

// True if the service has refused the request. After any other failure, the service may have carried it out.
bool isAnswer(qint64 code) { return task::isOfService(code) || ErrorCodeManagement::isNoRetryErrorCode(code); }

// The ids of the posts that findGroupPost() has published, by upload.
Guarded<QHash<QString, QString>>& groupPosts() { return lasting<groupPosts>(); }

}  // namespace

// Each attempt decides again whether the file is sent in parts, because the local file may have grown.
void PdsUpload::chooseForm() {
    const bool mayBeSliced = !SettingsSingleton::instance()->getValue("NotSupportsSliceUpload", false).toBool();
    m_isSliced = mayBeSliced && m_stamp.size >= limits::SmallestSlicedUpload;
}

// ---- Continuing an upload

// Returns ParentMissing if there is nothing to continue.
qint64 PdsUpload::resume() {
    chooseForm();
    m_response.m_strFileId = m_file->getsid();
    m_response.m_strUploadId = m_file->gettaskId();
    m_response.m_strContentHash = m_file->getHASH();
    m_response.sliceQueue = m_isSliced ? &m_parts.slices : nullptr;
    if (m_isSliced) {
        if (m_parts.slices.isEmpty()) CloudDiskDb::instance()->fetchSliceUploadInfo(m_lsid, m_parts.slices);
        if (m_parts.slices.isEmpty()) return task::ParentMissing;
    } else if (m_file->isTransferUrlFromBatchCreateItf()) {  // its address is new: don't fetch another
        m_file->setTransferUrlFromBatchCreateItf(false);
        return task::Ok;
    }
    const qint64 code = fetchAddresses(true);
    continueAt(m_isSliced ? sumSliceBytes(m_parts.slices, m_stamp.size) : 0);
    if (code != task::Ok)
        CLOUD_LOG(level::critical) << " name = " << m_file->getname()
                                   << ", updateUploadTaskUrl failed.,  error = " << code;
    if (code == task::Ok && m_file->getcontentHash().isEmpty()) return checkFormer();
    if (!saysForgotten(code)) return code;
    const qint64 end = askForEnd();
    if (end == task::Ok) finishWithoutTransfer(STAGE_DONE);
    return end;
}

// Checks an upload that was begun before a restart or login, and that may replace a file at the service. If somebody
// has saved other content in that file since, returns ParentMissing. Then a new upload begins.
qint64 PdsUpload::checkFormer() {
    QString there;
    qint64 code = lookAtFormer(*m_client, m_space, *m_file, &there);
    // On the mounted drive, an upload replaces nothing. So it doesn't matter whether its folder was moved.
    if (code == task::Ok && !there.isEmpty() && m_space != MountedPds) code = missMovedFolder();
    if (code == task::Ok) m_file->setcontentHash(announcedDigest(*m_file, m_space));
    return code == result::FileChanged ? task::ParentMissing : code;
}

// The service doesn't know the upload, maybe because it is complete and only the answer got lost. A new upload could
// then create a second file. So this reports the upload as complete once more. Returns 0 if it is complete,
// ParentMissing if it isn't, and any other code if that stays unknown.
qint64 PdsUpload::askForEnd() {
    CloudNetUploadPDSResponse begun;
    begun.m_strFileId = m_file->getsid();
    begun.m_strUploadId = m_file->gettaskId();
    begun.m_strContentHash = m_file->getHASH();
    const qint64 code = isSharedSpace(m_space) ? m_client->uploadComplete(m_space, m_params, begun)
                                               : m_client->uploadComplete(begun, m_space);
    return saysForgotten(code) || isAnswer(code) ? task::ParentMissing : code;
}

// The service no longer knows the address of an upload that it completes or has completed. A killed process may have
// requested that. Returns 0 if the upload is complete, or UrlExpired if the bytes still have to be sent.
qint64 PdsUpload::askWhyGone() {
    const qint64 end = askForEnd();
    if (end == task::Ok) finishWithoutTransfer(STAGE_DONE);
    return end == task::ParentMissing ? result::UrlExpired : end;
}

bool PdsUpload::hashAndCompare() {
    const QString known = m_file->getHASH();
    if (known.isEmpty()) return false;
    CLOUD_LOG(level::critical) << " local file lastModified was changed. file name = " << m_path;
    const FolderStatsHold hold(m_file);
    const UploadHashPermitGuard permit(m_path, [this] { return isStopped(); });
    if (permit.result() != task::Ok) return false;
    const bool usesSha1 = isSharedSpace(m_space) ? isSha1(m_params.value("hashName"))
                                                 : m_client->hashAlgorithm() == QCryptographicHash::Sha1;
    m_file->status2 = STAGE_HASHING;
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse now;
    now.sliceQueue = &parts;
    const qint64 code = CloudNetPDSBase::makeUploadSlice(
        m_path, m_stamp.size, now, usesSha1 ? QCryptographicHash::Sha1 : QCryptographicHash::Sha256,
        [this] { return isStopped(); }, [this](int percent) { m_file->calcMd5Progress = percent; });
    m_file->status2 = STAGE_DATA;
    return keepIfSame(known, code == task::Ok ? now.m_strContentHash : QString());
}

// Fetches addresses for the next parts that have none. With allExpired, all unfinished parts need new ones.
//
// This needs no lock. During the transfer, the SliceCoordinator calls it on its thread, and only that thread changes
// the parts' records. No part is being sent while it gets an address.
qint64 PdsUpload::fetchAddresses(bool allExpired) {
    QString newest;
    qint64 code = task::Ok;
    if (!m_isSliced) {
        code = m_client->getUploadUrl(m_response, newest, m_path, m_stamp.size, m_space, m_params);
    } else {
        QVector<int> lacking;
        for (int index = 0; index < m_parts.slices.size(); ++index) {
            SliceUploadInfo& part = m_parts.slices[index];
            if (part.state == SliceFinished) continue;
            if (allExpired) {
                part.uploadUrl.clear();
                part.cdnUploadUrl.clear();
                part.state = SliceWaiting;
                part.sendBytes = 0;
            }
            if (part.uploadUrl.isEmpty() && lacking.size() < AddressesAtOnce) lacking.append(index);
        }
        if (lacking.isEmpty()) return task::Ok;
        code = m_client->getUploadUrl(m_response, newest, m_path, m_stamp.size, lacking, m_space, m_params);
        CLOUD_LOG(code == task::Ok ? level::info : level::critical)
            << " fetch upload slice urls. name = " << m_file->getname() << ", lsid = " << m_lsid
            << ", request part count = " << lacking.size() << ", err = " << code;
    }
    // keepUpload() has cleared the address if a restart mustn't continue this upload. Then don't store a new one.
    const bool mayGoOn = !m_file->gettransferUrl().isEmpty();
    if (code == task::Ok && mayGoOn && !newest.isEmpty())
        keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, newest}});
    return code;
}

// ---- Beginning a new upload

qint64 PdsUpload::create() {
    if (isStopped()) return task::StopRequested;
    chooseForm();
    setStage(STAGE_BEGUN);
    m_response = {};
    m_former.clear();
    m_parts.slices.clear();
    m_response.sliceQueue = m_isSliced ? &m_parts.slices : nullptr;
    CloudNetUploadRequestPDSParam request = describe();
    if (request.folderID.isEmpty()) {
        CLOUD_LOG(level::critical) << ", parentSID is empty. parentSID = , name = " << m_file->getname()
                                   << "id = " << m_file->id;
        const bool isDeleted = m_file->id != -1 && store().isDeleted(m_file->id);
        return isDeleted ? task::UploadStopped : task::Failed;
    }
    qint64 code = findGroupPost(request);
    if (code == task::Ok) code = askForUpload(request);
    if (code != task::Ok)
        return REFUSED(code) << " id = " << m_file->id << ", name = " << m_file->getname()
                             << ", get upload task error. err = " << code;
    // If the service has the file already, accept that even if the local file has changed since it was hashed: another
    // request would create a second file.
    const bool isThere = m_response.m_bRapidUpload || m_response.m_bExist;
    if (!isThere && fileStamp(m_path) != m_stamp) return result::FileChanged;  // the hash may be of an older content
    m_isStale = false;
    if (!m_response.m_strThumbnailUrl.isEmpty())
        keepFacts(store(), m_file, {{CloudDiskDb::thumbnailUrl, m_response.m_strThumbnailUrl}});
    if (isThere) {
        finishWithoutTransfer(m_response.m_bRapidUpload ? STAGE_RAPID : STAGE_DONE);
        return m_response.m_bRapidUpload ? task::RapidUpload : task::Ok;
    }
    if (m_response.m_strUploadId.isEmpty()) return task::Failed;
    keepUpload();
    return task::Ok;
}

CloudNetUploadRequestPDSParam PdsUpload::describe() {
    CloudNetUploadRequestPDSParam request;
    request.folderID = m_file->getpsid();
    request.lsid = m_lsid;
    request.renamePolicy = m_file->uploadCompleteFailed.fetchAndStoreOrdered(0)
                               ? int(CloudNetUploadRequestPDSParam::NoSecondCopy)
                               : KeepName;
    request.localPath = m_path;
    request.size = m_stamp.size;
    request.seqNo = m_file->getseqNo();
    request.dynamicId = m_file->getDynamicId();
    request.firstLevel = m_file->getplsid().isEmpty() ? 0 : 1;
    request.businessType = m_space;
    if (!m_params.isEmpty()) {
        request.groupId = m_file->getbusinessRootSid();
        if (request.groupId.isEmpty()) request.groupId = m_params.value("groupId");
        if (isSha1(m_params.value("hashName"))) request.hashAlgorithm = QCryptographicHash::Sha1;
    }
    request.stopFunc = [this] { return isStopped(); };
    request.announceFunc = [this](const AnnouncedUpload& upload) {
        m_md5 = upload.md5;
        return keepAnnounced(store(), {{m_lsid, upload}}).isEmpty();
    };
    request.hashProgressFunc = [this](int percent) {
        m_file->status2 = percent < 100 ? STAGE_HASHING : STAGE_BEGUN;
        m_file->calcMd5Progress = qBound(0, percent, 100);
    };
    return request;
}

// A file in a group belongs to a post there, together with all other files of its request. After a restart a task may
// have lost its post. Then this publishes a new one, which all files of the same top folder share.
qint64 PdsUpload::findGroupPost(CloudNetUploadRequestPDSParam& request) {
    if (request.businessType != GroupSpace || !request.dynamicId.isEmpty() || request.groupId.isEmpty())
        return task::Ok;
    const QString account = m_client->getAccountName();
    const QString upload = account + '_' + request.groupId + '_' + TaskProcessThread::uploadRootKey(m_file);
    const NameInWork turn(upload, request.stopFunc);
    if (!turn.isMine()) return task::StopRequested;
    qint64 code = task::Ok;
    request.dynamicId = groupPosts()->value(upload);
    if (request.dynamicId.isEmpty()) {
        const bool isRoot = request.folderID.compare(request.groupId, Qt::CaseInsensitive) == 0;
        code =
            GroupDynamicPublish(account).publishLocalDynamic(request.groupId, 1, GroupDynamicPublish::Other, {},
                                                             isRoot ? QString() : request.folderID, request.dynamicId);
    }
    if (code == task::Ok) {
        groupPosts()->insert(upload, request.dynamicId);
        m_file->setDynamicId(request.dynamicId);
        CLOUD_LOG(level::info) << ", resume recover dynamicId = " << request.dynamicId << ", id = " << m_file->id;
    } else {
        CLOUD_LOG(level::critical) << "resume recover dynamicId publishLocalDynamic failed, id = " << m_file->id
                                   << ", name = " << m_file->getname() << ", err = " << code;
    }
    return code;
}

qint64 PdsUpload::askForUpload(CloudNetUploadRequestPDSParam& request) {
    const FolderStatsHold hold(m_file);
    if (const qint64 unknown = findFormer(request)) return unknown;
    if (m_response.m_bExist) return task::Ok;
    if (m_file->getsid().isEmpty()) {
        // Forget the old content's digests. If this run stopped before the new content is hashed, they would count as
        // the new one's.
        if (!same::isStampOf(*m_file, m_stamp))
            keepFacts(store(), m_file, {{CloudDiskDb::HASH, QString()}, {CloudDiskDb::MD5, QString()}});
        // If the record still has a digest, a file from an older request may appear late at the service. The next
        // attempt finds it by this digest, so the digest of another content mustn't replace it. If the local file
        // changes before it is hashed, keepAnnounced() notices that by this stamp and keeps the old digest. Then the
        // attempt ends.
        same::noteStamp(*m_file, m_stamp);
    }
    qint64 looked = task::Ok;
    bool isFound = false;
    request.mayRepeatFunc = [&] {
        m_response.m_bExist = false;
        if (request.fileId.isEmpty()) looked = findCopy(request.folderID);
        isFound = m_response.m_bExist;
        return looked == task::Ok && !isFound;
    };
    // If the service knows the new content, the request replaces the former file at once. Hashing a large file takes
    // long, so look again whether somebody has changed the former file meanwhile.
    request.announceFunc = [&, announce = request.announceFunc](const AnnouncedUpload& upload) {
        if (m_isSliced && !request.fileId.isEmpty()) looked = lookAtFormer(*m_client, m_space, *m_file);
        return looked == task::Ok && announce(upload);
    };
    const auto ask = [&] {
        const qint64 code = m_client->getUploadFilePDSUrl(request, m_response);
        if (task::isOfService(code)) forgetAnnounced(store(), m_file);
        if (isFound) return task::Ok;
        // On the mounted drive, the service says "exists" even if the content still has to be sent.
        if (m_space == MountedPds) m_response.m_bExist = false;
        // The service already has this file, maybe not from this task. So the task won't replace it later.
        if (m_response.m_bExist) keepFacts(store(), m_file, remote::nothingIsOurs());
        if (code != task::Ok && request.renamePolicy == CloudNetUploadRequestPDSParam::NoSecondCopy)
            m_file->uploadCompleteFailed = 1;  // so describe() chooses NoSecondCopy again
        return looked == task::Ok ? code : std::exchange(looked, task::Ok);
    };
    const qint64 code = ask();
    if (code != task::ParentMissing) return code;
    CLOUD_LOG(level::critical) << " id = " << m_file->id << ", name = " << m_file->getname()
                               << ", parent folder was deleted, recreate direct parent before get upload task.";
    if (const qint64 repaired = recreateFolder()) return repaired;
    request.folderID = m_file->getpsid();
    const qint64 again = ask();
    return again == task::ParentMissing ? task::ParentNotRepaired : again;
}

FolderSearch PdsUpload::searchIn(const QString& folder) {
    return [this, folder](const NodeTest& fits, CloudFileBasePtr& found) {
        if (isSharedSpace(m_space)) return CloudDiskManager::instance()->findBeside(*m_file, fits, found);
        return findInFolder(*m_client, m_space, folder, m_file->askedAt, fits, found);
    };
}

qint64 PdsUpload::findOutcome(const QString& folder, QString& sid) {
    const QString digest = announcedDigest(*m_file, m_space);
    if (digest.isEmpty()) return isStopped() ? task::StopRequested : task::Ok;
    return ::findOutcome(
        store(), m_file, digest, searchIn(folder), [this] { return isStopped(); }, sid);
}

qint64 PdsUpload::findCopy(const QString& folder) {
    QString copy;
    const qint64 code = findOutcome(folder, copy);
    if (code != task::Ok || copy.isEmpty()) return code;
    m_response.m_strFileId = copy;
    m_response.m_bExist = true;
    return task::Ok;
}

// Searches the folder for the file that this task has uploaded, maybe days ago. If somebody has saved other content
// there, renamed or moved the file since, sid stays empty.
qint64 PdsUpload::findOwn(const QString& folder, QString& sid) {
    if (announcedDigest(*m_file, m_space).isEmpty()) return task::Ok;
    const QString name = CXFileInfo(m_path).fileName();
    const auto isIt = [&](const CloudFileBase& node) {
        const auto* const file = dynamic_cast<const CloudFile*>(&node);
        return file && file->getsid() == m_file->getsid() && same::isNameOrNumbered(file->getname(), name) &&
               isOwnVersion(*m_file, m_space, isSharedSpace(m_space) ? file->getMD5() : file->getHASH()) &&
               !isOfOtherUpload(store(), file->getsid(), *m_file);
    };
    CloudFileBasePtr found;
    const qint64 code = searchIn(folder)(isIt, found);
    if (isStopped()) return task::StopRequested;
    if (found) sid = found->getsid();
    // If the service refuses the search, return no error: the caller's next request gets the refusal, too.
    return task::isOfService(code) || task::isLasting(code) ? task::Ok : code;
}

qint64 PdsUpload::findFormer(CloudNetUploadRequestPDSParam& request) {
    const QString known = m_file->getsid(), announced = announcedDigest(*m_file, m_space);
    // `ours` gets the id of a file that comes from this task. If it stays empty, the upload replaces nothing.
    QString ours, there = announced;
    qint64 code = task::Ok;
    switch (remote::state(*m_file)) {
        case remote::State::None:
        case remote::State::MaybeThere: code = findOutcome(request.folderID, ours); break;
        case remote::State::KnownUpload:
            code = lookAtFormer(*m_client, m_space, *m_file, &there);
            if (code == task::Ok) ours = known;
            if (code == result::FileChanged) code = task::Ok;  // somebody else has edited it: `ours` stays empty
            break;
        case remote::State::KnownFile: code = findOwn(request.folderID, ours); break;
        case remote::State::NotOurs: break;
    }
    if (code != task::Ok) return code;
    const bool isThis = !there.isEmpty() && there.compare(announced, Qt::CaseInsensitive) == 0;
    // contentHash is empty if the upload was begun before a restart or login, for example. Since then the user may have
    // emptied the memory card, and the path may lead to a new picture. So on memory cards, which don't keep when a
    // folder was created, a changed file doesn't replace the uploaded one.
    const bool mayBeOther = m_file->getcontentHash().isEmpty() && !same::isFolderKnown(*m_file);
    bool isWhole = !ours.isEmpty() && isThis && same::isStampOf(*m_file, m_stamp);
    // If only the time of the last change differs, for example, the content decides. Otherwise an unchanged picture would
    // get a second copy.
    if (mayBeOther && !isWhole && !ours.isEmpty() && isThis && same::mayBeUnwritten(*m_file, m_stamp)) {
        isWhole = hashAndCompare();
        if (isStopped()) return task::StopRequested;
        if (!isWhole && fileStamp(m_path) != m_stamp) return result::FileChanged;  // or its disk was taken out
    }
    // True if an earlier upload of this file seems complete, not only begun.
    const bool hadCome = !there.isEmpty() && (!known.isEmpty() || !ours.isEmpty());
    if (hadCome && !isWhole)
        if (const qint64 moved = missMovedFolder()) return moved;
    if (mayBeOther && !isWhole && !there.isEmpty()) ours.clear();
    if (ours != known) {
        TaskFacts facts{{CloudDiskDb::sid, ours}, {CloudDiskDb::taskId, QString()}};
        if (ours.isEmpty()) facts += remote::nothingIsOurs();
        keepFacts(store(), m_file, facts);
    }
    if (ours.isEmpty()) return task::Ok;
    m_response.m_bExist = isWhole;
    if (isWhole)
        m_response.m_strFileId = ours;
    else
        request.fileId = ours;
    // m_former is the digest of the content that this upload replaces. If the file at the service has no content yet,
    // the content that this task announced earlier may still arrive, so take its digest.
    m_former = there.isEmpty() ? announced : there;
    return task::Ok;
}

// If somebody has moved the target folder at the service, nothing in it may be replaced. Then the task forgets the ids
// of this folder and of its file, and waits until the folder is made again.
qint64 PdsUpload::missMovedFolder() {
    const CloudFileBasePtr folder = store().at(m_file->getplsid());
    const qint64 code = CloudDiskPDSManager::instance()->queueMovedDirs(folder);
    if (code != task::Ok || !folder || folder->getsid() == m_file->getpsid()) return code;
    keepFacts(store(), m_file, TaskFacts{{CloudDiskDb::psid, QString()}} + remote::forgotten());
    return task::ParentNotRepaired;
}

// Creates the file's vanished folder again, unless the user has chosen this folder as the upload's target. Then the
// task keeps the folder's id, so that a later start works if the user has restored it.
qint64 PdsUpload::recreateFolder() {
    if (isSharedSpace(m_space)) {  // the folder's own task makes it again, by the classic API
        queueFolderAbove(store(), m_file);
        return task::ParentNotRepaired;
    }
    const qint64 code = FolderRepair::recreate(m_file->getplsid(), m_file->getpsid(), [this] { return isStopped(); });
    const auto folder = CloudDiskCache::instance()->getCloudFolderByLsid(m_file->getplsid());
    if (!folder || folder->operType != OperUpload) return code;
    keepFacts(store(), m_file, {{CloudDiskDb::psid, folder->getsid()}});  // if empty, the task waits for the folder
    return code;
}

// Stores the task and its parts in one transaction, so that they match after a crash.
void PdsUpload::keepUpload() {
    // If the task's row already has the hash, findOutcome() finds the file at the service by hash and name after a
    // crash. Then the other fields of a small file needn't be written at once.
    const bool canBeFound = !isSharedSpace(m_space) && remote::mayBeOurs(*m_file) &&
                            m_file->getHASH() == m_response.m_strContentHash &&
                            m_response.m_strFileName == CXFileInfo(m_path).fileName();
    for (SliceUploadInfo& part : m_parts.slices) {
        part.sid = m_response.m_strFileId;
        part.lsid = m_lsid;
    }
    TaskRows::Due row = putFacts(store(), m_file,
                                 {{CloudDiskDb::taskId, m_response.m_strUploadId},
                                  {CloudDiskDb::sid, m_response.m_strFileId},
                                  {CloudDiskDb::transferUrl, m_response.m_strUploadUrl},
                                  {CloudDiskDb::localUpdateTime, CXFileInfo(m_path).lastModified()},
                                  {CloudDiskDb::currentSize, 0}});
    const auto known = row.task.dynamicCast<CloudFile>();
    if (!known) return;
    noteContent(row);
    known->setcontentHash(m_former.isEmpty() ? announcedDigest(*known, m_space) : m_former);
    TaskRows& rows = store().rows();
    if (canBeFound && !m_isSliced && m_stamp.size <= largestQuickSend) return rows.withNextWrite(row);
    CloudDiskDb& database = *CloudDiskDb::instance();
    DbTransaction transaction(database);
    database.deleteSliceUploadInfo(m_lsid);
    if (m_isSliced && !database.addSliceUploadInfo(m_parts.slices))
        CLOUD_LOG(level::critical) << " SliceUpload slices count = " << m_parts.slices.size()
                                   << "|filename=" << m_file->getname() << "|lsid=" << m_lsid
                                   << "addSliceUploadInfo return failed!";
    rows.now({row});
    if (transaction.commit()) return;
    // The transaction was rolled back, for example because the local disk is full. If parts of an older upload are
    // still stored, the next run would continue with them, and bytes would be missing. If the address is cleared, the
    // next run begins a new upload.
    QVector<SliceUploadInfo> older;
    if (m_isSliced) database.fetchSliceUploadInfo(m_lsid, older);
    if (!older.isEmpty()) known->settransferUrl({});
    rows.later({row});
}

// Notes the digests and the stamp of the content that the service has, or is about to get.
void PdsUpload::noteContent(TaskRows::Due& row) {
    const auto file = row.task.dynamicCast<CloudFile>();
    if (!file || m_response.m_strContentHash.isEmpty()) return;
    file->setHASH(m_response.m_strContentHash);
    if (!m_md5.isEmpty()) file->setMD5(m_md5);
    same::noteStamp(*file, m_stamp);
    row.fields += {CloudDiskDb::HASH, CloudDiskDb::MD5, CloudDiskDb::localStamp};
}

void PdsUpload::finishWithoutTransfer(int stage) {
    m_isAtService = true;
    TaskRows::Due row = putFacts(store(), m_file,
                                 {{CloudDiskDb::sid, m_response.m_strFileId},
                                  {CloudDiskDb::status2, stage},
                                  {CloudDiskDb::currentSize, m_stamp.size},
                                  {CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc()}});
    noteContent(row);
    if (row.task) store().rows().now({row});
    CloudDiskDb::instance()->deleteSliceUploadInfo(m_lsid);
    CLOUD_LOG(level::warning) << "persist pds upload no-need finish |lsid=" << m_lsid
                              << "|sid=" << m_response.m_strFileId << "|status2=" << stage << "|size=" << m_stamp.size;
}

void PdsUpload::forget() {
    CloudDiskDb::instance()->deleteSliceUploadInfo(m_lsid);
    keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, QString()}, {CloudDiskDb::currentSize, 0}});
}
