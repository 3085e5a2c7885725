#include "disk/formerversion.h"

#include "cache/remotefile.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "net/pds/answers.h"
#include "net/spaces/cloudfamilynet.h"

QString announcedDigest(const CloudFile& upload, int space) {
    return isSharedSpace(space) && !upload.getHASH().isEmpty() ? upload.getMD5() : upload.getHASH();
}

bool isRenewal(const CloudFile& upload, int space) { return upload.getcontentHash() != announcedDigest(upload, space); }

bool isOwnVersion(const CloudFile& upload, int space, const QString& there) {
    const auto isThis = [&](const QString& digest) { return digest.compare(there, Qt::CaseInsensitive) == 0; };
    // While the task has an upload's id, this upload may not be complete. Then the service still has the task's older
    // content, whose digest is contentHash. Without such an id the newer content had arrived. So if the older one is
    // there again, somebody has restored it, and it isn't the task's any more.
    const bool isFormer = remote::hasUploadId(upload) && isThis(upload.getcontentHash());
    return !there.isEmpty() && (isFormer || isThis(announcedDigest(upload, space)));
}

// Returns 0 if the family or group has the file in any of its folders. Its digest stays unknown: the service only gives
// a download address.
static qint64 findAnywhere(const QString& account, int space, const CloudFile& file) {
    qint64 code = task::Failed;
    const auto client = CloudNetFactory::create(account, space, {}, &code);
    if (!client) return code;
    CloudNetDownloadRequestParam request;
    request.contentID = file.getsid();
    request.path = file.getserverParentPath();
    request.fileType = file.netCatalogType;
    QString url, cdnUrl;
    code = client->getDownloadFileUrl(request, url, cdnUrl, file.getbusinessRootSid());
    if (code == net::Failed) return net::Unusable;  // usually an answer without an address
    // If the service refuses the address for good, it has no such file.
    const bool isGone = code == task::UnknownToClassic || (task::isOfService(code) && task::isLasting(code));
    return isGone ? task::NotInCloud : code;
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
        // Somebody may have moved the file to another folder, and edited it there. But family albums never list some
        // kinds of files. Such a file was probably not moved.
        const bool isListed = space != FamilyAlbumSpace || CloudFamilyNet::isListedInAlbums(upload.getname());
        if (code == task::Ok && !file) {
            code = isListed ? findAnywhere(client.getAccountName(), space, upload) : task::NotInCloud;
            isThere = code == task::Ok;
        }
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
    const bool isNothing =
        !isThere && (task::isForgottenUpload(code) || (code == net::Unusable && upload.getcontentHash().isEmpty()));
    return isNothing || isOwnVersion(upload, space, there) ? task::Ok : result::FileChanged;
}
