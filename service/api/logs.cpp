// The log service, to which clients send an archive with their log files. A client asks for an address, sends the
// archive there with PUT, and confirms it with a third request. The older way has only two requests: the client asks
// for an address, and sends the archive there as a form with POST.
#include <QJsonDocument>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"

namespace cloudservice {
namespace {

using Handler = std::function<QJsonValue(const QJsonObject& body)>;

Response answer(Backend& backend, const Request& request, const Handler& handle) {
    try {
        requireContentType(request, "application/json");
        const QJsonObject body = QJsonDocument::fromJson(request.body).object();
        requireLogSignature(request, body, backend.logKey);
        return json({{"code", 200}, {"message", "ok"}, {"data", handle(body)}});
    } catch (const Refusal& refusal) {
        return json({{"code", jsonCode(refusal).toInt()}, {"message", refusal.message}});
    }
}

// Announces an archive and returns its id. The body's member `accountMember` has the account's name in Base64.
QString begin(Backend& backend, const QJsonObject& body, const char* accountMember) {
    const QString account = QByteArray::fromBase64(body[accountMember].toString().toLatin1());
    refuseIf(!backend.accounts.find(account) || body["size"].toInt() <= 0 || body["digest"].toString().isEmpty(),
             "the account is unknown, or the archive isn't described");
    const QString id = backend.secrets.make();
    backend.logs.announce(id, account, body["size"].toInt());
    return id;
}

// Returns the file from the request's body, which is a form with this file alone.
QByteArray fileInForm(const Request& request) {
    const int start = request.body.indexOf("\r\n\r\n") + 4;
    const QByteArray type = request.header("content-type");
    const QByteArray boundary = type.mid(type.indexOf("boundary=") + 9);
    const int end = request.body.indexOf("\r\n--" + boundary, start);
    return start < 4 || end < 0 ? QByteArray() : request.body.mid(start, end - start);
}

}  // namespace

void addLogs(Api& api, Backend& backend) {
    const QString folder = "/quelby-log-api/file/", files = folder + "archive";
    const auto address = [&backend, files](const QString& id) {
        return backend.modules["user"].https + files + "?id=" + id;
    };
    api.raw("POST", folder + "getUploadUrl", [=, &backend](Request& request) {
        return answer(backend, request, [&](const QJsonObject& body) {
            const QString id = begin(backend, body, "account");
            return QJsonObject{{"uploadId", id}, {"url", address(id)}};
        });
    });
    api.raw("POST", folder + "getFormUrl", [=, &backend](Request& request) {
        return answer(backend, request,
                      [&](const QJsonObject& body) { return address(begin(backend, body, "phone")); });
    });
    api.raw("POST", folder + "commit", [&backend](Request& request) {
        return answer(backend, request, [&](const QJsonObject& body) {
            if (!backend.logs.commit(body["uploadId"].toString()))
                throw Refusal{Problem::NotFound, "no archive has come under this id"};
            return QJsonObject();
        });
    });
    api.raw("PUT", files, [&backend](Request& request) {
        const bool isWhole = backend.logs.receive(request.query.queryItemValue("id"), request.body);
        return Response::text(isWhole ? 200 : 400, "text/plain", {});
    });
    api.raw("POST", files, [&backend](Request& request) {
        try {
            requireLogSignature(request, {}, backend.logKey);
            const QString id = request.query.queryItemValue("id");
            refuseIf(!backend.logs.receive(id, fileInForm(request)) || !backend.logs.commit(id),
                     "the archive isn't the one that was described");
            return json({{"code", 200}});
        } catch (const Refusal& refusal) {
            return json({{"code", 400}, {"message", refusal.message}});
        }
    });
}

}  // namespace cloudservice
