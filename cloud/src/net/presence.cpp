#include "net/presence.h"

#include "account/accountnetconfig.h"
#include "net/signature.h"

namespace presence {

const Request Report = Request("docPreviewLoginReport", "/interaction/uploadPCStatus")
                           .login(Request::Login::Anyone)
                           .headers(Request::HeaderSet::None)
                           .envelope(Request::Envelope::Signed)
                           .unusableAnswer(net::Unusable)
                           .refusedAs(net::Unusable)
                           .confidential();

static net::Endpoint serviceEndpoint(const NetConfigValues& config) {
    constexpr int TestPort = 9000;
    return config.environment == 0 ? net::Endpoint::parse(config.interactionUrl + "/openapi")
                                   : net::Endpoint::parse(config.interactionUrl + "/zuva", TestPort);
}

Call report(bool online, const QString& clientId, const QString& encryptedAccount, const QString& clientKey,
            const char* digitsOfId, const QString& route) {
    constexpr int Accepted = 200;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    Call call(QJsonObject{{"encodeData", encryptedAccount}, {"encodeType", "2"}, {"status", online ? "1" : "0"}});
    call.headers = net::signedHeaders(clientId, clientKey, digitsOfId);
    return call.to(route.isEmpty() ? serviceEndpoint(config) : net::Endpoint::parse(route))
        .reading([](const Reply& reply) {
            return reply.json["resultCode"].toInt() == Accepted ? net::Success : net::Unusable;
        });
}

}  // namespace presence
