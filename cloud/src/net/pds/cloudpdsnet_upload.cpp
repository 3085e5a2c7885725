// Creating uploads, their part addresses, completing them.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/files/filehash.h"
#include "base/log.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"
#include "net/pds/uploadhashpermits.h"
#include "net/pds/uploadtasks.h"
#include "platform/filetruth.h"

struct CloudPDSNet::HashKind {
    QCryptographicHash::Algorithm algorithm;
    QString name;  // as the service knows it
};

namespace {

constexpr int Tries = 3;
constexpr int PauseMs = 1000;
constexpr int PartsPerRequest = 100;
constexpr int GroupExpireSeconds = 86400;
constexpr int WantsMd5 = 2;               // the account's asset flag
constexpr qint64 NothingToCreate = 1000;  // of a batch; also a number that services use for an invalid login
constexpr qint64 BatchNotAnswered = 4;
constexpr qint64 BatchAnswerEmpty = 2;

Request creation(const char* name, const char* path) {
    return Request(name, path)
        .attempts(Tries, PauseMs)
        .needsData()
        .translate(pds::translateRefusedUpload)
        .giveUpOn(pds::isLasting);
}
const Request CreateFile = creation("CloudPDSNet::getUploadFilePDSUrl", "/file/create");
const Request CreateGroupFile =
    creation("CloudPDSNet::getUploadFilePDSUrl(group)", "/dynamic/circle/file/create").shared();
const Request CreateFamilyFile =
    creation("CloudPDSNet::getUploadFilePDSUrl(family)", "/dynamic/file/create").shared();

const Request BatchCreate = Request("CloudPDSNet::uploadBatchCreateFiles", "/file/batchCreate")
                                .login(Request::Login::Anyone)
                                .emptyAnswer(BatchAnswerEmpty)
                                .needsData();
const Request BatchCreateShared =
    Request(BatchCreate, "CloudPDSNet::uploadBatchCreateFiles(shared)").shared();

Request partUrls(const char* name, const char* path) {
    return Request(name, path).attempts(Tries, PauseMs).needsData().giveUpOn(pds::isLasting);
}
const Request PartUrls = partUrls("CloudPDSNet::getUploadUrl", "/file/getUploadUrl");
const Request PartUrlsShared =
    partUrls("CloudPDSNet::getUploadUrl(shared)", "/dynamic/file/getUploadUrl").shared();

const Request Complete("CloudPDSNet::uploadComplete", "/file/complete");
const Request CompleteShared =
    Request("CloudPDSNet::uploadComplete(shared)", "/dynamic/file/complete").shared();
const Request BatchComplete = Request("CloudPDSNet::batchUploadComplete", "/file/batchComplete").needsData();
const Request UploadedParts =
    Request("CloudPDSNet::getUploadedParts", "/file/listUploadedParts").needsData().refusedAs(net::Failed);

QString utcText(const QDateTime& time) {
    QString text;
    CloudNetPDSBase::DateTimeConvertsToUTC(time, text);
    return text;
}

QDateTime addLocalTimes(const QString& path, QJsonObject& body) {  // gives the time of the last change
    QDateTime created, modified;
    CloudNetPDSBase::getFileCreateTime(path, created);
    CloudNetPDSBase::getFileModifyTime(path, modified);
    body["localCreatedAt"] = utcText(created);
    body["localUpdatedAt"] = utcText(modified);
    return modified;
}

QJsonArray onePart(qint64 size) {
    return {QJsonObject{{"partNumber", 1}, {"partSize", size}}};
}

// What the service said of one file of a batch.
qint64 readBatchItem(const QJsonObject& item, CreatedUpload& upload) {
    const qint64 result = net::resultOf(net::codeText(item["code"]));
    if (result != net::Success) {
        rememberServiceReason(result, item["message"].toString());
        return result;
    }
    const QJsonObject data = item["data"].toObject();
    upload.fileId = data["fileId"].toString();
    upload.fileName = data["fileName"].toString();
    upload.uploadId = data["uploadId"].toString();
    upload.uploadUrl = data["partInfos"].toArray().first().toObject()["uploadUrl"].toString();
    upload.thumbnailUrl = pds::pickThumbnailUrl(data["file"].toObject()["thumbnailUrls"].toArray());
    if (upload.thumbnailUrl.isEmpty())
        upload.thumbnailUrl = pds::pickThumbnailUrl(data["thumbnailUrls"].toArray());
    upload.complete = data["rapidUpload"].toBool() || data["exist"].toBool();
    const bool canGoOn = upload.complete || !upload.uploadId.isEmpty();
    return canGoOn && !upload.fileId.isEmpty() ? net::Success : net::Failed;
}

}  // namespace

CloudPDSNet::HashKind CloudPDSNet::routeHash() const {
    const bool isSha256 = m_hashName.compare("sha256", Qt::CaseInsensitive) == 0;
    return {isSha256 ? QCryptographicHash::Sha256 : QCryptographicHash::Sha1, m_hashName};
}

CloudPDSNet::HashKind CloudPDSNet::sharedHash(const QString& name) {
    const bool isSha1 = name.compare("sha1", Qt::CaseInsensitive) == 0;
    return {isSha1 ? QCryptographicHash::Sha1 : QCryptographicHash::Sha256, name};
}

void CloudPDSNet::addUserRegion(QJsonObject& body) const {
    if (m_accountData.provinceCode.isEmpty() || m_accountData.areaCode.isEmpty()) return;
    body["userRegion"] =
        QJsonObject{{"provinceCode", m_accountData.provinceCode}, {"cityCode", m_accountData.areaCode}};
}

// ---- one file ----

qint64 CloudPDSNet::hashForUpload(const CloudNetUploadRequestPDSParam& request, const HashKind& hash,
                                  CloudNetUploadPDSResponse& response, QString* md5) {
    const auto tasks = UploadTasks::installed();
    tasks->hashing(request.lsid, true);
    qint64 code = net::Success;
    if (response.sliceQueue) {
        const UploadHashPermitGuard permit(request.localPath, request.stopFunc);
        code = permit.result();
        if (code == net::Success) {
            code = makeUploadSlice(request.localPath, request.size, response, hash.algorithm,
                                   request.stopFunc, request.hashProgressFunc, md5);
        }
    } else if (request.stopFunc && request.stopFunc()) {
        code = net::StopRequested;
    } else {
        response.m_strContentHash = FileHash(request.localPath, hash.algorithm, request.size, md5);
        if (response.m_strContentHash.isEmpty()) code = net::Failed;
    }
    tasks->hashing(request.lsid, false);
    if (code == net::StopRequested) return code;
    // A file that has grown since it was measured would be kept without its end.
    const bool isAnnouncedFile = getFileSize(request.localPath) == request.size;
    return code == net::Success && isAnnouncedFile ? code : pds::checkLocalFileReadable(request.localPath);
}

QJsonObject CloudPDSNet::fileBody(const CloudNetUploadRequestPDSParam& request, const HashKind& hash,
                                  const CloudNetUploadPDSResponse& response, const QString& md5) const {
    const int type = request.businessType;
    const bool album = type == FamilyAlbumSpace, group = type == GroupSpace;
    const bool keepsName =
        album && request.renamePolicy != CloudNetUploadRequestPDSParam::RenameAutomatically;
    QJsonObject body{{"name", CXFileInfo(request.localPath).fileName()},
                     {"type", request.type},
                     {"contentHash", response.m_strContentHash},
                     {"contentHashAlgorithm", hash.name},
                     {"fileRenameMode", keepsName ? "force_rename" : "auto_rename"},
                     {"parallelUpload", true}};
    if (isSharedSpace(type)) {
        body["groupId"] = request.groupId;
        body["seqNo"] = request.seqNo;
        body["expireSec"] = GroupExpireSeconds;
        body["groupType"] = group ? 2 : 1;
        if (album) {
            body["catalogType"] = 1;
            body["targetAlbumId"] = request.folderID;
        } else {
            const bool atRoot = request.groupId.compare(request.folderID, Qt::CaseInsensitive) == 0;
            body["parentFileId"] = atRoot ? QStringLiteral("0") : request.folderID;
        }
        if (group) {
            body["dynamicId"] = request.dynamicId;
            body["firstLevel"] = request.firstLevel;
        }
    } else {
        body["parentFileId"] = pds::parentId(request.folderID);
        addUserRegion(body);
    }
    if (!md5.isEmpty()) body["contentMd5"] = md5;
    if (!request.fileId.isEmpty()) body["fileId"] = request.fileId;
    if (request.type.compare("file", Qt::CaseInsensitive) != 0) return body;

    body["size"] = request.size;
    addLocalTimes(request.localPath, body);
    if (!response.sliceQueue) {
        body["partInfos"] = onePart(request.size);
        return body;
    }
    QJsonArray parts;  // the addresses of further parts are fetched when they are needed
    for (const SliceUploadInfo& part : response.sliceQueue->mid(0, PartsPerRequest)) {
        parts.append(pds::buildPartInfosJson(part, hash.algorithm));
    }
    body["partInfos"] = parts;
    return body;
}

qint64 CloudPDSNet::getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam& request,
                                        CloudNetUploadPDSResponse& response) {
    const qint64 refused = checkLogin(CreateFile);
    if (refused != net::Success) return refused;
    if (request.folderID.isEmpty()) {
        CLOUD_LOG(level::critical) << " folderID of inputted parameter is empty.";
        return net::Failed;
    }
    if (request.businessType == GroupSpace && request.dynamicId.isEmpty()) {
        CLOUD_LOG(level::critical) << "dynamicId empty, skip circle create (publish failed or no dynamic id)";
        return net::Failed;
    }
    const bool shared = isSharedSpace(request.businessType);
    const bool usesSha1 = request.hashAlgorithm == QCryptographicHash::Sha1;
    if (shared) m_businessHashName = usesSha1 ? "SHA1" : "SHA256";
    const HashKind hash = shared ? sharedHash(m_businessHashName) : routeHash();
    QString md5;
    const bool wantsMd5 = m_accountData.userAssetFlag == WantsMd5 &&
                          request.type.compare("file", Qt::CaseInsensitive) == 0 &&
                          !(shared && response.sliceQueue);
    const FileStamp source = fileStamp(request.localPath);
    const qint64 unreadable = hashForUpload(request, hash, response, wantsMd5 ? &md5 : nullptr);
    if (unreadable != net::Success) return unreadable;
    if (fileStamp(request.localPath) != source) return result::FileChanged;  // the hash may be of no content it ever had
    if (response.sliceQueue && response.sliceQueue->isEmpty()) return net::Failed;

    const Request& type = request.businessType == GroupSpace ? CreateGroupFile
                          : shared                           ? CreateFamilyFile
                                                             : CreateFile;
    const auto create = [&] {
        const Call call =
            inSafeBox(Call(fileBody(request, hash, response, md5)), request.businessType == SafeBoxSpace);
        return sendGood(type, withUrlType(call).unless(request.stopFunc).reading([&](const Reply& reply) {
            return pds::readCreated(pds::NewNode::File, reply.data, response);
        }));
    };
    const AnnouncedUpload announced{response.m_strContentHash, source};
    const bool mayAsk = request.announceFunc ? request.announceFunc(announced)
                                             : UploadTasks::installed()->announcing({{request.lsid, announced}}).isEmpty();
    if (!mayAsk) return result::FileChanged;
    const qint64 code = create();
    if (!pds::isUnknown(code) || request.fileId.isEmpty()) return code;
    request.fileId.clear();  // what it would replace is gone: it becomes a file of its own
    return create();
}

// ---- many files ----

bool CloudPDSNet::describeForBatch(CloudFile& file, const HashKind& hash, bool keepsName, QJsonObject& body,
                                   CreatedUpload& facts) const {
    const QString path = file.getlocalPath();
    const CXFileInfo info(path);
    const bool isSendable =
        (info.isFile() || info.isSymLink()) && !IsCloudFile(path) && !isNameExceedMaxLength(info.fileName());
    if (!isSendable) return false;
    facts.source = fileStamp(path);
    QString md5;
    const bool wantsMd5 = m_accountData.userAssetFlag == WantsMd5;
    facts.contentHash = FileHash(path, hash.algorithm, 0, wantsMd5 ? &md5 : nullptr);
    if (facts.contentHash.isEmpty() || fileStamp(path) != facts.source) return false;
    file.size = facts.source.size;
    body = {{"parentFileId", pds::parentId(file.getpsid())},
            {"contentHashAlgorithm", hash.name},
            {"contentHash", facts.contentHash},
            {"name", info.fileName()},
            {"type", "file"},
            {"size", facts.source.size},
            {"parallelUpload", true},
            {"partInfos", onePart(facts.source.size)},
            {"fileRenameMode", keepsName && file.error == 0 ? "force_rename" : "auto_rename"}};
    facts.localUpdateTime = addLocalTimes(path, body);
    if (wantsMd5) {
        file.setMD5(md5);
        body["contentMd5"] = md5;
    }
    if (!file.getsid().isEmpty()) body["fileId"] = file.getsid();
    return true;
}

qint64 CloudPDSNet::uploadBatchCreateFiles(FileList& files, FileList& created, FileList& failed) {
    if (files.isEmpty()) return NothingToCreate;
    const int businessType = files.first() ? files.first()->businessType.loadAcquire() : int(PersonalSpace);
    struct Sent {
        QSharedPointer<CloudFile> file;
        QJsonObject body;
        CreatedUpload facts;
    };
    QMap<QString, Sent> sent;  // by local id
    QHash<QString, AnnouncedUpload> announced;
    for (const FilePtr& node : qAsConst(files)) {
        Sent entry{node.dynamicCast<CloudFile>(), {}, {}};
        // Two files under one id couldn't be told apart in the answer.
        const bool isDescribed =
            entry.file && !sent.contains(entry.file->getlsid()) &&
            describeForBatch(*entry.file, routeHash(), businessType == FamilyAlbumSpace, entry.body, entry.facts);
        if (!isDescribed) {
            CLOUD_LOG(level::warning) << " local file can't be sent, path = "
                                      << (entry.file ? entry.file->getlocalPath() : QString());
            failed.append(node);
            continue;
        }
        sent[entry.file->getlsid()] = entry;
        announced[entry.file->getlsid()] = entry.facts;
    }
    const auto tasks = UploadTasks::installed();
    if (!announced.isEmpty())
        for (const QString& lsid : tasks->announcing(announced)) failed.append(sent.take(lsid).file);
    if (sent.isEmpty()) return NothingToCreate;
    QJsonArray requests;
    for (const FilePtr& node : qAsConst(files)) {
        const auto entry = sent.find(node ? node->getlsid() : QString());
        if (entry != sent.end() && entry->file == node && !entry->body.isEmpty())  // a file may be named twice
            requests.append(QJsonObject{{"id", entry.key()}, {"body", std::exchange(entry->body, {})}});
    }

    QJsonObject body{{"subRequestList", requests}};
    addUserRegion(body);
    const bool shared = isSharedSpace(businessType);
    const Call call = shared ? Call(body) : inSafeBox(inBatch(Call(body)), businessType == SafeBoxSpace);
    Reply reply;
    const qint64 code = send(shared ? BatchCreateShared : BatchCreate, call, reply);
    if (code != net::Success) return reply.sent && !reply.answered ? qint64(BatchNotAnswered) : code;
    if (!reply.data["subResponseList"].isArray()) return net::Failed;

    for (const QJsonValue& value : reply.data["subResponseList"].toArray()) {
        const QJsonObject item = value.toObject();
        Sent entry = sent.take(item["id"].toString());
        if (!entry.file) continue;
        const qint64 result = readBatchItem(item, entry.facts);
        if (result == net::Success)
            tasks->created(entry.file, entry.facts);
        else
            entry.file->error = result;
        (result == net::Success ? created : failed).append(entry.file);
    }
    for (const FilePtr& node : qAsConst(files)) {  // what is left wasn't answered
        if (node && sent.value(node->getlsid()).file == node) failed.append(sent.take(node->getlsid()).file);
    }
    return net::Success;
}

qint64 CloudPDSNet::batchUploadComplete(FileList& files) {
    QJsonArray requests;
    for (int i = 0; i < files.size(); ++i) {
        const auto file = files[i].dynamicCast<CloudFile>();
        if (!file) continue;
        const QJsonObject body{{"fileId", file->getsid()},
                               {"uploadId", file->gettaskId()},
                               {"contentHashAlgorithm", m_hashName},
                               {"contentHash", file->getHASH()}};
        requests.append(QJsonObject{{"id", QString::number(i + 1)}, {"body", body}});
    }
    if (requests.isEmpty()) return net::Success;
    const int businessType = files.first() ? files.first()->businessType.loadAcquire() : int(PersonalSpace);
    Call call =
        inSafeBox(inBatch(Call(QJsonObject{{"subRequestList", requests}})), businessType == SafeBoxSpace);
    if (isSharedSpace(businessType)) call.to(groupRoute());  // with the headers of any other batch
    Reply reply;
    const qint64 code = send(BatchComplete, call, reply);
    if (code != net::Success) return code;

    QMap<int, qint64> results;
    qint64 loginRefusal = net::Success;
    for (const QJsonValue& value : reply.data["subResponseList"].toArray()) {
        const QJsonObject item = value.toObject();
        const qint64 result = net::resultOf(net::codeText(item["code"]));
        results[item["id"].toString().toInt()] = result;
        if (net::isInvalidLoginCode(result)) loginRefusal = result;
    }
    checkError(loginRefusal);  // once: a second refusal would tell the host that the login has expired
    // A file that the service didn't name has not been confirmed.
    for (int i = 0; i < files.size(); ++i) {
        if (files[i].dynamicCast<CloudFile>()) files[i]->error = results.value(i + 1, net::Failed);
    }
    return code;
}

// ---- addresses of parts ----

qint64 CloudPDSNet::askForPartUrls(CloudNetUploadPDSResponse& response, QString& uploadUrl,
                                   const QString& localPath, qint64 size, const QVector<int>* parts,
                                   int businessType, const Params& params) {
    const bool shared = isSharedSpace(businessType);
    const Request& type = shared ? PartUrlsShared : PartUrls;
    const qint64 refused = checkLogin(type);
    if (refused != net::Success) return refused;
    if (response.m_strFileId.isEmpty() || response.m_strUploadId.isEmpty()) {
        CLOUD_LOG(level::critical) << " fileId or uploadId of inputted parameter is empty.";
        return net::Failed;
    }
    const HashKind hash = shared ? sharedHash(params["hashName"]) : routeHash();
    if (response.m_strContentHash.isEmpty())
        response.m_strContentHash = FileHash(localPath, hash.algorithm, size);

    QVector<QJsonArray> batches;
    if (!response.sliceQueue) batches.append(onePart(size));
    const int count = response.sliceQueue ? response.sliceQueue->size() : 0;
    const bool all = !parts || parts->isEmpty();
    for (int i = 0; i < (all ? count : parts->size()); ++i) {
        const int position = all ? i : parts->at(i);
        if (position < 0 || position >= count) continue;
        if (batches.isEmpty() || batches.last().size() == PartsPerRequest) batches.append(QJsonArray());
        batches.last().append(pds::buildPartInfosJson(response.sliceQueue->at(position), hash.algorithm));
    }
    if (batches.isEmpty()) return parts ? qint64(net::Success) : qint64(net::Failed);

    for (const QJsonArray& batch : qAsConst(batches)) {
        QJsonObject body{
            {"fileId", response.m_strFileId}, {"uploadId", response.m_strUploadId}, {"partInfos", batch}};
        if (response.sliceQueue) body["parallelUpload"] = true;
        if (shared) {
            body["groupId"] = params["groupId"];
            body["accountUserId"] = m_accountData.userDomainId;
        } else {
            addUserRegion(body);
        }
        const Call call = withUrlType(inSafeBox(Call(body), businessType == SafeBoxSpace));
        const qint64 code = send(type, Call(call).reading([&](const Reply& reply) {
            return pds::readPartUrls(reply.data, response);
        }));
        uploadUrl = response.m_strUploadUrl;
        if (code != net::Success) return code;
    }
    return net::Success;
}

qint64 CloudPDSNet::getUploadUrl(CloudNetUploadPDSResponse& response, QString& uploadUrl, QString localPath,
                                 qint64 size, const QVector<int>& parts, const int& businessType,
                                 const Params& params) {
    return askForPartUrls(response, uploadUrl, localPath, size, &parts, businessType, params);
}

qint64 CloudPDSNet::getUploadUrl(CloudNetUploadPDSResponse& response, QString& uploadUrl, QString localPath,
                                 qint64 size, const int& businessType, const Params& params) {
    return askForPartUrls(response, uploadUrl, localPath, size, nullptr, businessType, params);
}

// ---- the end of an upload ----

qint64 CloudPDSNet::uploadComplete(int, const Params& params, CloudNetUploadPDSResponse& response) {
    const QJsonObject body{{"accountUserId", m_accountData.userDomainId},
                           {"groupId", params["groupId"]},
                           {"fileId", response.m_strFileId},
                           {"uploadId", response.m_strUploadId},
                           {"contentHashAlgorithm", params["hashName"]},
                           {"contentHash", response.m_strContentHash}};
    Reply reply;
    const qint64 code = send(CompleteShared, Call(body), reply);
    if (code == net::Success)
        response.m_strThumbnailUrl = pds::pickThumbnailUrl(reply.data["thumbnailUrls"].toArray());
    return code;
}

qint64 CloudPDSNet::uploadComplete(CloudNetUploadPDSResponse& response, int businessType) {
    const QJsonObject body{{"fileId", response.m_strFileId},
                           {"uploadId", response.m_strUploadId},
                           {"contentHashAlgorithm", m_hashName},
                           {"contentHash", response.m_strContentHash}};
    Reply reply;
    const qint64 code = send(Complete, inSafeBox(Call(body), businessType == SafeBoxSpace), reply);
    if (code == net::Success)
        response.m_strThumbnailUrl = pds::pickThumbnailUrl(reply.data["thumbnailUrls"].toArray());
    return code;
}

qint64 CloudPDSNet::getUploadedParts(const CloudNetUploadPDSResponse& response,
                                     QVector<SliceUploadInfo>& parts) {
    const qint64 refused = checkLogin(UploadedParts);
    if (refused != net::Success) return refused;
    if (!response.sliceQueue) return net::Success;
    if (response.sliceQueue->isEmpty()) return net::Failed;
    for (int first = 0; first < response.sliceQueue->size(); first += PartsPerRequest) {
        const QJsonObject page{{"pageSize", PartsPerRequest}, {"pageCursor", QString::number(first)}};
        const QJsonObject body{
            {"fileId", response.m_strFileId}, {"uploadId", response.m_strUploadId}, {"pageInfo", page}};
        const qint64 code = send(UploadedParts, inSafeBox(Call(body)).reading([&](const Reply& reply) {
            return pds::readUploadedParts(reply.data, parts);
        }));
        if (code != net::Success) return code;
    }
    return net::Success;
}
