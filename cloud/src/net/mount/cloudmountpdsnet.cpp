#include "net/mount/cloudmountpdsnet.h"

#include <QJsonDocument>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/records/namedmembers.h"
#include "net/classic/xmlbody.h"
#include "net/envelope.h"
#include "net/pds/answers.h"
#include "net/pds/pdsrequests.h"

namespace {

using Login = Request::Login;

bool isAboutDrive(qint64 code) {
    return code == CloudMountPDSNet::NotYetCreated || code == CloudMountPDSNet::SwitchedOff;
}
bool isSwitchedOff(qint64 code) { return code == CloudMountPDSNet::SwitchedOff; }

const Request Drive = Request("CloudMountPDSNet::getMountDisk", "/drive/get")
                          .login(Login::Anyone)
                          .attempts(pds::Tries, pds::PauseMs)
                          .giveUpOn(isAboutDrive);
const Request Enable = Request("CloudMountPDSNet::createMountDisk", "/drive/enable")
                           .login(Login::Anyone)
                           .attempts(pds::Tries, pds::PauseMs)
                           .giveUpOn(isSwitchedOff);
const Request HashAlgorithm =
    Request("CloudMountPDSNet::getContentHashAlgorithm", "/getContentHashAlgorithm").login(Login::Anyone);

const Request Trash = Request("CloudMountPDSNet::mountBatchTrash", "/recyclebin/batchTrash").login(Login::Anyone);
const Request Restore = Request("CloudMountPDSNet::mountBatchRestore", "/recyclebin/batchRestore").login(Login::Anyone);
const Request Delete = Request("CloudMountPDSNet::mountBatchDelete", "/file/batchDelete").login(Login::Anyone);
const Request ClearBin = Request("CloudMountPDSNet::mountRecyclebinClear", "/recyclebin/clear").login(Login::Anyone);
const Request Move = Request("CloudMountPDSNet::mountBatchMove", "/file/batchMove").login(Login::Anyone);
const Request TaskState = Request("CloudMountPDSNet::mountFileGetTask", "/task/get").login(Login::Anyone);

const Request Timeline =
    Request("CloudMountPDSNet::getIndividualContent(timeline)", "/album/listTimeLineItems").login(Login::Anyone);
const Request SpecialToken = Request("CloudMountPDSNet::queryTempTicket", "/tellin/querySpecToken.do")
                                 .body(Request::Body::Xml)
                                 .headers(Request::HeaderSet::LoginOnly)
                                 .header("Content-Type", "application/xml; charset=utf-8")
                                 .header("Accept", "text/javascript")
                                 .envelope(Request::Envelope::None)
                                 .emptyAnswer(net::Unusable)
                                 .login(Login::HasToken)
                                 .confidential();

int numberIn(const QJsonValue& value) { return value.isString() ? value.toString().toInt() : value.toInt(); }

void readDrive(const QJsonObject& data, MountDiskBaseInfo& info) {
    info.driveId = data["driveId"].toString();
    info.status = numberIn(data["status"]);
    info.reason = numberIn(data["reason"]);
    READ_MEMBERS(data, info, owner, ownerType);
    info.createdAt = QDateTime::fromString(data["createdAt"].toString(), Qt::ISODate);
    info.updatedAt = QDateTime::fromString(data["updatedAt"].toString(), Qt::ISODate);
    info.usedSize = qint64(data["usedSize"].toDouble());
    info.totalSize = qint64(data["totalSize"].toDouble());
}

int countFailed(const QJsonArray& results) {
    int failed = 0;
    for (const QJsonValue& result : results) failed += net::codeText(result["errCode"]) != "0000";
    return failed;
}

// Returns true if the service has tried every file and folder of a task, even if some failed.
bool wasWorkedThrough(const QJsonObject& data) {
    const QJsonObject counts = QJsonDocument::fromJson(data["extraData"].toString().toUtf8()).object();
    return counts.contains("consumedProcess") && counts.contains("totalProcess") &&
           counts["consumedProcess"].toInt() == counts["totalProcess"].toInt();
}

// Gets only one try: if just the answer was lost, a second try would create the file twice. So MountUpload searches for
// the file before it sends this request again.
const Request CreateFile =
    Request("CloudMountPDSNet::getUploadFilePDSUrl", "/file/create").needsData().translate(pds::translateRefusedUpload);

}  // namespace

// ---- route, user id and headers ----

CloudMountPDSNet::CloudMountPDSNet(const QString& account) : PdsDriveNet(account) {
    m_businessType = MountedPds;
    m_hashName = m_accountData.mountHashAlgorithm.isEmpty() ? QStringLiteral("SHA1") : m_accountData.mountHashAlgorithm;
    takeRoute();
}

void CloudMountPDSNet::takeRoute() {
    const QVector<RouterAddr> routes = m_accountData.routes;
    if (const RouterAddr* const mount = findRoute(routes, "mount")) onRoute(*mount);
}

void CloudMountPDSNet::InitUrl() {
    const QString account = getAccountName();
    QVector<RouterAddr> routes;
    QString asJson;
    refreshAccount();
    takeRoute();
    if (!hasRoute() && !account.isEmpty()) {
        getRoutePolicy(account, routes, asJson);
        if (!routes.isEmpty()) AccountManager::instance()->setRoutes(account, routes);
        refreshAccount();
        takeRoute();
    }
    if (!hasRoute()) return;  // getContentHashAlgorithm() would call this function again
    QString name;
    getContentHashAlgorithm(m_accountData.userDomainId, name);
    if (!name.isEmpty()) m_hashName = name;
}

// If the user's id is missing, asks for it and for other facts about the account. Stores them in AccountManager, too,
// if this is the current account.
void CloudMountPDSNet::initUserId() {
    if (!m_accountData.userDomainId.isEmpty()) return;
    int cutoverStatus = 0, platform = 0, assetFlag = 0;
    if (getUserStatus(getAccountName(), m_accountData.userDomainId, cutoverStatus, platform, assetFlag)) return;
    if (!isCurrentAccount()) return;
    AccountManager& accounts = *AccountManager::instance();
    accounts.setUserDomainId(m_accountData.userDomainId);
    accounts.setCurrentUserCutoverStatus(cutoverStatus);
    accounts.setCurrentUserBelongsPlatform(platform);
    accounts.setUserAssetFlag(assetFlag);
}

// Requests that CloudNetPDSBase defines are the same for all drives, so they get no headers for the mounted drive.
NetClient::Headers CloudMountPDSNet::standardHeaders(const Request& type) {
    Headers headers = PdsDriveNet::standardHeaders(type);
    if (QLatin1String(type.name).startsWith(QLatin1String("CloudNetPDSBase::"))) return headers;
    headers["x-yun-module-type"] = "103";
    headers["x-yun-op-type"] = "3";
    headers["x-yun-sub-op-type"] = "301";
    return headers;
}

net::Endpoint CloudMountPDSNet::endpoint(const Request& type) const {
    return hasRoute() ? PdsDriveNet::endpoint(type) : net::Endpoint();
}

// ---- the drive ----

qint64 CloudMountPDSNet::askOfUser(const Request& type, const char* member, const QString& userId, Reply& reply) {
    if (!hasRoute()) InitUrl();
    if (!hasRoute()) {
        CLOUD_LOG(level::warning) << " mount url  reInit failed.";
        return NoRoute;
    }
    if (userId.isEmpty()) initUserId();
    const QString user = userId.isEmpty() ? m_accountData.userDomainId : userId;
    return send(type, Call(QJsonObject{{QLatin1String(member), user}}), reply);
}

qint64 CloudMountPDSNet::getContentHashAlgorithm(const QString& userId, QString& hashName) {
    Reply reply;
    const qint64 code = askOfUser(HashAlgorithm, "userId", userId, reply);
    if (code == net::Success) hashName = reply.data["hashName"].toString();
    return code;
}

qint64 CloudMountPDSNet::getMountDisk(const QString& owner, MountDiskBaseInfo& info) {
    Reply reply;
    const qint64 code = askOfUser(Drive, "owner", owner, reply);
    if (reply.answered) parserGetMountDiskInfo(reply.text, info);
    return code;
}

qint64 CloudMountPDSNet::createMountDisk(const QString& owner, MountDiskBaseInfo& info) {
    Reply reply;
    const qint64 code = askOfUser(Enable, "owner", owner, reply);
    if (reply.answered) parserCreateMountDiskInfo(reply.text, info);
    return code;
}

qint64 CloudMountPDSNet::parserCreateMountDiskInfo(const QString& answer, MountDiskBaseInfo& info) {
    const QJsonObject json = QJsonDocument::fromJson(answer.toUtf8()).object();
    if (!json.contains("code")) return net::Failed;
    info.code = net::codeText(json["code"]);
    info.message = json["message"].toString();
    return net::resultOf(info.code);
}

qint64 CloudMountPDSNet::parserGetMountDiskInfo(const QString& answer, MountDiskBaseInfo& info) {
    const qint64 code = parserCreateMountDiskInfo(answer, info);
    const QJsonObject data = QJsonDocument::fromJson(answer.toUtf8()).object()["data"].toObject();
    if (code != net::Success && data.isEmpty()) return code;
    readDrive(data, info);
    if (code == net::Success && isCurrentAccount()) {
        AccountManager::instance()->setMountDiskTotalSize(info.totalSize);
        AccountManager::instance()->setMountDiskFreeSize(info.totalSize - info.usedSize);
    }
    return code;
}

// ---- uploads ----

const Request& CloudMountPDSNet::creation(int) const { return CreateFile; }

// On the mounted drive, an upload never replaces a file: if its name is taken, the new file gets another name.
// The service refuses a file whose change time is before its creation time. Unpacked files often have such times. Then
// the creation time is sent as the change time.
void CloudMountPDSNet::describePlace(const CloudNetUploadRequestPDSParam& request, QJsonObject& body) const {
    body["parentFileId"] = pds::parentId(request.folderID);
    body["fileRenameMode"] = "force_rename";
    const QJsonValue created = body["localCreatedAt"];
    if (body["localUpdatedAt"].toString() < created.toString()) body["localUpdatedAt"] = created;
}

// Gets the addresses of all parts. The request that creates the file returns only the first 100, so getUploadUrl() asks
// for the others.
qint64 CloudMountPDSNet::getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam& request,
                                             CloudNetUploadPDSResponse& response) {
    constexpr int PartsAtFirst = 100;
    // Hosts may leave out the file's size, so read it. The library's own uploads set announceFunc and the size. Keep
    // theirs: a size that is read now could hide that the file has changed meanwhile.
    if (!request.announceFunc) request.size = getFileSize(request.localPath);
    const qint64 code = PdsDriveNet::getUploadFilePDSUrl(request, response);
    const int parts = response.sliceQueue ? response.sliceQueue->size() : 0;
    if (code != net::Success || response.m_bRapidUpload || parts <= PartsAtFirst) return code;
    QVector<int> rest;
    for (int part = PartsAtFirst; part < parts; ++part) rest.append(part);
    QString url;
    return getUploadUrl(response, url, request.localPath, request.size, rest, MountedPds, {});
}

// ---- background tasks of the service ----

qint64 CloudMountPDSNet::mountBatchTrash(const batchTrashData& data, QString& taskId) {
    return startTask(Trash, Call(data.body.toUtf8()), taskId);
}
qint64 CloudMountPDSNet::mountBatchRestore(const batchTrashData& data, QString& taskId) {
    return startTask(Restore, Call(data.body.toUtf8()), taskId);
}
qint64 CloudMountPDSNet::mountBatchDelete(const batchTrashData& data, QString& taskId) {
    return startTask(Delete, Call(data.body.toUtf8()), taskId);
}
qint64 CloudMountPDSNet::mountRecyclebinClear(const batchTrashData& data, QString& taskId) {
    return startTask(ClearBin, Call(data.body.toUtf8()), taskId);
}

qint64 CloudMountPDSNet::mountBatchMove(const batchTrashData& data, QString& taskId, OutAsyncTaskPDSParam& task) {
    const Call call = Call(data.body.toUtf8()).reading([&task](const Reply& reply) {
        task.failedCount = countFailed(reply.data["batchFileResults"].toArray());
        return net::Success;
    });
    return startTask(Move, call, taskId);
}

qint64 CloudMountPDSNet::mountFileGetTask(const InAsyncTaskPDSParam& in, OutAsyncTaskPDSParam& out) {
    // For the mounted drive, out.taskResult has these numbers instead of those in OutAsyncTaskPDSParam::Result.
    enum Result { Succeeded = 1, Failed = 2, Other = 3 };
    QJsonObject body{{"taskId", in.taskId}};
    if (!in.userId.isEmpty()) body["userId"] = in.userId;
    Reply reply;
    const qint64 code = send(TaskState, Call(body), reply);
    if (reply.answered) out.response = reply.text;
    if (code != net::Success) return code;
    const QJsonObject task = reply.data["taskInfo"].toObject();
    if (task.isEmpty()) return net::Failed;

    const QString status = task["status"].toString();
    out.progress = task["progress"].toInt();
    out.taskState = status == "Running" ? OutAsyncTaskPDSParam::Running : OutAsyncTaskPDSParam::Ended;
    out.taskResult = status == "Succeed"                                ? Succeeded
                     : status == "PartialSucceed" || status == "Failed" ? Failed
                                                                        : Other;
    out.failedCount = 0;
    if (out.taskResult != Failed) return code;
    const QJsonArray results = reply.data["batchFileResults"].toArray();
    out.failedCount = countFailed(results);
    for (const QJsonValue& result : results) {
        const QString message = result["message"].toString();
        if (!message.isEmpty()) out.failMessage = message.section('(', 0, 0);
    }
    if (wasWorkedThrough(reply.data)) out.taskResult = Other;
    return code;
}

// ---- for the host's pages ----

qint64 CloudMountPDSNet::askForTimeline(const IndividualContent& request, QString& answer) {
    if (AccountManager::instance()->getCurrentUserBelongsPlatform() == pds::SecondPlatform) {
        const QVector<RouterAddr> routes = m_accountData.routes;
        const RouterAddr* const album = findRoute(routes, "album");
        return askAlbum(album ? album->httpsUrl : QString(), request, answer);
    }
    static const QMap<int, QString> orders{{IndividualContent::ByUpdate, "token_at"},
                                           {IndividualContent::ByCreation, "token_at"},
                                           {IndividualContent::ByShooting, "created_at"}};
    const QJsonObject page = MEMBERS_OF(request, pageSize, pageCursor);
    const QJsonObject body{{"thumbnailStyleList", QJsonArray{"Small", "Big", "Middle", "Large"}},
                           {"orderBy", orders.value(request.sortType, "")},
                           {"orderDirection", request.descending ? "DESC" : "ASC"},
                           {"pageInfo", page}};
    return askForPage(Timeline, Call(body), answer);
}

qint64 CloudMountPDSNet::queryTempTicket(const QString& sourceId, QString& token) {
    constexpr qint64 Issued = 104000;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const Call call = Call(XmlBody("root").text("account", getAccountName()).text("toSourceId", sourceId).bytes())
                          .to(net::Endpoint::parse(config.classicUrl, config.classicPort))
                          .with("x-zuzedi-channelSrc", config.channelSource)
                          .with("x-DeviceInfo", config.deviceInfo)
                          .with("x-MM-Source", config.source)
                          .with("x-ExpRoute-Code", "routeCode=" + getAccountName() + ",type=2");
    return send(SpecialToken, Call(call).reading([&token](const Reply& reply) -> qint64 {
        QDomDocument answer;
        if (!net::readXml(reply.text, answer)) return net::Unusable;
        const QDomElement root = answer.documentElement();
        const auto text = [&root](const char* tag) { return root.elementsByTagName(tag).at(0).toElement().text(); };
        const qint64 code = text("resultCode").toLongLong();
        if (code == Issued) token = text("token");
        return code == Issued ? net::Success : code == 0 ? net::Unusable : code;
    }));
}
