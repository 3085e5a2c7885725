// Tasks that the service itself carries out, such as deleting many files. Also versions of files, and the registration
// with the family album.
#include "base/log.h"
#include "base/results.h"
#include "net/classic/answers.h"
#include "net/classic/cloudnet.h"
#include "net/classic/xmlbody.h"
#include "xmlrequests.h"

namespace {

using classic::ContentPath;
using classic::xmlRequest;
using Login = Request::Login;

const char* const TaskPath = "/lanterixApp/devapp/IBatchOprTask";
constexpr int BatchHostPort = 8542, StatePort = 443;  // used if the address that a caller gives has no port
constexpr int Deletion = 2, Move = 3;

const Request CreateTask = xmlRequest("CloudNet::createAsyncTaks", TaskPath, Login::Anyone);
const Request TaskState = xmlRequest("CloudNet::queryAsyncTask", TaskPath, Login::Anyone);
const Request Versions =
    xmlRequest("CloudNet::getFileVerInfo", ContentPath, Login::HasToken).header("x-yun-svc-type", "2");
const Request RestoreVersion =
    xmlRequest("CloudNetBase::mgtFileVer", ContentPath, Login::HasToken).header("x-yun-svc-type", "2");
const Request RegisterFamily = Request("CloudNetBase::cloudFamilyRegister", "/orvAlbum/openApi/register")
                                   .envelope(Request::Envelope::ClassicJson)
                                   .login(Login::LoggedIn)
                                   .header("x-yun-svc-type", "2")
                                   .tokenInBody();

QByteArray taskBody(const QString& account, const opCloudContentReq& request) {
    XmlBody body("createBatchOprTask");
    body.open("createBatchOprTaskReq").text("msisdn", account).text("taskType", request.taskType).text("moduleType", 3);
    const bool hasAction = request.taskType == Deletion || request.taskType == Move;
    if (hasAction && request.actionType >= 0 && request.actionType <= 2)
        body.text("actionType", 201 + request.actionType);
    body.open("taskInfo");
    if (!request.catalogList.isEmpty()) body.list("catalogInfoList", "catalogInfo", request.catalogList);
    if (!request.contentList.isEmpty()) body.list("contentInfoList", "contentInfo", request.contentList);
    return body.text("newCatalogID", request.destPath).bytes();
}

// Counts the failed items. Returns 0 while the task runs, and then the reason of the last failed item. If none has
// failed, or the service has refused the whole task, returns `result`.
qint64 explainTask(const QStringList& reasons, qint64 result, AsyncTaskInfo& info) {
    constexpr qint64 WholeTaskRefused = 11;
    for (const QString& text : reasons) {
        const qint64 reason = text.toLongLong();
        if (reason == 0) continue;
        CLOUD_LOG(level::critical) << "queryAsyncTask error reason = " << reason;
        ++info.failNum;
        if (result != WholeTaskRefused) result = reason;
        if (reason == result::SomeLeftOut) info.taskResultCode = result::SomeLeftOut;
    }
    const bool hasEnded = info.taskResultCode >= 1 && info.taskResultCode <= 3;
    const bool isRunning = info.progress != 100 && info.taskStatus != 0 && !hasEnded;
    return isRunning ? net::Success : result;
}

}  // namespace

// ---- background tasks of the service ----

qint64 CloudNet::createAsyncTaks(const opCloudContentReq& request, QString& taskId) {
    Call call(taskBody(ownerName(), request));
    if (request.routeMode == 0 && !request.routeUrl.isEmpty())
        call.to(net::Endpoint::parse(request.routeUrl, BatchHostPort));
    return send(CreateTask, call.reading([&](const Reply& reply) {
        const QDomElement created = reply.xml.documentElement().firstChildElement("createBatchOprTaskRes");
        const QString begun = created.firstChildElement("taskID").text();
        if (begun.isEmpty()) return net::Failed;
        taskId = begun;
        return net::Success;
    }));
}

qint64 CloudNet::queryAsyncTask(const QString& taskId, AsyncTaskInfo& info, QString baseAddress) {
    XmlBody body("queryBatchOprTaskDetailV3");
    body.open("queryBatchOprTaskDetailReq").text("msisdn", ownerName()).text("taskID", taskId);
    Call call(body.bytes());
    if (!baseAddress.isEmpty()) call.to(net::Endpoint::parse(baseAddress, StatePort));
    Reply reply;
    const qint64 code = send(TaskState, call, reply);
    qint64 result = net::Success;
    QStringList reasons;
    const bool isTold = classic::readBatchTask(
        reply.xml.documentElement().firstChildElement("queryBatchOprTaskDetailRes"), info, result, reasons);
    if (isTold) result = explainTask(reasons, result, info);
    if (result != net::Success) return changeErrorCode(result);
    return code == net::Success && !isTold ? net::Failed : code;
}

// ---- versions ----

qint64 CloudNet::getFileVerInfo(const QString& contentId, const QString& path, QVector<CloudFile>& versions) {
    XmlBody body("getFileVerInfo", XmlBody::WithoutDeclaration);
    body.open("getFileVerInfoReq").text("contentID", contentId).text("account", ownerName()).text("path", path);
    Reply reply;
    const qint64 code = send(Versions, Call(body.bytes()), reply);
    if (code == net::Success)
        versions += classic::readVersions(reply.xml.documentElement().firstChildElement("getFileVerInfoRes"));
    return code;
}

qint64 CloudNetBase::mgtFileVer(const QString& contentId, const QString& path, const QString& version) {
    if (const qint64 refused = checkLogin(RestoreVersion)) return refused;
    XmlBody body("mgtFileVer", XmlBody::WithoutDeclaration);
    body.open("mgtFileVerReq")
        .open("liteFileVerInfoList", R"(length = "1")")
        .open("liteFileVerInfo")
        .text("contentID", contentId)
        .text("fileVersion", version)
        .text("path", path)
        .close()
        .close()
        .text("account", m_accountData.userName)
        .text("opr", 1);
    return send(RestoreVersion, Call(body.bytes()));
}

// ---- registration with the family album ----

qint64 CloudNetBase::cloudFamilyRegister(int& isExist) {
    if (const qint64 refused = checkLogin(RegisterFamily)) return refused;
    const auto body = [&] {
        const QJsonObject account{{"account", m_accountData.userName},
                                  {"accountType", m_accountData.getCloudAccountType()}};
        return Call(QJsonObject{{"commonAccountInfo", account}, {"token", m_accountData.token}}).body;
    };
    Reply reply;
    if (const qint64 code = send(RegisterFamily, Call(QByteArray()).writing(body), reply)) return code;
    bool isNumber = false;
    isExist = reply.json["isExist"].toString().toInt(&isNumber);
    if (!isNumber) isExist = -1;
    return net::Success;
}
