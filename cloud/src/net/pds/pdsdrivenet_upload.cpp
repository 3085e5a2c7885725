// Creates uploads, gets the addresses for their parts, and completes them.
#include "base/files/cxfileinfo.h"
#include "base/files/filehash.h"
#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/pdsdrivenet.h"
#include "net/pds/pdsrequests.h"
#include "net/pds/uploadtasks.h"
#include "net/uploadhashpermits.h"
#include "platform/filetruth.h"
#include "uploadrequests.h"

const Request CreateFile = pds::creationRequest("CloudPDSNet::getUploadFilePDSUrl", "/file/create");
const Request PartUrls = pds::partUrlsRequest("CloudPDSNet::getUploadUrl", "/file/getUploadUrl");
// This request may be repeated: it names the upload's id, so the service completes the upload only once.
const Request Complete = Request("CloudPDSNet::uploadComplete", "/file/complete").repeatable().heardOut();
const Request UploadedParts =
    Request("CloudPDSNet::getUploadedParts", "/file/listUploadedParts").needsData().refusedAs(net::Failed);

const Request& PdsDriveNet::creation(int) const { return CreateFile; }
const Request& PdsDriveNet::partUrls(int) const { return PartUrls; }

qint64 PdsDriveNet::hashForUpload(const CloudNetUploadRequestPDSParam& request, const HashKind& hash,
                                  CloudNetUploadPDSResponse& response, QString* md5) {
    const auto tasks = UploadTasks::installed();
    tasks->hashing(request.lsid, true);
    qint64 code = net::Success;
    if (response.sliceQueue) {
        const UploadHashPermitGuard permit(request.localPath, request.stopFunc);
        code = permit.result();
        if (code == net::Success) {
            code = makeUploadSlice(request.localPath, request.size, response, hash.algorithm, request.stopFunc,
                                   request.hashProgressFunc, md5);
        }
    } else if (request.stopFunc && request.stopFunc()) {
        code = net::StopRequested;
    } else {
        response.m_strContentHash = FileHash(request.localPath, hash.algorithm, request.size, md5);
        if (response.m_strContentHash.isEmpty()) code = net::Failed;
    }
    tasks->hashing(request.lsid, false);
    if (code == net::StopRequested) return code;
    // Fail if request.size is out of date: if the file has grown, the service would get only its beginning.
    const bool isAnnouncedFile = getFileSize(request.localPath) == request.size;
    return code == net::Success && isAnnouncedFile ? code : pds::checkLocalFileReadable(request.localPath);
}

QJsonObject PdsDriveNet::fileBody(const CloudNetUploadRequestPDSParam& request, const HashKind& hash,
                                  const CloudNetUploadPDSResponse& response, const QString& md5) const {
    QJsonObject body{{"name", CXFileInfo(request.localPath).fileName()},
                     {"type", request.type},
                     {"contentHash", response.m_strContentHash},
                     {"contentHashAlgorithm", hash.name}};
    if (saysParallel(response.sliceQueue)) body["parallelUpload"] = true;
    if (!md5.isEmpty()) body["contentMd5"] = md5;
    const bool isFile = request.type.compare("file", Qt::CaseInsensitive) == 0;
    if (isFile) {
        const pds::LocalTimes times = pds::localTimes(request.localPath, fileStamp(request.localPath));
        body["localCreatedAt"] = times.createdAt;
        body["localUpdatedAt"] = times.updatedAt;
    }
    describePlace(request, body);
    if (!isFile) return body;

    body["size"] = request.size;
    if (!response.sliceQueue) {
        body["partInfos"] = pds::onePart(request.size);
        return body;
    }
    QJsonArray parts;  // the addresses of further parts are fetched later
    for (const SliceUploadInfo& part : response.sliceQueue->mid(0, pds::PartsPerRequest)) {
        parts.append(pds::buildPartInfosJson(part, hash.algorithm));
    }
    body["partInfos"] = parts;
    return body;
}

qint64 PdsDriveNet::getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam& request,
                                        CloudNetUploadPDSResponse& response) {
    if (const qint64 refused = checkLogin(CreateFile)) return refused;
    if (request.folderID.isEmpty()) return REFUSED(net::Failed) << " folderID of inputted parameter is empty.";
    if (!maySend(request)) return net::Failed;
    const HashKind hash = hashFor(request);
    QString md5;
    const bool isShared = isSharedSpace(request.businessType);
    const bool sendsMd5 = m_accountData.userAssetFlag == pds::WantsMd5 &&
                          request.type.compare("file", Qt::CaseInsensitive) == 0 && !(isShared && response.sliceQueue);
    const FileStamp source = fileStamp(request.localPath);
    const qint64 unreadable = hashForUpload(request, hash, response, sendsMd5 || isShared ? &md5 : nullptr);
    if (unreadable != net::Success && unreadable != net::Failed) return unreadable;
    if (const FileStamp now = fileStamp(request.localPath); now != source || (now.exists() && now.size != request.size))
        return result::FileChanged;  // the hash may mix old and new content
    if (unreadable != net::Success) return result::FileUnreadable;
    if (response.sliceQueue && response.sliceQueue->isEmpty()) return net::Failed;

    const auto create = [&] {
        Reply last;
        Call call =
            withUrlType(inSafeBox(Call(fileBody(request, hash, response, md5)), request.businessType == SafeBoxSpace));
        QByteArray body = call.body;
        const auto mustStop = [&] {
            if (request.stopFunc && request.stopFunc()) return true;
            const bool mayBeThere = last.sent && !last.isRefusal();
            if (!mayBeThere) return false;
            if (request.mayRepeatFunc && !request.mayRepeatFunc()) return true;
            request.renamePolicy = CloudNetUploadRequestPDSParam::NoSecondCopy;
            body = Call(fileBody(request, hash, response, md5)).body;
            return false;
        };
        call.writing([&] { return body; }).unless(mustStop);
        return sendGood(creation(request.businessType), call.reading([&](const Reply& reply) {
            return pds::readCreated(pds::NewNode::File, reply.data, response);
        }),
                        last);
    };
    const AnnouncedUpload announced{response.m_strContentHash, source, isShared ? md5 : QString()};
    if (!sendsMd5) md5.clear();
    const bool mayAsk = request.announceFunc
                            ? request.announceFunc(announced)
                            : UploadTasks::installed()->announcing({{request.lsid, announced}}).isEmpty();
    if (!mayAsk) return result::FileChanged;
    const qint64 code = create();
    if (!result::isUnknown(code) || request.fileId.isEmpty()) return code;
    request.fileId.clear();  // the file to replace may be gone at the service: create a new one
    return create();
}

qint64 PdsDriveNet::askForPartUrls(CloudNetUploadPDSResponse& response, QString& uploadUrl, const QString& localPath,
                                   qint64 size, const QVector<int>* parts, int businessType, const Params& params) {
    const Request& type = partUrls(businessType);
    if (const qint64 refused = checkLogin(type)) return refused;
    if (response.m_strFileId.isEmpty() || response.m_strUploadId.isEmpty())
        return REFUSED(net::Failed) << " fileId or uploadId of inputted parameter is empty.";
    const HashKind hash = hashForParts(businessType, params);
    if (response.m_strContentHash.isEmpty()) response.m_strContentHash = FileHash(localPath, hash.algorithm, size);

    QVector<QJsonArray> batches;
    if (!response.sliceQueue) batches.append(pds::onePart(size));
    const int count = response.sliceQueue ? response.sliceQueue->size() : 0;
    const bool all = !parts || parts->isEmpty();
    for (int i = 0; i < (all ? count : parts->size()); ++i) {
        const int position = all ? i : parts->at(i);
        if (position < 0 || position >= count) continue;
        if (batches.isEmpty() || batches.last().size() == pds::PartsPerRequest) batches.append(QJsonArray());
        batches.last().append(pds::buildPartInfosJson(response.sliceQueue->at(position), hash.algorithm));
    }
    if (batches.isEmpty()) return parts ? net::Success : net::Failed;

    for (const QJsonArray& batch : qAsConst(batches)) {
        QJsonObject body{{"fileId", response.m_strFileId}, {"uploadId", response.m_strUploadId}, {"partInfos", batch}};
        if (response.sliceQueue) body["parallelUpload"] = true;
        describeParts(businessType, params, body);
        const Call call = withUrlType(inSafeBox(Call(body), businessType == SafeBoxSpace));
        const qint64 code =
            send(type, Call(call).reading([&](const Reply& reply) { return pds::readPartUrls(reply.data, response); }));
        uploadUrl = response.m_strUploadUrl;
        if (code != net::Success) return code;
    }
    return net::Success;
}

qint64 PdsDriveNet::getUploadUrl(CloudNetUploadPDSResponse& response, QString& uploadUrl, QString localPath,
                                 qint64 size, const QVector<int>& parts, const int& businessType,
                                 const Params& params) {
    return askForPartUrls(response, uploadUrl, localPath, size, &parts, businessType, params);
}

qint64 PdsDriveNet::getUploadUrl(CloudNetUploadPDSResponse& response, QString& uploadUrl, QString localPath,
                                 qint64 size, const int& businessType, const Params& params) {
    return askForPartUrls(response, uploadUrl, localPath, size, nullptr, businessType, params);
}

qint64 PdsDriveNet::uploadComplete(CloudNetUploadPDSResponse& response, int businessType) {
    const QJsonObject body{{"fileId", response.m_strFileId},
                           {"uploadId", response.m_strUploadId},
                           {"contentHashAlgorithm", m_hashName},
                           {"contentHash", response.m_strContentHash}};
    Reply reply;
    const qint64 code = send(Complete, inSafeBox(Call(body), businessType == SafeBoxSpace), reply);
    if (code == net::Success) response.m_strThumbnailUrl = pds::pickThumbnailUrl(reply.data["thumbnailUrls"].toArray());
    return code;
}

qint64 PdsDriveNet::getUploadedParts(const CloudNetUploadPDSResponse& response, QVector<SliceUploadInfo>& parts) {
    if (const qint64 refused = checkLogin(UploadedParts)) return refused;
    if (!response.sliceQueue) return net::Success;
    if (response.sliceQueue->isEmpty()) return net::Failed;
    for (int first = 0; first < response.sliceQueue->size(); first += pds::PartsPerRequest) {
        const QJsonObject page{{"pageSize", pds::PartsPerRequest}, {"pageCursor", QString::number(first)}};
        const QJsonObject body{
            {"fileId", response.m_strFileId}, {"uploadId", response.m_strUploadId}, {"pageInfo", page}};
        const qint64 code = send(UploadedParts, inSafeBox(Call(body)).reading([&](const Reply& reply) {
            return pds::readUploadedParts(reply.data, parts);
        }));
        if (code != net::Success) return code;
    }
    return net::Success;
}
