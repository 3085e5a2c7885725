// Requests for logging in and out, for the addresses of the modules, and for the account's state.
#include "service/api/api.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

QJsonValue login(JsonCall& call) {
    const QString password = call.text("password");
    const auto account = call.backend.accounts.findTyped(call.text("account"));
    if (!account || account->password != password)
        throw Refusal{Problem::WrongLogin, "unknown account or wrong password"};
    if (account->details.locked) throw Refusal{Problem::AccountLocked, "the account is locked"};

    const AccountDetails& details = account->details;
    return QJsonObject{{"account", account->name},
                       {"token", call.backend.accounts.newToken(account->name)},
                       {"expiresInSeconds", Accounts::TokenSeconds},
                       {"userId", details.toldUserId.value_or(account->userId)},
                       {"userDomainId", details.userDomainId},
                       {"accountType", details.accountType},
                       {"cutoverStatus", details.cutoverStatus},
                       {"belongsPlatform", details.belongsPlatform},
                       {"userAssetFlag", details.userAssetFlag},
                       {"vipLevel", details.vipLevel},
                       {"uploadSizeLimitMib", details.uploadSizeLimitMib},
                       {"mountHashAlgorithm", details.mountHashAlgorithm},
                       {"provinceCode", details.provinceCode},
                       {"areaCode", details.areaCode}};
}

void requireOwn(const JsonCall& call, const QString& account) {
    refuseIf(account != call.account.name, "the login is another account's");
}

QJsonValue routes(JsonCall& call) {
    requireOwn(call, call.body["userInfo"].toObject()["accountName"].toString());
    QJsonArray routes;
    const auto& modules = call.backend.modules;
    for (auto module = modules.begin(); module != modules.end(); ++module) {
        const AccountDetails& details = call.account.details;
        routes +=
            QJsonObject{{"modName", module.key()},
                        {"httpUrl", module->http},
                        {"httpsUrl", module->https},
                        {"hashName", module.key() == "mount" ? details.mountHashAlgorithm : details.hashAlgorithm}};
    }
    return QJsonObject{{"routePolicyList", routes}};
}

QJsonValue status(JsonCall& call) {
    requireOwn(call, call.text("phoneNumber"));
    const AccountDetails& details = call.account.details;
    return QJsonObject{{"userDomainId", details.userDomainId},
                       {"belongsPlatform", details.belongsPlatform},
                       {"cutoverStatus", details.cutoverStatus},
                       {"userAssetFlag", details.userAssetFlag}};
}

QByteArray logout(Backend& backend, const QDomElement& root) {
    if (!backend.accounts.endToken(root.firstChildElement("msisdn").text(), root.firstChildElement("token").text()))
        throw Refusal{Problem::TokenInvalid, "there is no such login"};
    return {};
}

}  // namespace

void addLogin(Api& api) {
    api.jsonWithoutLogin("/user/login", login);
    api.json("/user/route/qryRoutePolicy", routes);
    api.json("/user/status/query", status);
    api.root("/tellin/logout.do", logout);
}

}  // namespace cloudservice
