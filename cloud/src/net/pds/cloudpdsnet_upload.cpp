// Uploads in batches, and uploads to families and groups.

#include "base/files/cxfileinfo.h"
#include "base/files/filedigest.h"
#include "base/log.h"
#include "base/records/namedmembers.h"
#include "base/text/errorcodemanagement.h"
#include "jsonwriter.h"
#include "net/pds/answers.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"
#include "net/pds/uploadtasks.h"
#include "uploadrequests.h"

constexpr int GroupExpireSeconds = 86400;
// The result if no file can be sent. It is also the service's code for an invalid login, but that does no harm: after
// both, the library uploads the files one by one.
constexpr qint64 NothingToCreate = 1000;
constexpr qint64 BatchAnswerEmpty = 2;

const Request CreateGroupFile =
    pds::creationRequest("CloudPDSNet::getUploadFilePDSUrl(group)", "/dynamic/circle/file/create").shared();
const Request CreateFamilyFile =
    pds::creationRequest("CloudPDSNet::getUploadFilePDSUrl(family)", "/dynamic/file/create").shared();

const Request BatchCreate = Request("CloudPDSNet::uploadBatchCreateFiles", "/file/batchCreate")
                                .login(Request::Login::Anyone)
                                .emptyAnswer(BatchAnswerEmpty)
                                .needsData();
const Request BatchCreateShared = Request(BatchCreate, "CloudPDSNet::uploadBatchCreateFiles(shared)").shared();

const Request PartUrlsShared =
    pds::partUrlsRequest("CloudPDSNet::getUploadUrl(shared)", "/dynamic/file/getUploadUrl").shared();

const Request CompleteShared =
    Request("CloudPDSNet::uploadComplete(shared)", "/dynamic/file/complete").shared().repeatable().heardOut();
const Request BatchComplete = Request("CloudPDSNet::batchUploadComplete", "/file/batchComplete").needsData();

// Reads the service's answer for one file of a batch. Returns 0, or why the file can't be uploaded.
static qint64 readBatchItem(const QJsonObject& item, CreatedUpload& upload) {
    const qint64 result = net::resultOf(net::codeText(item["code"]));
    if (result != net::Success) {
        rememberServiceReason(result, item["message"].toString());
        return result;
    }
    const QJsonObject data = item["data"].toObject();
    READ_MEMBERS(data, upload, fileId, fileName, uploadId);
    upload.uploadUrl = data["partInfos"].toArray().first().toObject()["uploadUrl"].toString();
    upload.thumbnailUrl = pds::pickThumbnailUrl(data["file"].toObject()["thumbnailUrls"].toArray());
    if (upload.thumbnailUrl.isEmpty()) upload.thumbnailUrl = pds::pickThumbnailUrl(data["thumbnailUrls"].toArray());
    upload.complete = data["rapidUpload"].toBool() || data["exist"].toBool();
    const bool canGoOn = upload.complete || !upload.uploadId.isEmpty();
    return canGoOn && !upload.fileId.isEmpty() ? net::Success : net::Failed;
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

bool CloudPDSNet::maySend(const CloudNetUploadRequestPDSParam& request) const {
    if (request.businessType != GroupSpace || !request.dynamicId.isEmpty()) return true;
    CLOUD_LOG(level::critical) << "dynamicId empty, skip circle create (publish failed or no dynamic id)";
    return false;
}

const Request& CloudPDSNet::creation(int businessType) const {
    if (businessType == GroupSpace) return CreateGroupFile;
    return isSharedSpace(businessType) ? CreateFamilyFile : PdsDriveNet::creation(businessType);
}

const Request& CloudPDSNet::partUrls(int businessType) const {
    return isSharedSpace(businessType) ? PartUrlsShared : PdsDriveNet::partUrls(businessType);
}

CloudPDSNet::HashKind CloudPDSNet::hashFor(const CloudNetUploadRequestPDSParam& request) {
    if (!isSharedSpace(request.businessType)) return routeHash();
    m_businessHashName = request.hashAlgorithm == QCryptographicHash::Sha1 ? "SHA1" : "SHA256";
    return sharedHash(m_businessHashName);
}

CloudPDSNet::HashKind CloudPDSNet::hashForParts(int businessType, const Params& params) const {
    return isSharedSpace(businessType) ? sharedHash(params["hashName"]) : routeHash();
}

void CloudPDSNet::describePlace(const CloudNetUploadRequestPDSParam& request, QJsonObject& body) const {
    const int type = request.businessType;
    const bool album = type == FamilyAlbumSpace, group = type == GroupSpace;
    const bool mustBeNew = album && request.renamePolicy != CloudNetUploadRequestPDSParam::NoSecondCopy;
    body["fileRenameMode"] = mustBeNew ? "force_rename" : "auto_rename";
    if (!request.fileId.isEmpty()) body["fileId"] = request.fileId;
    if (!isSharedSpace(type)) {
        body["parentFileId"] = pds::parentId(request.folderID);
        addUserRegion(body);
        return;
    }
    ADD_MEMBERS(body, request, groupId, seqNo);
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
        ADD_MEMBERS(body, request, dynamicId, firstLevel);
    }
}

void CloudPDSNet::describeParts(int businessType, const Params& params, QJsonObject& body) const {
    if (isSharedSpace(businessType)) {
        body["groupId"] = params["groupId"];
        body["accountUserId"] = m_accountData.userDomainId;
    } else {
        addUserRegion(body);
    }
}

// ---- many files ----

bool CloudPDSNet::describeForBatch(CloudFile& file, const HashKind& hash, bool mustBeNew, QByteArray& body,
                                   CreatedUpload& facts) const {
    const QString path = file.getlocalPath();
    const QString name = CXFileInfo(path).fileName();
    if (IsCloudFile(path) || isNameExceedMaxLength(name)) return false;
    FileDigestRequest request;
    request.path = path;
    request.algorithm = hash.algorithm;
    request.withMd5 = m_accountData.userAssetFlag == pds::WantsMd5;
    const FileDigest digest = digestFile(request);
    if (digest.outcome != FileDigest::Made) return false;
    facts.source = digest.source;
    facts.contentHash = digest.text;
    file.size = facts.source.size;
    const pds::LocalTimes times = pds::localTimes(path, facts.source);
    facts.localUpdateTime = times.modified;
    const QByteArray part = JsonWriter(6).number("partNumber", 1).number("partSize", facts.source.size).object();
    const bool mayHaveCome = file.error != 0 || file.uploadCompleteFailed != 0;
    JsonWriter text(4);
    text.text("parentFileId", pds::parentId(file.getpsid()))
        .text("contentHashAlgorithm", hash.name)
        .text("contentHash", facts.contentHash)
        .text("name", name)
        .text("type", "file")
        .number("size", facts.source.size)
        .json("parallelUpload", "true")
        .json("partInfos", '[' + part + ']')
        .text("fileRenameMode", mustBeNew && !mayHaveCome ? "force_rename" : "auto_rename")
        .text("localCreatedAt", times.createdAt)
        .text("localUpdatedAt", times.updatedAt);
    if (!file.getsid().isEmpty()) text.text("fileId", file.getsid());
    if (request.withMd5) {
        file.setMD5(digest.md5);
        text.text("contentMd5", digest.md5);
    }
    body = text.object();
    return true;
}

// Makes one request for many files. `files` has a text for each of them, written by oneOfMany(). `others` has further
// members for the body.
static Call callForMany(const QByteArrayList& files, QJsonObject others = {}) {
    Call call(others);
    QByteArray text = JsonWriter(1).json("subRequestList", "[").object().chopped(1);
    int size = text.size() + 2 + call.body.size();
    for (const QByteArray& file : files) size += file.size() + 1;
    text.reserve(size);
    for (const QByteArray& file : files) text.append(file).append(',');
    text.replace(text.size() - 1, 1, others.isEmpty() ? "]" : "],");
    call.body = text += call.body.mid(1);
    return call;
}
static QByteArray oneOfMany(const QString& id, const QByteArray& body) {
    return JsonWriter(3).text("id", id).json("body", body).object();
}

qint64 CloudPDSNet::uploadBatchCreateFiles(FileList& files, FileList& created, FileList& failed) {
    if (files.isEmpty()) return NothingToCreate;
    const int businessType = files.first() ? files.first()->businessType.loadAcquire() : int(PersonalSpace);
    struct Sent {
        QSharedPointer<CloudFile> file;
        QByteArray body;
        CreatedUpload facts;
    };
    QMap<QString, Sent> sent;  // by lsid
    QHash<QString, AnnouncedUpload> announced;
    for (const FilePtr& node : qAsConst(files)) {
        Sent entry{node.dynamicCast<CloudFile>(), {}, {}};
        // The answer identifies files by their lsid, so each lsid can be in the batch only once.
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
    QByteArrayList requests;
    for (const FilePtr& node : qAsConst(files)) {
        const auto entry = sent.find(node ? node->getlsid() : QString());
        // The caller's list may hold the same file twice. It is sent only once: std::exchange() empties entry->body.
        if (entry != sent.end() && entry->file == node && !entry->body.isEmpty())
            requests.append(oneOfMany(entry.key(), std::exchange(entry->body, {})));
    }

    QJsonObject region;
    addUserRegion(region);
    const bool shared = isSharedSpace(businessType);
    Call call = callForMany(requests, region);
    if (!shared) call = inSafeBox(inBatch(call), businessType == SafeBoxSpace);
    Reply reply;
    const qint64 code = send(shared ? BatchCreateShared : BatchCreate, call, reply);
    if (code != net::Success) return reply.sent && !reply.answered ? UploadTasks::BatchNotAnswered : code;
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
    for (const FilePtr& node : qAsConst(files)) {  // `sent` now holds only files that the answer doesn't mention
        if (node && sent.value(node->getlsid()).file == node) failed.append(sent.take(node->getlsid()).file);
    }
    return net::Success;
}

qint64 CloudPDSNet::batchUploadComplete(FileList& files) {
    QByteArrayList requests;
    for (int i = 0; i < files.size(); ++i) {
        const auto file = files[i].dynamicCast<CloudFile>();
        if (!file) continue;
        JsonWriter body(4);
        body.text("fileId", file->getsid())
            .text("uploadId", file->gettaskId())
            .text("contentHashAlgorithm", m_hashName)
            .text("contentHash", file->getHASH());
        requests.append(oneOfMany(QString::number(i + 1), body.object()));
    }
    if (requests.isEmpty()) return net::Success;
    const int businessType = files.first() ? files.first()->businessType.loadAcquire() : int(PersonalSpace);
    Call call = inSafeBox(inBatch(callForMany(requests)), businessType == SafeBoxSpace);
    if (isSharedSpace(businessType)) call.to(groupRoute());  // Request::shared() would leave out headers
    Reply reply;
    const qint64 code = send(BatchComplete, call, reply);
    if (code != net::Success) return code;

    QMap<int, qint64> results;
    qint64 loginRefusal = net::Success;
    for (const QJsonValue& value : reply.data["subResponseList"].toArray()) {
        const QJsonObject item = value.toObject();
        const qint64 result = net::resultOf(net::codeText(item["code"]));
        results[item["id"].toString().toInt()] = result;
        rememberServiceReason(result, item["message"].toString());
        if (net::isInvalidLoginCode(result)) loginRefusal = result;
    }
    checkError(loginRefusal);
    // A file that is missing in the answer has failed: the service hasn't confirmed its upload.
    for (int i = 0; i < files.size(); ++i) {
        if (files[i].dynamicCast<CloudFile>()) files[i]->error = results.value(i + 1, net::Failed);
    }
    return code;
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
    if (code == net::Success) response.m_strThumbnailUrl = pds::pickThumbnailUrl(reply.data["thumbnailUrls"].toArray());
    return code;
}
