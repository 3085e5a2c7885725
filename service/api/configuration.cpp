// The configuration centre: its requests carry no login but a signature made with the client's key.
#include <QJsonDocument>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"

namespace cloudservice {
namespace {

// Whether a feature is switched on for a user.
QJsonObject featureStatus(Backend& backend, const QJsonObject& body) {
    for (const QString& name : backend.accounts.names()) {
        const auto account = backend.accounts.find(name);
        if (account->details.userDomainId == body["userId"].toString())
            return {{"status", account->details.features.value(body["businessType"].toString())}};
    }
    throw Refusal{Problem::NotFound, "there is no such user"};
}

using Handler = QJsonObject (*)(Backend&, const QJsonObject&);

Response answer(Backend& backend, const Request& request, Handler handler) {
    QJsonObject answer;
    try {
        refuseIfAsked(request);
        requireContentType(request, "application/json");
        requireSignature(request, "pcapp", backend.clientKey);
        answer = {{"resultCode", 200},
                  {"resultData", handler(backend, QJsonDocument::fromJson(request.body).object())}};
    } catch (const Refusal& refusal) {
        answer = {{"resultCode", jsonCode(refusal).toInt()}, {"resultDesc", refusal.message}};
    }
    return json(answer);
}

}  // namespace

void addConfiguration(Api& api, Backend& backend) {
    // Test environments reach it by another path.
    for (const char* base : {"/openapi", "/support/pzzx-test/openapi"})
        api.raw("POST", base + QString("/general/getStatus"),
                [&](Request& request) { return answer(backend, request, featureStatus); });
}

}  // namespace cloudservice
