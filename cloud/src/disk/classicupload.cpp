#include "disk/classicupload.h"

#include <QElapsedTimer>
#include <QFileInfo>
#include <QUrl>
#include <algorithm>

#include "base/files/filedigest.h"
#include "base/refused.h"
#include "cache/folderstatscounter.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskstore.h"
#include "disk/foldersearch.h"
#include "disk/taskfacts.h"
#include "net/businesstype.h"
#include "net/classic/cloudnet.h"
#include "net/endpoint.h"
#include "net/patience.h"
#include "net/pds/pdsrequests.h"
#include "net/serviceclock.h"
#include "net/spaces/cloudfamilynet.h"
#include "transfer/quicksend.h"

constexpr int TakeFreeName = 2;
constexpr int TriesAfterCut = 10;  // at least a second apart
constexpr int MsToFinishWriting = 1000;

ClassicUpload::ClassicUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const Target& target)
    : UploadRun(run, file), m_target(target) {}

// True if a new upload has to begin, because there is nothing to continue. After other errors, the file may be complete
// at the service, and only the last answer lost.
bool ClassicUpload::saysForgotten(qint64 code) const {
    return code == task::ParentMissing || (code == result::FileChanged && m_isCutShort);
}

// ---- Continuing an upload

qint64 ClassicUpload::resume() {
    QSharedPointer<CloudNetUploadInfo> state;
    if (const qint64 code = askForState(state)) return code;
    if (isWholeButOpen(state)) {
        if (const qint64 code = awaitFile(state)) return code;
        if (!m_copy.isEmpty()) {
            finishWithoutTransfer(STAGE_DONE, m_copy);
            return task::Ok;
        }
    }
    const qint64 arrived = state ? state->recvSize : 0;
    const bool isOpen = state && !state->url.isEmpty();  // a finished upload has no address any more
    if (arrived > 0 && arrived == m_stamp.size && !isOpen) {
        if (const qint64 code = findArrived()) return code;
        finishWithoutTransfer(STAGE_DONE, m_file->getsid());
        return task::Ok;
    }
    const bool canGoOn = isOpen && QUrl(state->url).isValid() && arrived >= 0 && arrived < m_stamp.size;
    if (!canGoOn) return task::ParentMissing;
    if (arrived > m_furthest) resetTries();
    m_furthest = qMax(m_furthest, arrived);
    continueAt(arrived);
    keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, state->url}});
    return task::Ok;
}

bool ClassicUpload::isWholeButOpen(const QSharedPointer<CloudNetUploadInfo>& state) const {
    return state && !state->url.isEmpty() && state->recvSize > 0 && state->recvSize == m_stamp.size;
}

// The service has all bytes. It may still be assembling the file, or have finished it by now. A new upload would drop
// an unfinished file and send everything again. It is quicker to wait some seconds, and one more for each 100 MB.
qint64 ClassicUpload::awaitFile(QSharedPointer<CloudNetUploadInfo>& state) {
    const qint64 longest = 3 + m_stamp.size / 100'000'000;  // seconds
    for (qint64 waited = 0, next = 1;; next *= 2) {
        if (const qint64 code = findCopy(m_file->getMD5())) return code;
        if (!m_copy.isEmpty() || waited >= longest) return task::Ok;
        for (; waited < next; ++waited) {
            if (isStopped()) return task::StopRequested;
            NetClient::pause(1000);
        }
        if (const qint64 code = askForState(state)) return code;
        if (!isWholeButOpen(state)) return task::Ok;
    }
}

// Checks that the finished file still exists, because somebody may have deleted it. Lists its folder up to three times,
// because a new file may appear there a moment later. Uploads that this run began less than a minute ago aren't
// checked: there may be thousands, and each check lists the whole folder.
qint64 ClassicUpload::findArrived() {
    constexpr int Looks = 3, Minute = 60;
    const bool isNew = m_isOffered && m_file->askedAt > 0;
    if (isNew && ServiceClock::instance().now() - m_file->askedAt < Minute) return task::Ok;
    if (m_file->businessType == FamilyAlbumSpace && !CloudFamilyNet::isListedInAlbums(m_path)) return task::Ok;
    const auto isIt = [this](const CloudFileBasePtr& node) { return node->getsid() == m_file->getsid(); };
    for (int look = 1;; ++look) {
        QVector<CloudFileBasePtr> nodes;
        const qint64 code = listTogether(m_target.client->getAccountName(), *m_file, m_target.list, nodes);
        if (std::any_of(nodes.begin(), nodes.end(), isIt)) return task::Ok;
        const bool isFolderGone = code == task::UnknownToClassic;
        if (code != task::Ok && !isFolderGone) return code;
        const qint64 elsewhere = findMoved();
        if (!task::isLasting(elsewhere)) return elsewhere;  // it exists, or nobody knows
        if (isFolderGone || look == Looks) return task::ParentMissing;
        NetClient::pause(1000);
        if (isStopped()) return task::StopRequested;
    }
}

// Asks for the file by its id, because somebody may have moved it to another folder. Returns 0 if it exists. Only the
// personal disk has such a request; for other spaces this returns ParentMissing.
qint64 ClassicUpload::findMoved() {
    const auto personal = m_target.client.dynamicCast<CloudNet>();
    auto found = QSharedPointer<CloudFile>::create();
    return personal ? personal->getContentInfo(m_file->getsid(), found) : qint64(task::ParentMissing);
}

qint64 ClassicUpload::askForState(QSharedPointer<CloudNetUploadInfo>& state) {
    // After a cut, the line may be down for some seconds.
    const Patience patience([this] { return isStopped(); }, Patience::Harmless,
                            m_isCut ? TriesAfterCut : int(Patience::Tries));
    const qint64 code = m_target.client->getSyncUploadTaskInfo(m_file, state);
    if (code != task::Ok)
        CLOUD_LOG(level::critical) << "upload task was get failure. task ID = " << m_file->gettaskId()
                                   << " task name = " << m_file->getname() << ", err = " << code;
    return code;
}

bool ClassicUpload::hashAndCompare() {
    const QString known = m_file->getMD5();
    if (known.isEmpty()) return false;
    const FolderStatsHold hold(m_file);
    FileDigestRequest request;
    request.path = m_path;
    request.algorithm = QCryptographicHash::Md5;
    request.stop = [this] { return isStopped(); };
    m_file->status2 = STAGE_HASHING;
    const FileDigest now = digestFile(request);
    m_file->status2 = STAGE_BEGUN;
    return keepIfSame(known, now.outcome == FileDigest::Made ? now.text : QString());
}

// ---- Beginning a new upload

qint64 ClassicUpload::create() {
    if (isStopped()) return task::StopRequested;
    setStage(STAGE_BEGUN);
    if (m_target.request.folderID.isEmpty()) {
        CLOUD_LOG(level::critical) << ", parentSID is empty. parentSID = , name = " << m_file->getname()
                                   << "id = " << m_file->id;
        return m_file->id != -1 && store().isDeleted(m_file->id) ? task::UploadStopped : task::Failed;
    }
    if (const QString older = m_file->gettaskId(); !older.isEmpty()) {
        keepFacts(store(), m_file, {{CloudDiskDb::taskId, QString()}, {CloudDiskDb::transferUrl, QString()}},
                  RowWrite::AtOnce);
        m_target.drop(older);
    }
    CloudNetUploadResponse response;
    qint64 code = ask(response);
    if (code == result::FileUnreadable && fileStamp(m_path) != m_stamp) code = result::FileChanged;
    if (code == result::FileUnreadable && pds::checkLocalFileReadable(m_path) == result::NoPermission)
        code = result::NoPermission;
    if (!m_copy.isEmpty()) {
        finishWithoutTransfer(STAGE_RAPID, m_copy);
        return task::RapidUpload;
    }
    if (code != task::Ok) {
        CLOUD_LOG(level::critical) << " id = " << m_file->id << ", name = " << m_file->getname()
                                   << ", get upload task error. err = " << code;
        const bool isFolderGone = code == task::ParentMissing || code == task::UnknownToClassic;
        if (!isFolderGone || !store().at(m_file->getplsid())) return code;
        queueFolderAbove(store(), m_file);
        return task::ParentNotRepaired;
    }
    if (!response.isNeedUpload) {
        finishWithoutTransfer(STAGE_RAPID, response.contentID);
        return task::RapidUpload;
    }
    if (response.redirectionUrl.isEmpty() || response.uploadTaskID.isEmpty() || response.contentID.isEmpty())
        return REFUSED(task::Failed) << " id = " << m_file->id << ", name = " << m_file->getname()
                                     << ", taskId = " << response.uploadTaskID << ", contentId = " << response.contentID
                                     << ", getting upload data is error.";
    keepUpload(response);
    m_isStale = fileStamp(m_path) != m_stamp;  // then the digest may be of another content, so begin again
    return m_isStale ? qint64(result::FileChanged) : qint64(task::Ok);
}

// If the service has the content, the request creates the file at once. If the answer gets lost, another request would
// create a second file. So the digest is stored before the request goes out. Before another request, findCopy() looks
// for a file with this digest.
qint64 ClassicUpload::ask(CloudNetUploadResponse& response) {
    bool wasOffered = !m_file->getMD5().isEmpty();
    qint64 looked = task::Ok;
    CloudNetUploadRequestParam request = m_target.request;
    request.localPath = m_path;
    request.manualRename = TakeFreeName;
    request.seqNo = m_file->getseqNo();
    request.isStopped = [this] { return isStopped(); };
    request.mayAsk = [&](const CloudNetUploadResponse& offer, bool isUnheard) {
        if (isStopped()) return false;
        const bool isSame = m_file->getMD5().compare(offer.fileDigest, Qt::CaseInsensitive) == 0;
        const bool mayBeThere = isUnheard || (wasOffered && isSame);
        wasOffered = false;
        if (mayBeThere) looked = findCopy(offer.fileDigest);
        if (looked != task::Ok || !m_copy.isEmpty()) return false;
        // findCopy() searches for files that are newer than askedAt. So a repeated request keeps the time of the first
        // one. But if older requests have certainly created nothing, findCopy() has set askedAt to 0.
        const bool isFirst = !isSame || m_file->askedAt == 0;
        if (isFirst) keepOffer(offer.fileDigest);
        return !isStopped();  // after a logout, keepOffer() has stored nothing: don't send the request
    };
    m_copy.clear();
    m_file->status2 = STAGE_HASHING;
    const FolderStatsHold hold(m_file);
    const qint64 code = m_target.client->getUploadFileUrl(
        request, response, [this](int percent) { m_file->calcMd5Progress = percent; }, m_file->getbusinessRootSid());
    m_file->status2 = STAGE_BEGUN;
    // A refused request has created no file, so forget its digest.
    if (task::isOfService(code)) keepFacts(store(), m_file, {{CloudDiskDb::MD5, QString()}});
    return looked == task::Ok ? code : looked;
}

void ClassicUpload::keepOffer(const QString& digest) {
    const TaskRows::Due row =
        putFacts(store(), m_file, {{CloudDiskDb::MD5, digest}, {CloudDiskDb::askedAt, ServiceClock::instance().now()}});
    if (!row.task) return;
    store().rows().note({row});
    store().rows().nowNoted({row.task});  // writes the row, together with those of other threads
    m_isOffered = true;
}

qint64 ClassicUpload::findCopy(const QString& digest) {
    const auto search = [this](const NodeTest& fits, CloudFileBasePtr& found) {
        QVector<CloudFileBasePtr> nodes;
        const qint64 code = listTogether(m_target.client->getAccountName(), *m_file, m_target.list, nodes);
        const auto node = std::find_if(nodes.begin(), nodes.end(), [&](const auto& each) { return fits(*each); });
        if (node == nodes.end()) return code;
        found = *node;
        return code == task::Failed ? qint64(task::Ok) : code;  // it doesn't matter if the list lacks another file
    };
    return findOutcome(
        store(), m_file, digest, search, [this] { return isStopped(); }, m_copy);
}

void ClassicUpload::keepUpload(const CloudNetUploadResponse& response) {
    TaskRows::Due row = putFacts(store(), m_file,
                                 {{CloudDiskDb::taskId, response.uploadTaskID},
                                  {CloudDiskDb::sid, response.contentID},
                                  {CloudDiskDb::transferUrl, response.redirectionUrl},
                                  {CloudDiskDb::localUpdateTime, response.fileModifyTime},
                                  {CloudDiskDb::MD5, response.fileDigest},
                                  {CloudDiskDb::currentSize, 0}});
    const auto known = row.task.dynamicCast<CloudFile>();
    if (!known) return;
    same::noteStamp(*known, m_stamp);
    row.fields.append(CloudDiskDb::localStamp);
    m_furthest = 0;
    // The row already has the digest, by which findCopy() finds the file at the service after a crash. So a small
    // upload needn't wait until the other fields are written.
    const bool canBeFound = m_isOffered && remote::mayBeOurs(*m_file) && m_stamp.size <= largestQuickSend;
    if (canBeFound) return store().rows().withNextWrite(row);
    store().rows().note({row});
    store().rows().nowNoted({known});  // writes the row, together with those of other threads
}

void ClassicUpload::finishWithoutTransfer(int stage, const QString& sid) {
    m_isAtService = true;
    keepFacts(store(), m_file,
              {{CloudDiskDb::sid, sid}, {CloudDiskDb::status2, stage}, {CloudDiskDb::currentSize, m_stamp.size}},
              RowWrite::AtOnce);
}

// The record keeps the taskId, so that the next start can tell the service to drop this upload.
void ClassicUpload::forget() {
    keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, QString()}, {CloudDiskDb::currentSize, 0}});
}

// ---- Sending the bytes

qint64 ClassicUpload::send() {
    CloudNetUploadFileRequest request;
    request.url = m_file->gettransferUrl();
    request.taskID = m_file->gettaskId();
    request.pos = m_file->currentSize;
    request.totalSize = m_stamp.size;
    request.fileName = QFileInfo(m_path).fileName();
    QMap<QString, QString> headers;
    m_target.client->fillUploadFileHeadEx(headers, request, UploadSource);
    if (!net::mayCarryLogin(request.url)) headers.remove("Authorization");
    // When the service has all bytes, it stores the file even if the upload is stopped. So a stopped upload waits for the
    // answer, which tells whether the file has arrived. For a large film, that takes the service many seconds.
    // The upload waits only a moment if it has a next run, which finds out by itself: it is paused, or was requested
    // again. The same holds at a logout, and when the façade or the process ends.
    QElapsedTimer sinceStop;
    const auto mustEnd = [&](bool awaitsAnswer) {
        if (!isStopped()) return false;
        if (!sinceStop.isValid()) sinceStop.start();
        if (!awaitsAnswer) return true;
        if (!sinceStop.hasExpired(msForLastAnswer)) return false;
        const TaskBook& book = store().book();
        const Patience* const patience = Patience::ofThread();
        const bool hasNextRun = task::state(m_file->status) != task::State::Stopped || book.onItsWay(*m_file);
        return hasNextRun || book.isShut(Gate::Loading) || (patience && patience->breaksOff(false));
    };
    const bool isSent = request.pos == 0 && m_stamp.size <= largestQuickSend &&
                        quickPost(
                            request.url, m_path, m_stamp.size, [this] { return !isStopped(); }, headers);
    qint64 code = task::Ok;
    m_isCut = m_isCutShort = false;
    if (!isSent) {
        FileUploader uploader(request.url, m_path, request.pos, m_stamp.size - 1,
                              [&] { return m_isCut || mustEnd(uploader.awaitsAnswer()); });
        // After an interruption, the uploader would send its whole range again. So it has to stop then, and the next
        // attempt sends only what the service lacks.
        qint64 sent = 0;
        QObject::connect(&uploader, &FileUploader::bytesWritten, &uploader, [&](qlonglong bytes) {
            m_isCut = bytes < sent;
            if (!m_isCut) sent = bytes;
        });
        code = sendWhole(uploader, FileUploader::POST, headers, request.pos);
        if (m_isCut) reach(request.pos + sent);
        if (m_isCut && code == task::StopRequested && !isStopped()) code = TransferResult::NetworkFailure;
        // If the file's disk was taken out, this upload can go on later.
        if (code == result::FileChanged && !fileStamp(m_path).exists()) code = result::FileMissing;
        // If a program has made the file shorter, the service lacks some bytes. Then a new upload may begin. If this one
        // had finished, a new one would create a second file.
        QSharedPointer<CloudNetUploadInfo> state;
        m_isCutShort = code == result::FileChanged && askForState(state) == task::Ok && state &&
                       !state->url.isEmpty() && state->recvSize < m_stamp.size;
        if (m_isCutShort) NetClient::pause(MsToFinishWriting);
    } else if (lookForChange()) {
        code = result::FileChanged;
    }
    if (code == task::Ok)
        reach(m_stamp.size);
    else
        store().rows().later({{m_file, {CloudDiskDb::currentSize}}});
    return code;
}
