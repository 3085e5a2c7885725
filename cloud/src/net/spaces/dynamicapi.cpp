#include "dynamicapi.h"

#include "base/log.h"

namespace dynamicapi {

Request request(const char* name, const char* path) {
    return Request(name, path).envelope(Request::Envelope::None).header("x-yun-svc-type", "2");
}

net::Endpoint route(const NetClient& client) {
    QString secure, plain;
    client.getRoouterAddr("group", secure, plain);
    const net::Endpoint route = net::Endpoint::parse(secure.isEmpty() ? plain : secure);
    if (route.base.isEmpty()) CLOUD_LOG(level::critical) << " group route addr is empty, module = group";
    return route;
}

qint64 result(const QJsonObject& answer) {
    if (answer["success"].toBool()) return net::Success;
    const qint64 code = net::resultOfNumber(net::codeText(answer["code"]));
    return code == net::Success ? net::Failed : code;
}

}  // namespace dynamicapi
