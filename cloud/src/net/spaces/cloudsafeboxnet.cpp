#include "net/spaces/cloudsafeboxnet.h"

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/crypto/encryptionkit.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "net/businesstype.h"
#include "net/classic/answers.h"
#include "net/classic/xmlbody.h"

namespace {

const SpaceFacts SafeBox{SafeBoxSpace, "personal", {}};

const char* const SafeBoxPath = "/lanterixApp/devapp/saes_safeBox.ISafeBox";
const char* const SimPath = "/lanterixApp/devapp/saes_sim.ISim";
const char* const TransferPath = "/lanterixApp/devapp/IUploadAndDownload";

Request xmlRequest(const char* name, const char* path = SafeBoxPath) {
    return Request(name, path)
        .body(Request::Body::Xml)
        .envelope(Request::Envelope::ClassicXml)
        .login(Request::Login::LoggedIn);
}

const Request UploadAddress =
    classic::retryUploadAddress(xmlRequest("CloudSafeBoxNet::getUploadFileUrl").translate(classic::translateRefusal));
const Request DownloadAddress = xmlRequest("CloudSafeBoxNet::getDownloadFileUrl")
                                    .repeatable()
                                    .envelope(Request::Envelope::ClassicXmlAnywhere)
                                    .unusableAnswer(net::Unusable);
const Request UploadTask = xmlRequest("CloudSafeBoxNet::getSyncUploadTaskInfo", TransferPath).repeatable();
const Request NewFolder = xmlRequest("CloudSafeBoxNet::createCatalog");
const Request Listing = xmlRequest("CloudSafeBoxNet::getDisk").repeatable();
const Request TaskState = xmlRequest("CloudSafeBoxNet::queryAsyncTask");
const Request Versions = xmlRequest("CloudSafeBoxNet::getFileVerInfo");
const Request SimAbility = xmlRequest("CloudSafeBoxNet::isSupportSim", SimPath).header("x-yun-svc-type", "2");

// Reads into info how far a background task of the service is. Returns false if the answer names no task. result
// receives the task's code. If this only says that some entries failed, result receives the first exact reason instead.
bool readTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result) {
    QStringList reasons;
    const bool isTold = classic::readBatchTask(answer, info, result, reasons);
    spaces::TaskFailures failures;
    for (const QString& reason : reasons) failures.add(reason);
    info.failNum = failures.count;
    result = failures.explain(result);
    return isTold;
}

// Converts a code to int. A code that is too large could become 0, a success, so it becomes Failed.
int narrowed(qint64 code) {
    const int result = static_cast<int>(code);
    return result == code ? result : int(net::Failed);
}

}  // namespace

CloudSafeBoxNet::CloudSafeBoxNet(const QString& account) : SpaceNet(SafeBox, account) {}

// ---- password and session ----

int CloudSafeBoxNet::setSafeBoxSession(const QString& account, const QString& sessionId, const QString& time,
                                       qint64 number) {
    // Clients take the session from AccountManager before each request. So existing clients get the new one, too.
    if (!AccountManager::instance()->updateSafeBoxSession(account, sessionId, time, number)) return net::Failed;
    if (!hasLoggedIn(account)) return net::Failed;
    CLOUD_LOG_BAR(level::critical, "SAFEBOX", "Transfer") << "|sessionId = " << (sessionId.isEmpty() ? "" : "***");
    return net::Success;
}

QString CloudSafeBoxNet::encryptedPassword(const QString& password, int, QString publicKey) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const EncryptionKit kit;
    QString encrypted, encryptedKey;
    kit.aes_encrypt(EncryptionKit::Cbc256, password, encrypted, config.safeBoxKey, config.safeBoxVector);
    if (encrypted.isEmpty()) {
        CLOUD_LOG(level::critical) << " the safe box's key or vector is missing or has a wrong length.";
        return {};
    }
    if (publicKey.isEmpty()) publicKey = config.safeBoxPublicKey;
    kit.makeNetKey(publicKey);
    kit.public_encrypt_rsa(config.safeBoxKey, publicKey, encryptedKey);
    return encrypted + "::" + encryptedKey;
}

NetClient::Headers CloudSafeBoxNet::standardHeaders(const Request& type) {
    Headers headers = SpaceNet::standardHeaders(type);
    if (qstrcmp(type.path, SafeBoxPath) != 0) return headers;  // requests to other paths carry no session
    if (m_accountData.safeBoxSessionId.isEmpty()) {
        CLOUD_LOG(level::critical) << " " << type.name << " sessionId is empty account = "
                                   << AccountDesensitization(m_accountData.userName);
    } else {
        headers["x-app-sessionid"] = m_accountData.safeBoxSessionId;
    }
    return headers;
}

int CloudSafeBoxNet::isSupportSim(const QString& account) {
    const int at = account.indexOf('@');
    XmlBody body("getAbility", XmlBody::WithoutDeclaration);
    body.open("getAbilityReq").text("account", at > 0 ? account.left(at) : account);
    const QByteArray declaration = R"(<?xml version="1.0" encoding="utf-8" standalone = "no"?>)";
    Reply reply;
    const qint64 code = send(SimAbility, Call(declaration + body.bytes()), reply);
    if (code != net::Success) return narrowed(code);
    const QDomElement answer = reply.xml.documentElement().firstChildElement("getAbilityRes");
    return narrowed(net::resultOfNumber(answer.firstChildElement("resultCode").text()));
}

// ---- folders ----

qint64 CloudSafeBoxNet::getDisk(const CloudContentReqBase& request, FileList& nodes, int* total) {
    if (const qint64 refused = checkLogin(Listing)) return refused;
    if (request.catalogID.isEmpty()) return REFUSED(net::Failed) << " catalogID of inputted parameter is empty.";
    XmlBody body("safeBoxGetDisk");
    body.open("safeBoxGetDiskReq").text("MSISDN", ownerName()).text("catalogID", request.catalogID);
    describeListing(body, request);
    body.text("catalogType", request.catalogType).text("path", request.path).text("contentSuffix");
    return askXmlListing(Listing, body, nodes, total);
}

qint64 CloudSafeBoxNet::createCatalog(const opCloudContentReq& request, QSharedPointer<CloudFolder>& folder) {
    return askXmlFolder(NewFolder, "safeBoxCreateCatalogExt", request, folder);
}

// ---- transfer addresses ----

qint64 CloudSafeBoxNet::getUploadFileUrl(const CloudNetUploadRequestParam& param, CloudNetUploadResponse& response,
                                         const HashProgress& progress, const QString&) {
    return askXmlUploadUrl(UploadAddress, param, progress, response, [&](qint64 size) {
        XmlBody body("safeBoxPcUploadFileRequest");
        body.open("safeBoxPcUploadFileRequestReq");
        describeFile(body, &XmlBody::text, param.localPath, size, response);
        return body.text("parentCatalogID", param.folderID)
            .text("operation", param.operation)
            .text("manualRename", param.manualRename)
            .bytes();
    });
}

qint64 CloudSafeBoxNet::getDownloadFileUrl(const CloudNetDownloadRequestParam& param, QString& url, QString& cdnUrl,
                                           const QString&) {
    XmlBody body("safeBoxDownloadRequest");
    body.open("safeBoxDownloadRequestReq").text("MSISDN", ownerName()).text("contentID", param.contentID);
    return send(DownloadAddress, Call(body.bytes()).reading([&](const Reply& reply) {
        QString found, foundCdn;
        classic::readDownloadUrl(reply.text, found, foundCdn);
        if (found.isEmpty() && foundCdn.isEmpty()) return net::Failed;
        url = found;
        if (!foundCdn.isEmpty()) cdnUrl = foundCdn;
        return net::Success;
    }));
}

qint64 CloudSafeBoxNet::getSyncUploadTaskInfo(const QSharedPointer<CloudFile>& file,
                                              QSharedPointer<CloudNetUploadInfo>& info) {
    return askXmlUploadTask(UploadTask, file, info);
}

// ---- background tasks of the service, versions of files ----

qint64 CloudSafeBoxNet::queryAsyncTask(const QString& taskId, AsyncTaskInfo& info, QString) {
    XmlBody body("safeBoxQueryBatchOprTaskDetailV2");
    body.open("safeBoxQueryBatchOprTaskDetailReq").text("msisdn", ownerName()).text("taskID", taskId);
    Reply reply;
    const qint64 code = send(TaskState, Call(body.bytes()), reply);
    if (!reply.answered) return code;
    // If the task has failed, its own result is more exact than the answer's code.
    qint64 result = net::Success;
    const bool isTold =
        readTask(reply.xml.documentElement().firstChildElement("safeBoxQueryBatchOprTaskDetailRes"), info, result);
    if (result != net::Success) return changeErrorCode(result);
    return code == net::Success && !isTold ? net::Failed : code;
}

qint64 CloudSafeBoxNet::getFileVerInfo(const QString& contentId, const QString& path, QVector<CloudFile>& versions) {
    XmlBody body("safeBoxGetFileVerInfo", XmlBody::WithoutDeclaration);
    body.open("safeBoxGetFileVerInfoReq").text("contentID", contentId).text("account", ownerName()).text("path", path);
    Reply reply;
    const qint64 code = send(Versions, Call(body.bytes()), reply);
    if (code != net::Success) return reply.answered ? code : net::Failed;
    versions += classic::readVersions(reply.xml.documentElement().firstChildElement("safeBoxGetFileVerInfoReqRes"));
    return code;
}
