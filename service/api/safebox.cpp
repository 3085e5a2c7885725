// Requests for the safe box. A client sends the safe box's password and gets a session. With the session it can use the
// safe box like the account's disk, by the PDS API and by the classic requests below.
#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

QJsonValue open(JsonCall& call) {
    const auto password = call.backend.safeBoxKeys.password(call.text("password"));
    refuseIf(call.text("account") != call.account.name, "the account isn't the login's");
    refuseIf(!password, "the password isn't encrypted for this service");
    if (*password != call.account.details.safeBoxPassword)
        throw Refusal{Problem::WrongSafeBoxPassword, "wrong password"};
    const QDateTime end = QDateTime::currentDateTime().addSecs(call.account.details.safeBoxSeconds);
    return QJsonObject{{"appSessionID", call.backend.accounts.openSafeBox(call.account.name)},
                       {"expireTime", end.toString("yyyy-MM-dd hh:mm:ss")}};
}

void downloadAddress(XmlCall& call) {
    requireOwn(call, "MSISDN");
    const Node node = fileNamedBy(call);
    refuseIf(node.audit == 3, "nobody may have this file");
    addText(call.result, "String", call.backend.downloadAddress(node.content, node.name, call.request.secure, true));
}

void versions(XmlCall& call) { listVersions(call, "safeBoxGetFileVerInfoReqRes"); }

void task(XmlCall& call) { taskState(call, "safeBoxQueryBatchOprTaskDetailRes"); }

void simAbility(XmlCall& call) {
    refuseIf(call.text("account") != call.account.name.section('@', 0, 0), "<account> isn't the login's account");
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
