#include "net/pds/cloudnetpdsbase.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QJsonDocument>
#include <QUuid>

#include "account/accountnetconfig.h"
#include "base/refused.h"
#include "base/text/convert.h"
#include "net/pds/answers.h"
#include "net/pds/pdsrequests.h"
#include "platform/filetruth.h"
#include "platform/lasting.h"

namespace {

// Never destroyed: a client may still use it when the process ends and static objects are destroyed.
LoginCache& pdsLogins() { return lasting<pdsLogins>(); }

void addContentType(CloudNetPDSBase::Headers& headers, RequestType type) {
    static const QMap<int, QString> types{
        {JsonBody, "application/json"}, {BinaryBody, "application/octet-stream"}, {NoBody, ""}};
    if (types.contains(type)) headers["Content-Type"] = types[type];
}

// Reads the JSON body of a request that a page of the host has written. The page may put other text before the first
// brace.
QJsonObject pageRequest(const QString& text) {
    return QJsonDocument::fromJson(text.mid(qMax(0, text.indexOf('{'))).toUtf8()).object();
}

const Request DownloadUrl = Request("CloudNetPDSBase::getDownloadUrl", "/file/getDownloadUrl")
                                .login(Request::Login::Anyone)
                                .needsData()
                                .refusedAs(net::Failed);
const Request AsyncTask =
    Request("CloudNetPDSBase::queryAsyncTask", "/task/get").login(Request::Login::Anyone).needsData();
const Request StatsDir = Request("CloudNetPDSBase::getStatsDirTotalSize", "/file/statsDir")
                             .login(Request::Login::Anyone)
                             .refusedAs(net::Failed)
                             .repeatable();
const Request RestoreRevision =
    Request("CloudNetPDSBase::mgtFileVer", "/revision/restoreRevision").login(Request::Login::Anyone);

}  // namespace

CloudNetPDSBase::CloudNetPDSBase(const QString& account) : NetClient(RequestLayer::Pds, pdsLogins(), account) {
    const net::Endpoint endpoint = net::environmentEndpoint(net::Api::Pds);
    m_baseUrl = endpoint.base;
    m_port = endpoint.port;
}

void CloudNetPDSBase::deleteNetLoginAccount(const QString& account) { pdsLogins().remove(account); }

// ---- address and headers ----

void CloudNetPDSBase::onRoute(const RouterAddr& route) {
    m_httpsUrl = route.httpsUrl;
    m_httpUrl = route.httpUrl;
    if (m_hashName.isEmpty()) m_hashName = route.hashName;
}

QCryptographicHash::Algorithm CloudNetPDSBase::hashAlgorithm() const {
    const bool isSha256 = m_hashName.compare("sha256", Qt::CaseInsensitive) == 0;
    return isSha256 ? QCryptographicHash::Sha256 : QCryptographicHash::Sha1;
}

net::Endpoint CloudNetPDSBase::endpoint(const Request&) const {
    const QString& route = m_httpsUrl.isEmpty() ? m_httpUrl : m_httpsUrl;
    return route.isEmpty() ? net::Endpoint{m_baseUrl, m_port} : net::Endpoint::parse(route);
}

NetClient::Headers CloudNetPDSBase::standardHeaders(const Request& type) {
    Headers headers;
    if (!type.sharedSpace) {
        fillHttpHeadPDS(headers, JsonBody, true);
        return headers;
    }
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return {{"Authorization", basicAuthorisation()},
            {"Accept", "*/*"},
            {"Connection", "keep-alive"},
            {"Content-Type", "application/json"},
            {"x-DeviceInfo", config.deviceInfo},
            {"x-zuzedi-channelSrc", config.channelSource}};
}

void CloudNetPDSBase::fillHttpHeadPDS(Headers& headers, RequestType type, bool withAuthorization) {
    // Several threads may transfer files with this client at the same time. They call this function without
    // authorization, so that refreshAccount() doesn't change the client meanwhile.
    if (withAuthorization) refreshAccount();
    const Headers base = pds::baseHeaders(m_accountData.belongsPlatform);
    for (auto it = base.begin(); it != base.end(); ++it) headers[it.key()] = it.value();
    if (withAuthorization) headers["Authorization"] = basicAuthorisation();
    addContentType(headers, type);
}

void CloudNetPDSBase::fillDownloadHttpHeadEx(Headers& headers, quint64 start, RequestType type,
                                             bool withAuthorization) {
    fillHttpHeadPDS(headers, type, withAuthorization);
    headers["Range"] = QStringLiteral("bytes=%1-").arg(start);
}

void CloudNetPDSBase::fillpartDownloadHttpHead(Headers& headers, quint64 begin, quint64 end, RequestType type,
                                               bool withAuthorization) {
    fillHttpHeadPDS(headers, type == NoBody ? BinaryBody : type, withAuthorization);
    headers["Range"] = QStringLiteral("bytes=%1-%2").arg(begin).arg(end);
}

void CloudNetPDSBase::fillHttpHeadMountPDS(Headers& headers, RequestType type, bool withAuthorization) const {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const bool second = m_accountData.belongsPlatform == pds::SecondPlatform;
    headers["Accept"] = "*application/json*";
    headers["Connection"] = "keep-alive";
    if (withAuthorization) headers["Authorization"] = basicAuthorisation();
    headers["x-yun-module-type"] = "100";
    headers["x-yun-api-version"] = "v1";
    headers["x-yun-client-info"] = second ? config.mountClientInfoPlatform2 : config.clientInfo;
    headers["x-yun-market-source"] = config.marketSource;
    headers["x-yun-app-channel"] = config.appChannel;
    addContentType(headers, type);
}

Call CloudNetPDSBase::inSafeBox(Call call, bool applies) const {
    if (!applies || m_sessionId.isEmpty()) return call;
    return call.with("x-yun-sbox-session-id", m_sessionId).with("x-yun-module-type", "101");
}

Call CloudNetPDSBase::withUrlType(Call call) const {
    return m_networkOptStatus ? call.with("x-yun-url-type", "3") : call;
}

QString CloudNetPDSBase::makeCGUID128() {
    const QByteArray id = QUuid::createUuid().toString().toUtf8();
    return QString::fromLatin1(QCryptographicHash::hash(id, QCryptographicHash::Sha512).toHex());
}

// ---- times of local files ----

static QDateTime timeOf(qint64 ns) { return localTime(ns / 1000000); }

void CloudNetPDSBase::getFileModifyTime(QString path, QDateTime& time) {
    const FileStamp file = fileStamp(path);
    time = file.exists() ? timeOf(file.modifiedNs) : QDateTime::currentDateTime();
}

void CloudNetPDSBase::getFileCreateTime(QString path, QDateTime& time) {
    if (const qint64 created = createdNs(path))
        time = timeOf(created);
    else
        getFileModifyTime(path, time);
}

void CloudNetPDSBase::DateTimeConvertsToUTC(QDateTime time, QString& text) { text = DateTimeToUtcString(time); }

// ---- functions for all spaces ----

CloudNetPDSBase::FilePtr CloudNetPDSBase::parserGetDiskFolderInfo(const QJsonObject& item) {
    return pds::readFolder(item);
}
CloudNetPDSBase::FilePtr CloudNetPDSBase::parserGetDiskFileInfo(const QJsonObject& item) { return pds::readFile(item); }

qint64 CloudNetPDSBase::getDownloadUrl(const CloudH5DownloadRequest& request, QString& url) {
    QJsonObject body = pageRequest(request.requestText);
    if (body.isEmpty()) return REFUSED(net::Failed) << ", source data, abnormal";
    body["fileId"] = body.value("id").toString();  // body["id"] would add a missing "id"
    CloudNetDownloadPDSResponse found;
    const qint64 code = send(DownloadUrl, inSafeBox(Call(body)).reading([&](const Reply& reply) {
        const qint64 read = pds::readDownload(reply.data, false, found);
        return read == net::Unusable ? net::Failed : read;
    }));
    if (code == net::Success) url = found.m_strDownloadUrl;
    return code;
}

qint64 CloudNetPDSBase::queryAsyncTask(const InAsyncTaskPDSParam& in, OutAsyncTaskPDSParam& out) {
    QJsonObject body{{"taskId", in.taskId}};
    if (!in.userId.isEmpty()) body["userId"] = in.userId;
    Reply reply;
    const qint64 code = send(AsyncTask, inSafeBox(Call(body)), reply);
    if (reply.answered) out.response = reply.text;
    // The result is 0 as soon as there is an answer, even a refusal: the caller finds it in out.response.
    if (code != net::Success) return reply.answered ? net::Success : code;
    const QJsonObject task = reply.data["taskInfo"].toObject();
    if (task.isEmpty()) return net::Success;

    const QString status = task["status"].toString();
    out.progress = task["progress"].toInt();
    out.taskState = status == "Running" ? OutAsyncTaskPDSParam::Running : OutAsyncTaskPDSParam::Ended;
    out.taskResult = status == "Succeed"          ? OutAsyncTaskPDSParam::Succeeded
                     : status == "PartialSucceed" ? OutAsyncTaskPDSParam::PartlySucceeded
                                                  : OutAsyncTaskPDSParam::Failed;
    out.failedCount = 0;
    if (out.taskResult == OutAsyncTaskPDSParam::Succeeded || !reply.data.contains("batchFileResults"))
        return net::Success;
    const QJsonArray results = reply.data["batchFileResults"].toArray();
    out.resultCount = results.size();
    for (const QJsonValue& result : results) {
        const QString error = net::codeText(result.toObject()["errCode"]);
        out.lastErrCode = error.toInt();
        if (error != "0000") ++out.failedCount;
        if (out.taskResult == OutAsyncTaskPDSParam::PartlySucceeded) continue;
        if (error == "04010317") out.taskResult = OutAsyncTaskPDSParam::FailedFirstKind;
        if (error == "04010316") out.taskResult = OutAsyncTaskPDSParam::FailedSecondKind;
    }
    return net::Success;
}

qint64 CloudNetPDSBase::getStatsDirTotalSize(const QString& fileId, qint64& totalSize, int* fileCount, int* dirCount) {
    totalSize = 0;
    if (fileCount) *fileCount = 0;
    if (dirCount) *dirCount = 0;
    if (fileId.isEmpty()) return REFUSED(net::Failed) << " fileId is empty.";
    if (m_accountData.userDomainId.isEmpty()) refreshAccount();  // AccountManager may know the user's id by now
    QJsonObject body{{"fileId", fileId}};
    if (!m_accountData.userDomainId.isEmpty()) body["userId"] = m_accountData.userDomainId;
    Reply reply;
    if (const qint64 code = send(StatsDir, inSafeBox(Call(body)), reply)) return code;
    totalSize = pds::toInt64(reply.data["totalSize"]);
    if (fileCount) *fileCount = static_cast<int>(pds::toInt64(reply.data["subFileCount"]));
    if (dirCount) *dirCount = static_cast<int>(pds::toInt64(reply.data["subDirCount"]));
    return net::Success;
}

qint64 CloudNetPDSBase::mgtFileVer(const QString& fileId, const QString& revisionId) {
    return send(RestoreRevision, inSafeBox(Call(QJsonObject{{"fileId", fileId}, {"revisionId", revisionId}})));
}

// ---- requests of the host's pages ----

// Returns Success for a refusal, too, because the page reads it in the answer. An answer without a code doesn't come
// from the service (but from a proxy, for example), so the request has failed.
qint64 CloudNetPDSBase::askForPage(const Request& type, const Call& call, QString& answer) {
    Reply reply;
    const qint64 code = send(type, call, reply);
    if (reply.answered) answer = reply.text;
    return reply.answered && !reply.codeText.isEmpty() ? net::Success : code;
}

Call CloudNetPDSBase::copyCall(const H5TransferContentsPDSParam& request) {
    return Call(QJsonObject{{"userId", request.userId},
                            {"toParentFileId", request.toParentFileId},
                            {"fileIds", QJsonArray::fromStringList(request.fileIds)}});
}

// ---- defaults for spaces that lack these operations ----

qint64 CloudNetPDSBase::getUploadUrl(CloudNetUploadPDSResponse& response, QString& uploadUrl, QString localPath,
                                     qint64 size, const QVector<int>&, const int& businessType, const Params& params) {
    return getUploadUrl(response, uploadUrl, localPath, size, businessType, params);
}
qint64 CloudNetPDSBase::getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&) {
    return net::Failed;
}
qint64 CloudNetPDSBase::getUploadUrl(CloudNetUploadPDSResponse&, QString&, QString, qint64, const int&, const Params&) {
    return net::Failed;
}
qint64 CloudNetPDSBase::getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam&, CloudNetDownloadPDSResponse&) {
    return net::Failed;
}
qint64 CloudNetPDSBase::createCatalog(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&, bool) {
    return net::Failed;
}
