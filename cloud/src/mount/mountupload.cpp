#include "mountupload.h"

#include <QSet>

#include "base/async/guarded.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "disk/taskfacts.h"
#include "net/netclient.h"
#include "platform/lasting.h"

// The lsids of uploads that goAndComplete() has begun again because their folder was deleted.
static Guarded<QSet<QString>>& begunAgain() { return lasting<begunAgain>(); }

SliceScheduler& MountUpload::scheduler() {
    constexpr qint64 SmallestForMany = 30 << 20;
    return m_stamp.size < SmallestForMany ? m_few : m_many;
}

// Replaces codes that callers of an upload needn't know.
static qint64 ending(qint64 code) {
    if (code == task::ParentNotRepaired) return task::ParentMissing;  // ParentNotRepaired only tells go() to give up
    return code == task::RapidUpload ? task::Ok : code;
}

qint64 MountUpload::begin() {
    const qint64 code = prepare();
    m_file->setTransferUrlFromBatchCreateItf(code == task::Ok && !isAtService());
    return ending(code);
}

// Calls go(), and repeats it if the local file is saved meanwhile. That adds no second file, because the service only
// keeps what complete() has reported. Exception: the service knew the old content, and its answer got lost.
// If a program saves the file all the time, returns FileChanged.
qint64 MountUpload::untilUnchanged() {
    constexpr int MostTries = 3, MsToFinishWriting = 1000;
    for (int tries = 1;; ++tries) {
        qint64 code = go();
        if (isAtService()) return code;  // after a change, another try would add a second file
        if (code == task::Ok && lookForChange() && fileStamp(m_path).exists()) code = result::FileChanged;
        if (code != result::FileChanged || tries == MostTries) return code;
        NetClient::pause(MsToFinishWriting);
    }
}

qint64 MountUpload::goAndComplete() {
    const auto send = [this] {
        const qint64 code = untilUnchanged();
        return code == task::Ok && !isAtService() ? complete() : code;
    };
    qint64 code = send();
    // The file's folder was deleted meanwhile. A new upload has it made again. If this happens once more before the file
    // has arrived, the task fails: somebody may not want the folder.
    if (code == task::ParentMissing && !begunAgain()->contains(m_lsid)) {
        begunAgain()->insert(m_lsid);
        code = send();
    }
    if (ending(code) == task::Ok) begunAgain()->remove(m_lsid);
    // If the local file has changed meanwhile, the service has an older content, and another try would add a second
    // file. So return an error, unless the file is gone: then nothing better can be sent.
    if (code == task::Ok && !isAtService() && lookForChange() && fileStamp(m_path).exists()) return result::FileChanged;
    return ending(code);
}

// Tells the service that the file is complete. Repeating this request does no harm, because it names the upload.
qint64 MountUpload::complete() {
    if (isStopped()) return task::StopRequested;
    // Note in the file's row that all bytes were sent. If the user stops the file now, CloudMountCache::deleteAll() has
    // to know this, also after a restart.
    store().rows().withNextWrite({m_file, {CloudDiskDb::currentSize}});
    const qint64 code = ask([this] { return m_client->uploadComplete(response(), m_space); });
    if (code == task::Ok && !response().m_strThumbnailUrl.isEmpty())
        keepFacts(store(), m_file, {{CloudDiskDb::thumbnailUrl, response().m_strThumbnailUrl}});
    // After an error of the service, the next attempt begins a new upload.
    if (task::isOfService(code)) keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, QString()}});
    return code != task::Ok && isStopped() ? task::StopRequested : code;
}

qint64 MountUpload::recreateFolder() {
    queueFolderAbove(store(), m_file);
    return task::ParentNotRepaired;
}

// Returns true if no request has gone since beginUploads() has noted the file's hash. Then the service doesn't have it.
bool MountUpload::isAnnounced() const {
    return !m_announced.contentHash.isEmpty() && m_announced.contentHash == m_file->getHASH() &&
           m_file->getsid().isEmpty() && !remote::hasUploadId(*m_file);
}

CloudNetUploadRequestPDSParam MountUpload::describe() {
    CloudNetUploadRequestPDSParam request = PdsUpload::describe();
    request.announceFunc = [this, announce = request.announceFunc](const AnnouncedUpload& upload) {
        const bool isNoted =
            isAnnounced() && upload.contentHash == m_announced.contentHash && upload.source == m_announced.source;
        m_announced = {};  // this request may create the file: from now on findFormer() has to search for it
        return isNoted || announce(upload);
    };
    return request;
}

qint64 MountUpload::findFormer(CloudNetUploadRequestPDSParam& request) {
    if (isAnnounced()) return task::Ok;
    const bool isBegun = !m_file->getsid().isEmpty();
    if (!m_file->getHASH().isEmpty()) {  // an earlier request may have created the file
        // If an upload had begun, UploadRun::attempt() has normally compared the content already. So if the local
        // file's size or date still differs from the stored one, the content has changed, and isn't compared again.
        const bool isToCompare = !isBegun || same::mayBeUnwritten(*m_file, m_stamp);
        const bool isSame = same::isStampOf(*m_file, m_stamp) || (isToCompare && hashAndCompare());
        if (isStopped()) return task::StopRequested;
        const qint64 code = isSame ? findCopy(request.folderID) : task::Ok;
        if (code != task::Ok || response().m_bExist) return code;
    }
    // Gives up the upload that had begun: the next request creates a new one.
    if (isBegun) keepFacts(store(), m_file, {{CloudDiskDb::sid, QString()}, {CloudDiskDb::taskId, QString()}});
    return task::Ok;
}
