#include "mountupload.h"

#include "cache/sameness.h"
#include "disk/taskfacts.h"

SliceScheduler& MountUpload::scheduler() {
    constexpr qint64 SmallestForMany = 30 << 20;
    return m_stamp.size < SmallestForMany ? m_few : m_many;
}

qint64 MountUpload::goAndComplete() {
    qint64 code = go();
    if (code == task::Ok && !isAtService()) {
        code = complete();
        // It may have half of what somebody was writing. One that has gone meanwhile has no other copy.
        const FileStamp now = fileStamp(m_path);
        if (code == task::Ok && now.exists() && now != m_stamp) return result::FileChanged;
    }
    if (code == task::ParentNotRepaired) code = task::ParentMissing;  // as the service has said
    return code == task::RapidUpload ? qint64(task::Ok) : code;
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

qint64 MountUpload::findUnheard(CloudNetUploadRequestPDSParam& request) {
    const bool isBegun = !m_file->getsid().isEmpty();  // then the contents have been compared before
    if (!m_file->getHASH().isEmpty()) {                // it isn't the first request
        const bool isSame = same::isStampOf(*m_file, m_stamp) || (!isBegun && hasSameContent());
        if (isStopped()) return task::StopRequested;
        const qint64 code = isSame ? findCopy(request.folderID) : qint64(task::Ok);
        if (code != task::Ok || response().m_bExist) return code;
    }
    // What was begun is given up, and the next request a first one.
    if (isBegun) keepFacts(store(), m_file, {{CloudDiskDb::sid, QString()}, {CloudDiskDb::taskId, QString()}});
    return task::Ok;
}
