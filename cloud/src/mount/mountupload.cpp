#include "mountupload.h"

#include "cache/sameness.h"
#include "disk/taskfacts.h"

SliceScheduler& MountUpload::scheduler() {
    constexpr qint64 SmallestForMany = 30 << 20;
    return m_stamp.size < SmallestForMany ? m_few : m_many;
}

// What the caller of an upload hears.
static qint64 ending(qint64 code) {
    if (code == task::ParentNotRepaired) return task::ParentMissing;  // as the service has said
    return code == task::RapidUpload ? qint64(task::Ok) : code;
}

qint64 MountUpload::begin() {
    const qint64 code = prepare();
    m_file->setTransferUrlFromBatchCreateItf(code == task::Ok && !isAtService());
    return ending(code);
}

qint64 MountUpload::goAndComplete() {
    qint64 code = go();
    if (code == task::Ok && !isAtService()) {
        code = complete();
        // It may have half of what somebody was writing. One that has gone meanwhile has no other copy.
        if (code == task::Ok && hasChanged() && fileStamp(m_path).exists()) return result::FileChanged;
    }
    return ending(code);
}

// A lost answer is no reason to send anything again: the service knows which upload is meant.
qint64 MountUpload::complete() {
    if (isStopped()) return task::StopRequested;
    const qint64 code = ask([this] { return m_client->uploadComplete(response(), m_space); });
    if (code == task::Ok && !response().m_strThumbnailUrl.isEmpty())
        keepFacts(store(), m_file, {{CloudDiskDb::thumbnailUrl, response().m_strThumbnailUrl}});
    if (task::isOfService(code)) keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, QString()}});  // it begins anew
    return code != task::Ok && isStopped() ? qint64(task::StopRequested) : code;
}

qint64 MountUpload::makeFolderAnew() {
    makeAnewAbove(store(), m_file);
    return task::ParentNotRepaired;
}

// As it was noted, and without an upload.
bool MountUpload::isAnnounced() const {
    return !m_announced.contentHash.isEmpty() && m_announced.contentHash == m_file->getHASH() &&
           m_file->getsid().isEmpty() && m_file->gettaskId().isEmpty();
}

CloudNetUploadRequestPDSParam MountUpload::describe() {
    CloudNetUploadRequestPDSParam request = PdsUpload::describe();
    request.announceFunc = [this, announce = request.announceFunc](const AnnouncedUpload& upload) {
        const bool isNoted =
            isAnnounced() && upload.contentHash == m_announced.contentHash && upload.source == m_announced.source;
        m_announced = {};  // from now on somebody may have been asked for it
        return isNoted || announce(upload);
    };
    return request;
}

qint64 MountUpload::findFormer(CloudNetUploadRequestPDSParam& request) {
    if (isAnnounced()) return task::Ok;
    const bool isBegun = !m_file->getsid().isEmpty();
    if (!m_file->getHASH().isEmpty()) {  // it isn't the first request
        // Of a begun one that was written the contents have been compared before; whether another was only touched, maybe not.
        const bool isToCompare = !isBegun || same::mayBeUnwritten(*m_file, m_stamp);
        const bool isSame = same::isStampOf(*m_file, m_stamp) || (isToCompare && hasSameContent());
        if (isStopped()) return task::StopRequested;
        const qint64 code = isSame ? findCopy(request.folderID) : qint64(task::Ok);
        if (code != task::Ok || response().m_bExist) return code;
    }
    // What was begun is given up, and the next request a first one.
    if (isBegun) keepFacts(store(), m_file, {{CloudDiskDb::sid, QString()}, {CloudDiskDb::taskId, QString()}});
    return task::Ok;
}
