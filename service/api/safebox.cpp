// The safe box: its password gives a session, and with that it is a disk like the account's own. The JSON
// interface knows it too, by the same session.
#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

QJsonValue open(JsonCall& call) {
    const auto password = call.backend.safeBoxKeys.password(call.text("password"));
    if (call.text("account") != call.account.name)
        throw Refusal{Problem::BadRequest, "the account isn't the login's"};
    if (!password) throw Refusal{Problem::BadRequest, "the password isn't encrypted for this service"};
    if (*password != call.account.details.safeBoxPassword)
        throw Refusal{Problem::WrongSafeBoxPassword, "wrong password"};
    const QDateTime end = QDateTime::currentDateTime().addSecs(call.account.details.safeBoxSeconds);
    return QJsonObject{{"appSessionID", call.backend.accounts.openSafeBox(call.account.name)},
                       {"expireTime", end.toString("yyyy-MM-dd hh:mm:ss")}};
}

Node file(const XmlCall& call) {
    const Node node = spaceOf(call).get(call.text("contentID"));
    if (node.isFolder) throw Refusal{Problem::NotFound, "it is a folder"};
    return node;
}

void downloadAddress(XmlCall& call) {
    requireOwn(call, "MSISDN");
    const Node node = file(call);
    addText(call.result, "String",
            call.backend.downloadAddress(node.content, node.name, call.request.secure, true));
}

void versions(XmlCall& call) {
    requireOwn(call, "account");
    const Node node = file(call);
    QDomElement list = addElement(addElement(call.result, "safeBoxGetFileVerInfoReqRes"), "fileVerInfoList");
    const auto add = [&](int number, const ContentPtr& content, const QDateTime& time) {
        QDomElement info = addElement(list, "contentInfo");
        addText(info, "contentID", node.id);
        addText(info, "fileVersion", QString::number(number));
        addText(info, "contentName", node.name);
        addText(info, "updateTime", time.toString("yyyyMMddHHmmss"));
        addText(info, "contentSize", QString::number(content->size()));
        addText(info, "digest", content->digest(Digest::Md5));
        addText(info, "path", call.optional("path"));
    };
    int number = node.earlier.size() + 1;
    add(number, node.content, node.updated);
    for (const Revision& earlier : node.earlier) add(--number, earlier.content, earlier.time);
    list.setAttribute("length", node.earlier.size() + 1);
}

void task(XmlCall& call) {
    constexpr int Running = 1, Ended = 2;  // of the task
    constexpr int Done = 0, SomeFailed = 5, NotFound = 9;
    requireOwn(call, "msisdn");
    spaceOf(call);
    const Task task = call.backend.tasks.ask(call.account.name, call.text("taskID"));
    const bool isRunning = task.runningAnswers > 0;
    const auto add = [](QDomElement to, const char* name, int value) {
        addText(to, name, QString::number(value));
    };
    QDomElement info =
        addElement(addElement(call.result, "safeBoxQueryBatchOprTaskDetailRes"), "batchOprTask");
    add(info, "taskType", task.type);
    add(info, "taskStatus", isRunning ? Running : Ended);
    add(info, "progress", isRunning ? 50 : 100);
    add(info, "contentNum", task.results.size());
    add(info, "taskResultCode", isRunning || task.failures() == 0 ? Done : SomeFailed);
    add(info, "resultCode", isRunning || task.failures() == 0 ? Done : SomeFailed);
    if (isRunning) return;
    QDomElement list = addElement(info, "contentList");
    for (const TaskResult& result : task.results) {
        QDomElement entry = addElement(list, "idRspInfo");
        addText(entry, "id", result.id);
        add(entry, "reason", result.refusal ? NotFound : Done);
    }
}

void simAbility(XmlCall& call) {
    if (call.text("account") != call.account.name.section('@', 0, 0))
        throw Refusal{Problem::BadRequest, "<account> isn't the login's account"};
    addText(addElement(call.result, "getAbilityRes"), "resultCode", "0");
}

}  // namespace

void addSafeBox(Api& api) {
    api.json("/safebox/login", open);
    const struct {
        const char *operation, *fields;
        void (*handler)(XmlCall&);
    } operations[] = {
        {"safeBoxGetDisk", "safeBoxGetDiskReq", listCatalog},
        {"safeBoxCreateCatalogExt", "safeBoxCreateCatalogExtReq", createCatalog},
        {"safeBoxPcUploadFileRequest", "safeBoxPcUploadFileRequestReq", uploadAddress},
        {"safeBoxDownloadRequest", "safeBoxDownloadRequestReq", downloadAddress},
        {"safeBoxGetFileVerInfo", "safeBoxGetFileVerInfoReq", versions},
        {"safeBoxQueryBatchOprTaskDetailV2", "safeBoxQueryBatchOprTaskDetailReq", task},
    };
    for (const auto& known : operations)
        api.xml("saes_safeBox.ISafeBox", known.operation, inside(known.fields, known.handler));
    api.xml("saes_sim.ISim", "getAbility", inside("getAbilityReq", simAbility));
}

}  // namespace cloudservice
