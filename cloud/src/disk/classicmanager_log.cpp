// Sends the client's own log to the service that collects logs.
#include <QDateTime>
#include <QJsonDocument>

#include "base/http/filehttp.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "disk/classicmanager.h"

namespace {

using Params = QMap<QString, QString>;

constexpr int Accepted = 200, NoCode = 400;

const Request ToLogService = Request("ClassicManager::askLogService", "")
                                 .login(Request::Login::Anyone)
                                 .headers(Request::HeaderSet::None)
                                 .envelope(Request::Envelope::None)
                                 .confidential();

// Returns the request's body. All parameters are texts here, but the service wants those named in `numbers` as numbers.
QByteArray asJson(const Params& params, const QStringList& numbers) {
    QJsonObject body;
    for (auto it = params.begin(); it != params.end(); ++it)
        body[it.key()] = numbers.contains(it.key()) ? QJsonValue(it->toLongLong()) : QJsonValue(*it);
    return QJsonDocument(body).toJson(QJsonDocument::Compact);
}

Params signedHeaders(const char* contentType, const QString& signature, const H5UploadLogParam& param) {
    return {{"Content-Type", contentType},
            {"QUELBY-SIGN", signature},
            {"QUELBY-CLIENT", param.client},
            {"QUELBY-DEVICE", param.deviceId}};
}

}  // namespace

qint64 ClassicManager::askLogService(const QString& url, const Params& params, const QString& signature,
                                     const QStringList& numbers, const H5UploadLogParam& param, QJsonObject& answer) {
    Call call(asJson(params, numbers));
    call.headers = signedHeaders("application/json;charset=UTF-8", signature, param);
    call.at(url).reading([&](const Reply& reply) {
        answer = QJsonDocument::fromJson(reply.bytes).object();
        return answer.contains("code") ? net::Success : net::Failed;
    });
    return GuestClient().send(ToLogService, call);
}

QString ClassicManager::getUploadLogFileUrl(const H5UploadLogParam& param) {
    const Params params{{"size", QString::number(param.size)},
                        {"digest", param.digest},
                        {"phone", param.account},
                        {"system", QString::number(param.system)},
                        {"device", QString::number(param.device)},
                        {"time", QString::number(param.time)}};
    QJsonObject answer;
    const qint64 code = askLogService(param.urlApi, params, signLogRequest(params, param),
                                      {"size", "system", "device", "time"}, param, answer);
    const bool isAccepted = answer["code"].toInt(NoCode) == Accepted;
    if (code != net::Success || !isAccepted)
        CLOUD_LOG(level::critical) << ",code:" << answer["code"].toInt(NoCode)
                                   << ",message:" << bodyForLog(answer["message"].toString());
    // CloudManager uses the address even if the answer has an error code: the upload itself shows whether it works.
    return code == net::Success && (isAccepted || !m_facts.isOfDisk) ? answer["data"].toString() : QString();
}

int ClassicManager::uploadLogFile(H5UploadLogParam& param) {
    constexpr int Refused = -1, LastGoodCode = 299;
    param.time = QDateTime::currentMSecsSinceEpoch();
    H5UploadLogParam request = param;  // `param` keeps the plain account, as the caller may try again with it
    request.account = QString::fromLatin1(param.account.toUtf8().toBase64());
    const QString url = getUploadLogFileUrl(request);
    if (url.isEmpty()) return Refused;

    FileHttp http(url);
    const int code = http.sendFileByMultiPart(
        signedHeaders("multipart/form-data", signLogRequest({}, request), request), param.filePath, {});
    const QJsonObject answer = QstringToJson(http.getHttpResult().responseBody);
    const int verdict = answer["code"].toInt(NoCode);
    if (code == 0 && verdict >= Accepted && verdict <= LastGoodCode) return 0;
    CLOUD_LOG(level::critical) << "upload return failure. ret = " << code << ", code = " << verdict
                               << ", url = " << urlForLog(url);
    return Refused;
}

QJsonObject ClassicManager::QstringToJson(const QString& text) {
    const QJsonDocument document = QJsonDocument::fromJson(text.toUtf8());
    if (document.isNull()) CLOUD_LOG(level::debug) << "String NULL" << bodyForLog(text);
    return document.object();
}
