#include "disk/formerversion.h"

#include "cache/taskcodes.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"
#include "net/pds/answers.h"

QString announcedDigest(const CloudFile& upload, int space) {
    return isSharedSpace(space) && !upload.getHASH().isEmpty() ? upload.getMD5() : upload.getHASH();
}

bool isRenewal(const CloudFile& upload, int space) { return upload.getcontentHash() != announcedDigest(upload, space); }

bool isOwnVersion(const CloudFile& upload, int space, const QString& there) {
    const auto isThis = [&](const QString& digest) { return digest.compare(there, Qt::CaseInsensitive) == 0; };
    // While the upload isn't complete (it has a taskId), the service still has the task's older content, whose
    // digest is contentHash. If that content is there later, somebody has restored it, so it isn't the task's any more.
    const bool isFormer = !upload.gettaskId().isEmpty() && isThis(upload.getcontentHash());
    return !there.isEmpty() && (isFormer || isThis(announcedDigest(upload, space)));
}

qint64 lookAtFormer(CloudNetPDSBase& client, int space, const CloudFile& upload, QString* digest) {
    qint64 code = task::Ok;
    QString there;
    bool isThere = false;
    if (isSharedSpace(space)) {
        CloudFileBasePtr found;
        const auto hasId = [&](const CloudFileBase& node) { return node.getsid() == upload.getsid(); };
        code = CloudDiskManager::instance()->findBeside(upload, hasId, found);
        const auto file = found.dynamicCast<CloudFile>();
        isThere = bool(file);
        there = file ? file->getMD5() : QString();
    } else {
        CloudNetDownloadRequestPDSParam request;
        CloudNetDownloadPDSResponse details;
        request.businessType = space;
        request.fileId = upload.getsid();
        code = client.getDownloadFilePDSUrl(request, details);
        isThere = code == task::Ok || code == pds::ContentRefused;
        there = details.m_strContentHash;
    }
    const bool isRefused = task::isOfService(code) || task::isLasting(code) || code == net::Unusable;
    if (code == task::StopRequested || (!isThere && code != task::Ok && !isRefused)) return code;
    if (digest) *digest = there;
    // True if the service has no content that could get lost. While the file's first upload isn't complete, the service
    // gives no address for a download (net::Unusable). After a refusal that isn't listed here, somebody else's content
    // may be there.
    const bool isNothing = !isThere && (code == task::Ok || task::isForgottenUpload(code) ||
                                        (code == net::Unusable && upload.getcontentHash().isEmpty()));
    return isNothing || isOwnVersion(upload, space, there) ? qint64(task::Ok) : qint64(result::FileChanged);
}
